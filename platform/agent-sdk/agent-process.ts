import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { accessSync, constants, existsSync } from 'node:fs'
import { constants as system } from 'node:os'
import { basename, delimiter, join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { LaunchOptions } from './types'

const KILL_AFTER_MS = 1_000
/** Work in the background can hold the program's error output open after its end. */
const LAST_OUTPUT_MS = 1_000

export class AgentProcessError extends Error {
  constructor(
    exitCode: number,
    /** The system's own failure, when the program could not be started. */
    start?: { message: string; code?: string; syscall?: string },
  ) {
    super(`Agent program process exited with code ${exitCode}${start ? `: ${start.message}` : ''}`)
    this.name = 'AgentProcessError'
    if (start) Object.assign(this, { code: start.code, syscall: start.syscall })
  }
}

/** The command line of the agent program. */
export function launchCommand(options: LaunchOptions): { command: string; args: string[] } {
  const program = options.pathToClaudeCodeExecutable
  if (!program) {
    throw new AgentProcessError(127, {
      message: 'spawn ENOENT: no agent program is set',
      code: 'ENOENT',
      syscall: 'spawn',
    })
  }
  const args = options.executableArgs ?? []
  if (!/\.[cm]?js$/i.test(program)) return { command: program, args }
  const wanted = options.executable ?? process.execPath
  const runtime = wanted === 'bun' && !isOnPath('bun', options.env) ? process.execPath : wanted
  const isNode = runtime === process.execPath || /^node(\.exe)?$/i.test(basename(runtime))
  return { command: runtime, args: [...(isNode ? nodeArguments(args) : args), program] }
}

/** Node answers "--preload" with "bad option". Its "--import" wants a file URL, on Windows at least. */
function nodeArguments(args: string[]): string[] {
  const translated: string[] = []
  for (let i = 0; i < args.length; i++) {
    const argument = args[i] ?? ''
    if (argument === '--preload') translated.push('--import', pathToFileURL(resolve(args[++i] ?? '')).href)
    else if (argument.startsWith('--preload='))
      translated.push('--import', pathToFileURL(resolve(argument.slice('--preload='.length))).href)
    else translated.push(argument)
  }
  return translated
}

function isOnPath(name: string, env: LaunchOptions['env']): boolean {
  const file = process.platform === 'win32' ? `${name}.exe` : name
  return (env.PATH ?? env.Path ?? '').split(delimiter).some(folder => {
    try {
      if (!folder) return false
      accessSync(join(folder, file), constants.X_OK)
      return true
    } catch {
      return false
    }
  })
}

/** The running agent program, with everything that it started. */
export class AgentProcess {
  readonly stdin: ChildProcessWithoutNullStreams['stdin']
  readonly stdout: ChildProcessWithoutNullStreams['stdout']
  /** The program's end, after its last output. Rejects unless it ended well. */
  readonly ended: Promise<void>
  private readonly child: ChildProcessWithoutNullStreams
  private killTimer: NodeJS.Timeout | undefined

  constructor(options: LaunchOptions & { cwd?: string; stderr?: (chunk: string) => void }) {
    const { command, args } = launchCommand(options)
    // A process group of its own: a stop then reaches the commands that the program runs.
    this.child = spawn(command, args, {
      cwd: options.cwd,
      env: options.env,
      stdio: 'pipe',
      detached: process.platform !== 'win32',
      windowsHide: true,
    })
    this.stdin = this.child.stdin
    this.stdout = this.child.stdout
    // A program that is gone closes the pipe; its end is told by `ended`.
    this.stdin.on('error', () => {})
    this.child.stderr.setEncoding('utf8')
    this.child.stderr.on('data', (chunk: string) => options.stderr?.(chunk))
    this.ended = this.waitForEnd(options.cwd)
    this.ended.catch(() => {})
  }

  /** Asks the program and its children to end, and ends them when they don't. */
  stop(): void {
    if (this.killTimer || !this.signal('SIGTERM')) return
    this.killTimer = setTimeout(() => this.signal('SIGKILL'), KILL_AFTER_MS)
  }

  private waitForEnd(cwd: string | undefined): Promise<void> {
    return new Promise((resolve, reject) => {
      this.child.once('error', (error: NodeJS.ErrnoException) => {
        // The system blames the program when the folder is missing.
        const hint = cwd && !existsSync(cwd) ? ` (the folder ${cwd} does not exist)` : ''
        reject(
          new AgentProcessError(127, {
            message: `${error.message}${hint}`,
            code: error.code,
            syscall: error.syscall,
          }),
        )
      })
      this.child.once('exit', (code, signal) => {
        if (!this.signal(0)) clearTimeout(this.killTimer)
        const exitCode = code ?? 128 + (signal ? system.signals[signal] : 0)
        const end = () => {
          clearTimeout(lastOutput)
          if (exitCode === 0) resolve()
          else reject(new AgentProcessError(exitCode))
        }
        const lastOutput = setTimeout(end, LAST_OUTPUT_MS)
        this.child.once('close', end)
      })
    })
  }

  /** Whether anything was there to get the signal. */
  private signal(signal: NodeJS.Signals | 0): boolean {
    const { pid } = this.child
    if (pid === undefined) return false
    if (process.platform === 'win32') {
      if (signal !== 0 && this.child.exitCode === null) {
        spawn('taskkill', ['/pid', String(pid), '/T', '/F'], { stdio: 'ignore', windowsHide: true }).on(
          'error',
          () => {},
        )
      }
      return this.child.exitCode === null
    }
    try {
      return process.kill(-pid, signal)
    } catch {
      return false
    }
  }
}
