import { spawn } from 'node:child_process'
import { Socket } from 'node:net'
import type { Readable } from 'node:stream'
import { commandLine } from './windows-batch'

const SETTLE_AFTER_KILL_MS = 500
/** How long the last output may take when a child of the program keeps the pipes open. */
const LAST_OUTPUT_MS = 200

export interface ScriptProcessRequest {
  command: string
  args: readonly string[]
  cwd: string
  env: NodeJS.ProcessEnv
  stdin?: string
  timeoutMs: number
  /** For each of the two output streams. What comes after it is read and dropped. */
  maxCaptureChars: number
  /** Ends what the program leaves running. Without it that stays, such as the browser of a sign-in. */
  endsChildren?: boolean
  /** Ends the program with its children; the run then fails with the signal's reason. */
  signal?: AbortSignal
  /** Hears all output as it comes, also beyond what is captured. */
  onOutput?(stream: 'stdout' | 'stderr', piece: string): void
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

/**
 * A killed process runs no exit handler, but the system closes its pipes. So a shell waits at one, and ends the group
 * unless it is dismissed with a line.
 */
function endWithThisProcess(pid: number): () => void {
  running.add(pid)
  const watch = ['-c', 'read -r line || kill -s KILL -- "-$0"', String(pid)]
  const watcher = processTree.detached
    ? spawn('/bin/sh', watch, { detached: true, env: {}, stdio: ['pipe', 'ignore', 'ignore'] })
    : undefined
  watcher?.on('error', () => {})
  watcher?.stdin?.on('error', () => {})
  return () => {
    if (running.delete(pid)) watcher?.stdin?.end('\n')
  }
}

/** Runs a program to its end or its time-out. Fails only when it can't be started or is stopped. */
export function executeScriptProcess(request: ScriptProcessRequest): Promise<ScriptProcessResult> {
  return new Promise((resolve, reject) => {
    const { signal } = request
    signal?.throwIfAborted()
    const startedAt = performance.now()
    const { command, args, verbatim } = commandLine(request.command, request.args)
    const child = spawn(command, args, {
      ...processTree,
      cwd: request.cwd,
      env: request.env,
      stdio: 'pipe',
      windowsVerbatimArguments: verbatim,
    })
    const dismissWatcher = child.pid === undefined ? undefined : endWithThisProcess(child.pid)
    const stdout = capture(child.stdout, request.maxCaptureChars)
    const stderr = capture(child.stderr, request.maxCaptureChars)
    child.stdout.on('data', piece => request.onOutput?.('stdout', piece))
    child.stderr.on('data', piece => request.onOutput?.('stderr', piece))
    let timedOut = false
    let givingUp: NodeJS.Timeout | undefined

    const release = () => {
      clearTimeout(timer)
      clearTimeout(givingUp)
      signal?.removeEventListener('abort', kill)
      dismissWatcher?.()
      // What the program left running may hold the pipes, and would die of writing to closed ones.
      for (const pipe of [child.stdout, child.stderr]) if (pipe instanceof Socket && !pipe.destroyed) pipe.unref()
    }
    const finish = (code: number | null) => {
      release()
      if (signal?.aborted) return reject(signal.reason)
      const durationMs = performance.now() - startedAt
      resolve({ stdout: stdout(), stderr: stderr(), code: timedOut ? null : code, timedOut, durationMs })
    }
    const finishAfter = (milliseconds: number, code: number | null) => {
      clearTimeout(givingUp)
      // After a blocked event loop, timers come before the output that is waiting.
      givingUp = setTimeout(() => setImmediate(finish, code), milliseconds)
    }
    const kill = () => {
      killProcessTree(child.pid)
      finishAfter(SETTLE_AFTER_KILL_MS, null)
    }
    const timer = setTimeout(() => {
      timedOut = true
      kill()
    }, request.timeoutMs)
    signal?.addEventListener('abort', kill, { once: true })

    child.once('error', error => {
      release()
      reject(error)
    })
    child.once('exit', code => {
      clearTimeout(timer)
      if (request.endsChildren) killProcessTree(child.pid)
      finishAfter(LAST_OUTPUT_MS, code)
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
