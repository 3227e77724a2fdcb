import { appendFileSync, existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { logTime } from '../../../common/log-time'
import { log } from '../../logging/product-log'

/** A line of the program's own in a file of a run. A failure to write it is only logged. */
export function appendLogLine(path: string, text: string): void {
  try {
    mkdirSync(dirname(path), { recursive: true })
    appendFileSync(path, `[${logTime()}] ${text}\n`)
  } catch (error) {
    log.error(`[ActuatorServer] cannot write ${path}:`, error)
  }
}

/** Puts what happened before the executor reported at the head of its log. Gives the file that then holds both. */
export function mergeStartupLog(taskId: string, startupLogPath: string, logPath: string): string {
  const read = (path: string) => (existsSync(path) ? readFileSync(path) : Buffer.alloc(0))
  const mergedPath = `${logPath}.merged.log`
  try {
    const startup = read(startupLogPath).toString()
    if (!startup.trim()) return logPath
    const block = `=== Korvane Startup Logs (task_id=${taskId}) ===\n${startup}=== End Startup Logs ===\n`
    writeFileSync(mergedPath, Buffer.concat([Buffer.from(block), read(logPath)]))
  } catch (error) {
    log.error(`[ActuatorServer] cannot merge the startup log taskId=${taskId}:`, error)
    rm(mergedPath, { force: true }).catch(() => {})
    return logPath
  }
  try {
    renameSync(mergedPath, logPath)
    return logPath
  } catch (error) {
    // Windows doesn't replace a file that somebody has open.
    log.error(`[ActuatorServer] cannot replace the log taskId=${taskId}:`, error)
    return mergedPath
  }
}
