import { spawn } from 'node:child_process'

export interface ProgramResult {
  /** Nothing when the program still runs or was ended by a signal. */
  code: number | null
  output: string
  errorOutput: string
}

export interface RunOptions {
  env?: Readonly<Record<string, string>>
  /** Milliseconds after which the program may go on alone. It then also outlives this process. */
  letGoAfter?: number
  /** Windows: arguments are handed over as they stand, for programs that read quotes in their own way. */
  verbatim?: boolean
}

/** Runs a program without a shell, so that no argument is ever read as a command. Fails when it can't be started. */
export type RunProgram = (command: string, args: readonly string[], options?: RunOptions) => Promise<ProgramResult>

export const runProgram: RunProgram = (command, args, { env, letGoAfter, verbatim } = {}) =>
  new Promise((resolve, reject) => {
    const free = letGoAfter !== undefined
    const child = spawn(command, args, {
      env: { ...process.env, ...env },
      // A program that goes on alone must not write into a pipe whose reader may end.
      stdio: free ? 'ignore' : ['ignore', 'pipe', 'pipe'],
      detached: free,
      windowsHide: true,
      windowsVerbatimArguments: verbatim,
    })
    const output: Buffer[] = []
    const errorOutput: Buffer[] = []
    child.stdout?.on('data', chunk => output.push(chunk))
    child.stderr?.on('data', chunk => errorOutput.push(chunk))

    const endWithUs = () => child.kill()
    if (!free) process.once('exit', endWithUs)
    const finish = (code: number | null) => {
      clearTimeout(timer)
      process.off('exit', endWithUs)
      resolve({ code, output: Buffer.concat(output).toString(), errorOutput: Buffer.concat(errorOutput).toString() })
    }
    const timer = free
      ? setTimeout(() => {
          child.unref()
          finish(null)
        }, letGoAfter)
      : undefined
    child.once('error', error => {
      clearTimeout(timer)
      process.off('exit', endWithUs)
      reject(error)
    })
    child.once(free ? 'exit' : 'close', finish)
  })

export const isMissingProgram = (error: unknown) => error instanceof Error && 'code' in error && error.code === 'ENOENT'
