import { existsSync, renameSync, rmSync } from 'node:fs'
import Database from 'better-sqlite3'
import { CLEAN_FORMAT_APPLICATION_ID, readApplicationId, removeDatabaseFiles, setDatabaseAside } from '../database-file'
import { DatabaseRuntime } from '../database-runtime'
import { copyReadableRows } from './readable-rows'

export interface Rescue {
  sessions: number
  messages: number
  /** Where the damaged file lies now, unless there was none. */
  damagedFile?: string
}

/** Stands beside a database whose copy turned out to be damaged. */
export const damageMark = (filePath: string): string => `${filePath}.damaged`

/** In the place of a damaged or lost database comes a new one, with all that can be read of it and of its last copy. */
export function openDatabase(filePath: string, copy: string): { database: DatabaseRuntime; rescue?: Rescue } {
  const rescued = `${filePath}.rescued`
  // An earlier rescue was complete, but not yet in its place.
  if (!existsSync(filePath) && existsSync(rescued)) renameSync(rescued, filePath)
  if (!isDamagedOrLost(filePath, copy)) {
    try {
      return { database: DatabaseRuntime.open(filePath) }
    } catch (error) {
      if (!isDamage(error)) throw error
    }
  }

  // Under another name until it is complete: the next start would take a part for the whole.
  const unfinished = `${rescued}.unfinished`
  removeDatabaseFiles(unfinished, true)
  const rescue = fill(unfinished, [filePath, copy].filter(existsSync))
  renameSync(unfinished, rescued)
  if (existsSync(filePath)) rescue.damagedFile = setDatabaseAside(filePath)
  removeDatabaseFiles(filePath, false)
  renameSync(rescued, filePath)
  rmSync(damageMark(filePath), { force: true })
  return { database: DatabaseRuntime.open(filePath), rescue }
}

function isDamagedOrLost(filePath: string, copy: string): boolean {
  if (existsSync(damageMark(filePath))) return true
  const id = existsSync(filePath) ? readApplicationId(filePath) : 0
  return id === undefined || (id !== CLEAN_FORMAT_APPLICATION_ID && existsSync(copy))
}

function isDamage(error: unknown): boolean {
  if (error instanceof Database.SqliteError) return /^SQLITE_(NOTADB|CORRUPT)/.test(error.code)
  return error instanceof Error && error.message.startsWith('SQLite integrity check failed')
}

function fill(filePath: string, sources: readonly string[]): Rescue {
  const database = DatabaseRuntime.open(filePath)
  try {
    return database.read(connection => {
      copyReadableRows(connection, sources)
      const count = (table: string) => Number(connection.prepare(`SELECT count(*) FROM ${table}`).pluck().get())
      return { sessions: count('sessions'), messages: count('session_messages') }
    })
  } finally {
    database.close()
  }
}
