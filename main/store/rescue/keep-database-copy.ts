import { spawn } from 'node:child_process'
import { copyFileSync, existsSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { statfs } from 'node:fs/promises'
import { constants, setPriority } from 'node:os'
import { dirname, join } from 'node:path'
import { desktopShell } from '../../../platform/desktop-shell/main'
import { log } from '../../logging/product-log'
import { SMALL_DATABASE_BYTES } from '../database-runtime'
import type { AppStorageLayout } from '../storage-layout'

const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS

const sizeOf = (path: string): number => statSync(path, { throwIfNoEntry: false })?.size ?? 0
const changedAt = (path: string): number => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0

/** As long as the program runs, there is a sound copy of the database: ten minutes old, or a day when it is large. */
export function keepDatabaseCopy(storage: AppStorageLayout): void {
  const look = () => copyWhenDue(storage).catch(error => log.warn('[database] no copy could be made:', error))
  // Start-up has the machine for itself.
  setInterval(look, MINUTE_MS).unref()
}

async function copyWhenDue({ databaseFile, databaseCopy }: AppStorageLayout): Promise<void> {
  const size = sizeOf(databaseFile)
  const copiedAt = changedAt(databaseCopy)
  if (Math.max(changedAt(databaseFile), changedAt(`${databaseFile}-wal`)) <= copiedAt) return
  // A copy of the future: the clock was set back since.
  if (Math.abs(Date.now() - copiedAt) < (size > SMALL_DATABASE_BYTES ? DAY_MS : 10 * MINUTE_MS)) return
  const { bavail, bsize } = await statfs(dirname(databaseFile))
  if (bavail * bsize < 3 * size) return log.warn('[database] too little disk space for a copy')
  const program = join(desktopShell().app.appPath, 'dist/main/database-copy.js')
  const child = spawn(process.execPath, [program, databaseFile, databaseCopy], { stdio: 'ignore' })
  child.once('error', error => log.warn('[database] no copy could be made:', error))
  child.once('exit', code => {
    if (code) log.error(`[database] the copy failed or is damaged (exit code ${code})`)
  })
  if (child.pid) setPriority(child.pid, constants.priority.PRIORITY_LOW)
}

/** At quit the file is whole, and a small one is copied in a moment. */
export function copyClosedDatabase({ databaseFile, databaseCopy }: AppStorageLayout): void {
  const size = sizeOf(databaseFile)
  if (size === 0 || size > SMALL_DATABASE_BYTES || existsSync(`${databaseFile}-wal`)) return
  const unfinished = `${databaseCopy}.closed`
  try {
    mkdirSync(dirname(databaseCopy), { recursive: true })
    copyFileSync(databaseFile, unfinished)
    renameSync(unfinished, databaseCopy)
  } catch (error) {
    rmSync(unfinished, { force: true })
    throw error
  }
}
