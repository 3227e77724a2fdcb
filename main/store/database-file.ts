import { existsSync, renameSync, rmSync } from 'node:fs'
import Database from 'better-sqlite3'
import { isDamage } from './damage'

/** Marks a database file as ours and in the current format. */
export const CLEAN_FORMAT_APPLICATION_ID = 1263948366

const COMPANION_SUFFIXES = ['-wal', '-shm']

/** Sets a file that is not our database aside, beside the new one, so that no stored data is destroyed. */
export function replaceUnmarkedDatabase(filePath: string): void {
  if (!existsSync(filePath)) {
    removeDatabaseFiles(filePath, false)
  } else if (readApplicationId(filePath) !== CLEAN_FORMAT_APPLICATION_ID) {
    setDatabaseAside(filePath)
  }
}

export function removeDatabaseFiles(filePath: string, includeMain: boolean): void {
  for (const suffix of COMPANION_SUFFIXES) rmSync(filePath + suffix, { force: true })
  if (includeMain) rmSync(filePath, { force: true })
}

/**
 * SQLite reads the id, since it may still be in the write-ahead log only. Nothing is answered for a file that is no
 * database. A locked or unreadable file says nothing about its content, so that failure is passed on.
 */
export const readApplicationId = (filePath: string): unknown => readHeader(filePath, 'application_id')

/** The schema's version, unless the file isn't ours or too damaged to tell. */
export function readSchemaVersion(filePath: string): number | undefined {
  try {
    const isOurs = readApplicationId(filePath) === CLEAN_FORMAT_APPLICATION_ID
    return isOurs ? Number(readHeader(filePath, 'user_version')) : undefined
  } catch {
    return undefined
  }
}

function readHeader(filePath: string, field: 'application_id' | 'user_version'): unknown {
  let connection: Database.Database | undefined
  try {
    connection = new Database(filePath, { readonly: true, fileMustExist: true })
    return connection.pragma(field, { simple: true })
  } catch (error) {
    if (isDamage(error)) return undefined
    throw error
  } finally {
    connection?.close()
  }
}

/**
 * Gives the new place. The companions go first: a file left without its log is set aside at the next start, a log
 * without its file deleted.
 */
export function setDatabaseAside(filePath: string): string {
  const asidePath = freeAsidePath(filePath)
  const moved: string[] = []
  try {
    for (const suffix of [...COMPANION_SUFFIXES, '']) {
      if (!existsSync(filePath + suffix)) continue
      renameSync(filePath + suffix, asidePath + suffix)
      moved.push(suffix)
    }
  } catch (error) {
    for (const suffix of moved.reverse()) renameSync(asidePath + suffix, filePath + suffix)
    throw error
  }
  return asidePath
}

function freeAsidePath(filePath: string): string {
  const day = new Date().toISOString().slice(0, 10)
  let count = 1
  const candidate = () => `${filePath}.set-aside-${day}-${count}`
  while (['', ...COMPANION_SUFFIXES].some(suffix => existsSync(candidate() + suffix))) count += 1
  return candidate()
}
