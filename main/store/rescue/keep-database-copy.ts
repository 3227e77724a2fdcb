import { spawn } from 'node:child_process'
import { statSync } from 'node:fs'
import { statfs } from 'node:fs/promises'
import { constants, setPriority } from 'node:os'
import { dirname, join } from 'node:path'
import { desktopShell } from '../../../platform/desktop-shell/main'
import { log } from '../../shell/logging/product-log'
import type { AppStorageLayout } from '../storage-layout'

const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS
/** Start-up has the machine for itself. */
const FIRST_LOOK_AFTER_MS = 60_000

/** Has a sound copy of the database that is at most a day old, as long as the program runs. */
export function keepDatabaseCopy(storage: AppStorageLayout): void {
  const look = () =>
    copyWhenDue(storage).catch(error => log.warn('[database] the daily copy could not be made:', error))
  setTimeout(look, FIRST_LOOK_AFTER_MS).unref()
  setInterval(look, HOUR_MS).unref()
}

async function copyWhenDue({ databaseFile, databaseCopy, databaseDir }: AppStorageLayout): Promise<void> {
  const copiedAt = statSync(databaseCopy, { throwIfNoEntry: false })?.mtimeMs ?? 0
  // A copy of the future: the clock was set back since.
  if (Math.abs(Date.now() - copiedAt) < DAY_MS) return
  const { bavail, bsize } = await statfs(databaseDir)
  if (bavail * bsize < 3 * statSync(databaseFile).size) {
    log.warn('[database] too little disk space for the daily copy')
    return
  }
  const program = join(desktopShell().app.appPath, 'dist/main/database-copy.js')
  const child = spawn(process.execPath, [program, databaseFile, databaseCopy], {
    stdio: 'ignore',
    cwd: dirname(program),
  })
  child.once('error', error => log.warn('[database] the daily copy could not be made:', error))
  child.once('exit', code => {
    if (code) log.error(`[database] the daily copy failed or is damaged (exit code ${code})`)
  })
  if (child.pid) setPriority(child.pid, constants.priority.PRIORITY_LOW)
}
