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
    return new Map(processIds().map(pid => [pid, familyOf(pid)?.parent ?? 0]))
  }
  const { stdout } = await run('ps', ['-A', '-o', 'pid=,ppid='])
  const rows = stdout.trim().split('\n')
  return new Map(rows.map(row => row.trim().split(/\s+/).map(Number) as [number, number]))
}

const processIds = (): number[] => readdirSync('/proc').map(Number).filter(Number.isInteger)

function familyOf(pid: number): { parent: number; group: number } | undefined {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8')
    // The name before it stands in brackets and may hold blanks.
    const [, parent, group] = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
    return { parent: Number(parent), group: Number(group) }
  } catch {
    return undefined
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

/** Whether a process of this group was started with the variable, given as "name=value". Only Linux tells. */
export function groupHasVariable(group: number, variable: string): boolean {
  if (process.platform !== 'linux') return false
  return processIds().some(pid => {
    if (familyOf(pid)?.group !== group) return false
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
