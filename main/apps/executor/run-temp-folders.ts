import { mkdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { log } from '../../logging/product-log'

const RETRY_AFTER_MS = [120, 300, 600, 1200, 2000, 3000, 5000, 8000]

/** All users of a machine may share the system's folder, so the runs have no common parent that one of them owns. */
const runTempFolder = (taskId: string): string => join(tmpdir(), `korvane-python-runtime-${taskId}`)

export function createRunTempFolder(taskId: string): string {
  const path = runTempFolder(taskId)
  mkdirSync(path, { mode: 0o700 })
  return path
}

/** Windows keeps files for a while after their process has ended. Never fails. */
export async function removeRunTempFolder(taskId: string): Promise<void> {
  const path = runTempFolder(taskId)
  let failure: unknown
  for (const wait of RETRY_AFTER_MS) {
    try {
      await rm(path, { recursive: true, force: true })
      log.info(`[ActuatorServer] cleaned temp root taskId=${taskId}, path=${path}`)
      return
    } catch (error) {
      failure = error
      await pause(wait, undefined, { ref: false })
    }
  }
  log.warn(`[ActuatorServer] temp root still exists taskId=${taskId}, path=${path}`, failure)
}
