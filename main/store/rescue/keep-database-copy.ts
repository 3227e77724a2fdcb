import { spawn } from 'node:child_process'
import { copyFileSync, existsSync, mkdirSync, rmSync, statSync } from 'node:fs'
import { statfs } from 'node:fs/promises'
import { constants, setPriority } from 'node:os'
import { dirname, join } from 'node:path'
import { desktopShell } from '../../../platform/desktop-shell/main'
import { log } from '../../logging/product-log'
import { damageMark, tellOfMarkedDamage } from '../damage'
import { SMALL_DATABASE_BYTES } from '../database-runtime'
import type { AppStorageLayout } from '../storage-layout'
import { replaceCopy } from './make-database-copy'

const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS
/** Start-up has the machine for itself. */
const FIRST_LOOK_AFTER_MS = 15_000

let endCopying = () => {}

const sizeOf = (path: string): number => statSync(path, { throwIfNoEntry: false })?.size ?? 0
const changedAt = (path: string): number => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0

/**
 * As long as the program runs, there is a sound copy of the database: ten minutes old, or a day when it is large. A
 * large one, which no start waits to see checked, is looked through soon afterwards.
 */
export function keepDatabaseCopy(storage: AppStorageLayout): void {
  const look = async (isFirst = false) => {
    const { databaseFile, databaseCopy } = storage
    if (existsSync(damageMark(databaseFile))) return
    if (await isCopyDue(storage)) runCopyProgram(databaseFile, databaseCopy)
    else if (isFirst && sizeOf(databaseFile) > SMALL_DATABASE_BYTES) runCopyProgram(databaseFile)
  }
  const warn = (error: unknown) => log.warn('[database] no copy could be made:', error)
  setTimeout(() => look(true).catch(warn), FIRST_LOOK_AFTER_MS).unref()
  setInterval(() => look().catch(warn), MINUTE_MS).unref()
}

async function isCopyDue({ databaseFile, databaseCopy }: AppStorageLayout): Promise<boolean> {
  const size = sizeOf(databaseFile)
  const copiedAt = changedAt(databaseCopy)
  const lastChange = Math.max(changedAt(databaseFile), changedAt(`${databaseFile}-wal`))
  // With a copy of the future the clock was set back since, and every change looks older.
  if (lastChange <= copiedAt && copiedAt <= Date.now()) return false
  if (Math.abs(Date.now() - copiedAt) < (size > SMALL_DATABASE_BYTES ? DAY_MS : 10 * MINUTE_MS)) return false
  const { bavail, bsize } = await statfs(dirname(databaseFile))
  const hasRoom = bavail * bsize >= 3 * size
  if (!hasRoom) log.warn('[database] too little disk space for a copy')
  return hasRoom
}

function runCopyProgram(database: string, ...copy: string[]): void {
  const program = join(desktopShell().app.appPath, 'dist/main/database-copy.js')
  const child = spawn(process.execPath, [program, database, ...copy], { stdio: 'ignore' })
  child.once('error', error => log.warn('[database] no copy could be made:', error))
  child.once('exit', code => {
    if (!code) return
    log.error(`[database] the copy failed or the database is damaged (exit code ${code})`)
    tellOfMarkedDamage(database)
  })
  if (child.pid) setPriority(child.pid, constants.priority.PRIORITY_LOW)
  endCopying = () => void child.kill()
}

/** At quit the file is whole, and a small one is copied in a moment. */
export function copyClosedDatabase({ databaseFile, databaseCopy }: AppStorageLayout): void {
  // It would mark the next start's repaired database for the damage of this one.
  endCopying()
  const size = sizeOf(databaseFile)
  if (size === 0 || size > SMALL_DATABASE_BYTES) return
  if (existsSync(`${databaseFile}-wal`) || existsSync(damageMark(databaseFile))) return
  const unfinished = `${databaseCopy}.closed`
  try {
    mkdirSync(dirname(databaseCopy), { recursive: true })
    copyFileSync(databaseFile, unfinished)
    replaceCopy(databaseFile, databaseCopy, unfinished)
  } catch (error) {
    rmSync(unfinished, { force: true })
    throw error
  }
}
