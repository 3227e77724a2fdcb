import { spawn } from 'node:child_process'
import type { Readable } from 'node:stream'
import { commandLine } from './windows-batch'

const SETTLE_AFTER_KILL_MS = 500

export interface ScriptProcessRequest {
  command: string
  args: readonly string[]
  cwd: string
  env: NodeJS.ProcessEnv
  stdin?: string
  timeoutMs: number
  /** For each of the two output streams. What comes after it is read and dropped. */
  maxCaptureChars: number
}

export interface ScriptProcessResult {
  stdout: string
  stderr: string
  /** Nothing after a signal or a time-out. */
  code: number | null
  timedOut: boolean
  durationMs: number
}

/** Spawn options for a child that `killProcessTree` can end together with everything it starts. */
export const processTree = { detached: process.platform !== 'win32', windowsHide: true }

/** Ends a child started with the options of `processTree`, and all its children that are still there. */
export function killProcessTree(pid: number | undefined, signal: NodeJS.Signals = 'SIGKILL'): void {
  if (pid === undefined) return
  if (process.platform === 'win32') {
    const killer = spawn('taskkill', ['/pid', String(pid), '/T', '/F'], { stdio: 'ignore', windowsHide: true })
    killer.on('error', () => {})
    return
  }
  try {
    process.kill(-pid, signal)
  } catch {
    // The whole group has ended already.
  }
}

const running = new Set<number>()
// Process groups of their own do not notice the end of this process.
process.once('exit', () => {
  for (const pid of running) killProcessTree(pid)
})

/** Runs a program to its end or its time-out. Fails only when it can't be started. */
export function executeScriptProcess(request: ScriptProcessRequest): Promise<ScriptProcessResult> {
  return new Promise((resolve, reject) => {
    const startedAt = performance.now()
    const { command, args, verbatim } = commandLine(request.command, request.args)
    const child = spawn(command, args, {
      ...processTree,
      cwd: request.cwd,
      env: request.env,
      stdio: 'pipe',
      windowsVerbatimArguments: verbatim,
    })
    if (child.pid !== undefined) running.add(child.pid)
    const stdout = capture(child.stdout, request.maxCaptureChars)
    const stderr = capture(child.stderr, request.maxCaptureChars)
    let timedOut = false
    let givingUp: NodeJS.Timeout | undefined

    const release = () => {
      clearTimeout(timer)
      clearTimeout(givingUp)
      if (child.pid !== undefined) running.delete(child.pid)
      // A grandchild that left the process group may hold the pipes for as long as it lives.
      child.stdout.destroy()
      child.stderr.destroy()
    }
    const finish = (code: number | null) => {
      release()
      const durationMs = performance.now() - startedAt
      resolve({ stdout: stdout(), stderr: stderr(), code: timedOut ? null : code, timedOut, durationMs })
    }
    const timer = setTimeout(() => {
      timedOut = true
      killProcessTree(child.pid)
      givingUp = setTimeout(finish, SETTLE_AFTER_KILL_MS, null)
    }, request.timeoutMs)

    child.once('error', error => {
      release()
      reject(error)
    })
    child.once('close', finish)
    // A program may end without reading its input.
    child.stdin.on('error', () => {})
    child.stdin.end(request.stdin)
  })
}

function capture(stream: Readable, maxChars: number): () => string {
  let text = ''
  stream.setEncoding('utf8')
  stream.on('data', (piece: string) => {
    if (text.length < maxChars) text += piece.slice(0, maxChars - text.length)
  })
  return () => text
}
