import { spawn } from 'node:child_process'
import { accessSync, constants, existsSync } from 'node:fs'
import { constants as system } from 'node:os'
import { basename, delimiter, join, resolve } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { pathToFileURL } from 'node:url'
import { launchChild, type StartFailure } from './launcher'
import type { LaunchOptions } from './types'

const KILL_AFTER_MS = 1_000

export class AgentProcessError extends Error {
  override readonly name = 'AgentProcessError'
  /** There is no such program, or no runtime for it. */
  readonly isMissing: boolean

  constructor(exitCode: number, start?: StartFailure) {
    super(`Agent program process exited with code ${exitCode}${start ? `: ${start.message}` : ''}`)
    this.isMissing = start?.code === 'ENOENT' && Boolean(start.syscall?.startsWith('spawn'))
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
  readonly stdin: Writable
  readonly stdout: Readable
  /** The program's end, once all its output was read. Rejects unless it ended well. */
  readonly ended: Promise<void>
  private pid: number | undefined
  private hasExited = false
  private isStopped = false
  private killTimer: NodeJS.Timeout | undefined

  constructor(options: LaunchOptions & { cwd?: string; stderr?: (chunk: string) => void }) {
    const { cwd } = options
    let end: (failure?: AgentProcessError) => void
    this.ended = new Promise((resolve, reject) => {
      end = failure => (failure ? reject(failure) : resolve())
    })
    this.ended.catch(() => {})
    // A process group of its own: a stop then reaches the commands that the program runs.
    const spawning = { cwd, env: options.env, detached: process.platform !== 'win32', windowsHide: true }
    const { stdin, stdout } = launchChild(
      { ...launchCommand(options), options: spawning },
      {
        started: pid => {
          this.pid = pid
          if (this.isStopped) this.stop()
        },
        failed: failure => {
          // The system blames the program when the folder is missing.
          const hint = cwd && !existsSync(cwd) ? ` (the folder ${cwd} does not exist)` : ''
          end(new AgentProcessError(127, { ...failure, message: `${failure.message}${hint}` }))
        },
        stderr: text => options.stderr?.(text),
        exited: (code, signal) => {
          this.hasExited = true
          if (!this.signal(0)) clearTimeout(this.killTimer)
          const exitCode = code ?? 128 + (signal ? system.signals[signal] : 0)
          this.stdout.once('close', () => end(exitCode === 0 ? undefined : new AgentProcessError(exitCode)))
        },
      },
    )
    this.stdin = stdin
    this.stdout = stdout
  }

  /** Asks the program and its children to end, and ends them when they don't. One that still starts is asked then. */
  stop(): void {
    this.isStopped = true
    if (this.killTimer || !this.signal('SIGTERM')) return
    this.killTimer = setTimeout(() => this.signal('SIGKILL'), KILL_AFTER_MS)
  }

  /** Whether anything was there to get the signal. */
  private signal(signal: NodeJS.Signals | 0): boolean {
    const { pid } = this
    if (pid === undefined) return false
    if (process.platform === 'win32') {
      if (signal !== 0 && !this.hasExited) {
        spawn('taskkill', ['/pid', String(pid), '/T', '/F'], { stdio: 'ignore', windowsHide: true }).on(
          'error',
          () => {},
        )
      }
      return !this.hasExited
    }
    try {
      return process.kill(-pid, signal)
    } catch {
      return false
    }
  }
}
