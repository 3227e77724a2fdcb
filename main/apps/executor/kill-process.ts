/*
 * Ends a process by its id, alone or with its descendants, and tells whether it is gone. On
 * Windows taskkill does the work; elsewhere the descendants are listed first, and then SIGKILL
 * goes to the process group and to the listed members. Both ways end in the same polling for about
 * three seconds, and its result decides the answer, not the success of the kill. Failed kills and
 * listings are logged and don't throw.
 */
import { exec, execFile } from 'node:child_process'
import { readdir, readFile } from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'
import { promisify } from 'node:util'
import { errorText } from '../../../common/error-text'
import { log } from '../../logging/product-log'
import type { ExecutionStopPolicy } from './stop-policy'

const EXIT_WITHIN_MS = 3_000

/** Says whether the process is gone. */
export async function quickKillProcess(pid: number, policy: ExecutionStopPolicy): Promise<boolean> {
  if (process.platform === 'win32') return killOnWindows(pid, policy)
  if (policy === 'process-tree') {
    // Chrome leads a process group of its own. It is found only as long as its parent lives.
    const tree = await collectProcessTree(pid)
    // If the process leads no group, this meets ESRCH, which is passed over in silence, and the
    // list does the work.
    killUnixProcess(-pid)
    // Reversed, so children go before their parents: [10, 20, 30] is killed as 30, 20, 10. Members
    // that the group kill has already ended are ignored.
    for (const member of tree.reverse()) killUnixProcess(member)
  } else {
    killUnixProcess(pid)
  }
  return waitForProcessExit(pid)
}

export function buildWindowsTaskkillCommand(pid: number, policy: ExecutionStopPolicy): string {
  // The id becomes part of a shell command. Zero, negative numbers, fractions and NaN throw before
  // exec starts, so killOnWindows rejects instead of logging.
  if (!Number.isSafeInteger(pid) || pid <= 0) throw new Error(`Invalid actuator process id: ${pid}`)
  return `taskkill /pid ${pid} ${policy === 'process-tree' ? '/T ' : ''}/F`
}

async function killOnWindows(pid: number, policy: ExecutionStopPolicy): Promise<boolean> {
  await promisify(exec)(buildWindowsTaskkillCommand(pid, policy), { windowsHide: true }).catch(error =>
    log.warn(`[ActuatorServer] taskkill error pid=${pid}: ${errorText(error)}`),
  )
  if (await waitForProcessExit(pid)) return true
  log.error(`[ActuatorServer] taskkill did not terminate actuator pid=${pid}, policy=${policy}`)
  return false
}

/** A negative number names a process group. */
function killUnixProcess(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL')
  } catch (error) {
    const target = pid < 0 ? 'process group' : 'process'
    if (!isGone(error)) log.error(`[ActuatorServer] kill ${target} error pid=${Math.abs(pid)}: ${errorText(error)}`)
  }
}

/** Parents before their children. */
export async function collectProcessTree(root: number): Promise<number[]> {
  const processes = await listProcesses().catch(error => {
    log.warn(`[ActuatorServer] cannot list processes: ${errorText(error)}`)
    // An empty list leaves only the root in the tree, so the root is still killed.
    return []
  })
  const tree = new Set([root])
  // A Set also visits members that are added during the loop, so children of children are found,
  // and a repeated id can't make it endless. Root 10 with the pairs [20, 10] and [30, 20] gives
  // 10, 20, 30. The check of pid drops the 0 that an empty line of ps turns into.
  for (const member of tree) for (const [pid, parent] of processes) if (pid && parent === member) tree.add(pid)
  return [...tree]
}

/** The id of each process with that of its parent. */
async function listProcesses(): Promise<number[][]> {
  if (process.platform !== 'linux') {
    const { stdout } = await promisify(execFile)('ps', ['-A', '-o', 'pid=', '-o', 'ppid='])
    return stdout.split('\n').map(line => line.trim().split(/\s+/).map(Number))
  }
  const pids = (await readdir('/proc')).map(Number).filter(Number.isInteger)
  return Promise.all(
    pids.map(async pid => {
      // "pid (name) state parent …", and the name may hold anything.
      const stat = await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => '')
      // The last bracket ends the name even if the name has brackets itself. ") S 12" splits into
      // ")", "S" and "12", so index 2 is the parent. A process that has just ended gives NaN,
      // which matches no member.
      return [pid, Number(stat.slice(stat.lastIndexOf(')')).split(' ')[2])]
    }),
  )
}

async function waitForProcessExit(pid: number): Promise<boolean> {
  const deadline = Date.now() + EXIT_WITHIN_MS
  while (isProcessRunning(pid) && Date.now() < deadline) await pause(50)
  // Asked once more, so that an exit during the last pause still counts.
  return !isProcessRunning(pid)
}

export function isProcessRunning(pid: number): boolean {
  try {
    // Signal 0 delivers nothing and only tests for existence. An error other than ESRCH, such as a
    // lack of permission, counts as running.
    return process.kill(pid, 0)
  } catch (error) {
    return !isGone(error)
  }
}

const isGone = (error: unknown): boolean => (error as NodeJS.ErrnoException).code === 'ESRCH'
