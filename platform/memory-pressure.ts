import { execFile } from 'node:child_process'
import { totalmem } from 'node:os'
import { promisify } from 'node:util'

const SHARE_TO_KEEP_FREE = 0.1
const MOST_TO_KEEP_FREE = 1024 ** 3

/** Whether the machine is about to run out of memory. */
export async function isMemoryShort(): Promise<boolean> {
  if (process.platform !== 'darwin') {
    return process.availableMemory() < Math.min(SHARE_TO_KEEP_FREE * totalmem(), MOST_TO_KEEP_FREE)
  }
  // macOS fills its memory with what it can drop again, and tells by a level when that no longer helps: 1 is normal.
  const level = await promisify(execFile)('/usr/sbin/sysctl', ['-n', 'kern.memorystatus_vm_pressure_level'])
  return Number(level.stdout) > 1
}
