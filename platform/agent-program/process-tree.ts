import { execFile } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { promisify } from 'node:util'

const run = promisify(execFile)
const KILL_AFTER_MS = 1_000

/** Ends a process with everything that it started. Those that don't end when asked are killed after a second. */
export async function stopProcessTree(pid: number): Promise<void> {
  if (process.platform === 'win32') {
    await run('taskkill', ['/pid', String(pid), '/T', '/F'], { windowsHide: true }).catch(() => {})
    return
  }
  const pids = withDescendants(pid, await parentOfEach())
  // The list is kept: what outlives its parent can no longer be found.
  sendSignal(pids, 'SIGTERM')
  setTimeout(() => sendSignal(pids, 'SIGKILL'), KILL_AFTER_MS)
}

function withDescendants(root: number, parents: Map<number, number>): number[] {
  const found = [root]
  for (const parent of found) for (const [pid, itsParent] of parents) if (itsParent === parent) found.push(pid)
  return found
}

async function parentOfEach(): Promise<Map<number, number>> {
  if (process.platform === 'linux') {
    // Small systems have no `ps`.
    const pids = readdirSync('/proc').filter(name => /^\d+$/.test(name))
    return new Map(pids.flatMap(pid => parentFromProc(pid)))
  }
  const { stdout } = await run('ps', ['-A', '-o', 'pid=,ppid='])
  const rows = stdout.trim().split('\n')
  return new Map(rows.map(row => row.trim().split(/\s+/).map(Number) as [number, number]))
}

function parentFromProc(pid: string): [number, number][] {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8')
    // The name before it stands in brackets and may hold blanks.
    const [, parent] = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
    return [[Number(pid), Number(parent)]]
  } catch {
    return []
  }
}

function sendSignal(pids: number[], signal: NodeJS.Signals): void {
  for (const pid of pids) {
    try {
      process.kill(pid, signal)
    } catch {
      // It has ended already.
    }
  }
}

/** The command line of a running process. */
export async function commandLineOf(pid: number): Promise<string | undefined> {
  try {
    if (process.platform === 'linux') return readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')
    if (process.platform !== 'win32') return (await run('ps', ['-o', 'command=', '-p', String(pid)])).stdout
    const query = `(Get-CimInstance Win32_Process -Filter "ProcessId=${pid}").CommandLine`
    return (await run('powershell', ['-NoProfile', '-Command', query], { windowsHide: true })).stdout
  } catch {
    return undefined
  }
}
