import { execFile } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { promisify } from 'node:util'

const run = promisify(execFile)
const KILL_AFTER_MS = 1_000

/**
 * Ends a process with everything that it started, and others that are known to belong to it. Those that don't end when
 * asked are killed after a second.
 */
export async function stopProcessTree(pid: number, others: readonly number[] = []): Promise<void> {
  if (process.platform === 'win32') {
    await run('taskkill', ['/pid', String(pid), '/T', '/F'], { windowsHide: true }).catch(() => {})
    return
  }
  const pids = [...new Set([...withDescendants(pid, await parentOfEach()), ...others])]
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
    return new Map(processIds().map(pid => [pid, parentOf(pid)]))
  }
  const { stdout } = await run('ps', ['-A', '-o', 'pid=,ppid='])
  const rows = stdout.trim().split('\n')
  return new Map(rows.map(row => row.trim().split(/\s+/).map(Number) as [number, number]))
}

const processIds = (): number[] => readdirSync('/proc').map(Number).filter(Number.isInteger)

function parentOf(pid: number): number {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8')
    // The name before it stands in brackets and may hold blanks.
    return Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[1])
  } catch {
    return 0
  }
}

/** Answers whether one of them was there. A negative number means a whole group. */
export function sendSignal(pids: readonly number[], signal: NodeJS.Signals | 0): boolean {
  const reached = pids.filter(pid => {
    try {
      return process.kill(pid, signal)
    } catch {
      // It has ended already.
      return false
    }
  })
  return reached.length > 0
}

/** The running processes that were started with a variable, given as "name=value". Only Linux tells. */
export function processesWith(variable: string): number[] {
  if (process.platform !== 'linux') return []
  return processIds().filter(pid => {
    try {
      return readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0').includes(variable)
    } catch {
      return false
    }
  })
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
