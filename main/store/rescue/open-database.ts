import { existsSync, renameSync } from 'node:fs'
import { damageMark, isDamage, isRefusedStatement, noteRescue, removeDamageMark } from '../damage'
import {
  CLEAN_FORMAT_APPLICATION_ID,
  readApplicationId,
  readSchemaVersion,
  removeDatabaseFiles,
  setDatabaseAside,
} from '../database-file'
import { DatabaseRuntime } from '../database-runtime'
import { NewerSchemaError } from '../newer-schema-error'
import { LATEST_SCHEMA_VERSION } from '../schema/migrations'
import { accountsOfOldRows17 } from '../schema/tables/partner-tables'
import { checkDatabase, copyBefore } from './make-database-copy'
import { copyReadableRows } from './readable-rows'

export interface Rescue {
  sessions: number
  messages: number
  /** Where the damaged file lies now, unless there was none. */
  damagedFile?: string
}

/** In the place of a damaged or lost database comes a new one, with all that can be read of it and of its last copies. */
export function openDatabase(filePath: string, copy: string): { database: DatabaseRuntime; rescue?: Rescue } {
  const copies = [copy, copyBefore(copy)].filter(existsSync)
  const rescued = `${filePath}.rescued`
  // An earlier rescue was complete, but not yet in its place.
  if (!existsSync(filePath) && existsSync(rescued)) renameSync(rescued, filePath)
  if (!isDamagedOrLost(filePath, copies.length > 0)) {
    try {
      return { database: DatabaseRuntime.open(filePath) }
    } catch (error) {
      if (!comesFromDamage(error, filePath)) throw error
    }
  }

  noteRescue()
  const sources = existsSync(filePath) ? [filePath, ...copies] : copies
  // The rescue knows this version's tables and columns alone.
  const version = Math.max(0, ...sources.map(source => readSchemaVersion(source) ?? 0))
  if (version > LATEST_SCHEMA_VERSION) throw new NewerSchemaError(version, LATEST_SCHEMA_VERSION)

  // Under another name until it is complete: the next start would take a part for the whole.
  const unfinished = `${rescued}.unfinished`
  removeDatabaseFiles(unfinished, true)
  const rescue = fillOrRemove(unfinished, sources)
  renameSync(unfinished, rescued)
  if (existsSync(filePath)) rescue.damagedFile = setDatabaseAside(filePath)
  removeDatabaseFiles(filePath, false)
  renameSync(rescued, filePath)
  removeDamageMark(filePath)
  return { database: DatabaseRuntime.open(filePath), rescue }
}

function isDamagedOrLost(filePath: string, hasCopy: boolean): boolean {
  if (existsSync(damageMark(filePath))) return true
  const id = existsSync(filePath) ? readApplicationId(filePath) : 0
  return id === undefined || (id !== CLEAN_FORMAT_APPLICATION_ID && hasCopy)
}

function comesFromDamage(error: unknown, filePath: string): boolean {
  const failedTheCheck = error instanceof Error && error.message.startsWith('SQLite integrity check failed')
  // A migration that reads a damaged page may only complain of a missing value.
  return isDamage(error) || failedTheCheck || (isRefusedStatement(error) && !checkDatabase(filePath))
}

/** A full disk needs the room of what can't be finished. */
function fillOrRemove(filePath: string, sources: readonly string[]): Rescue {
  try {
    return fill(filePath, sources)
  } catch (error) {
    removeDatabaseFiles(filePath, true)
    throw error
  }
}

function fill(filePath: string, sources: readonly string[]): Rescue {
  const database = DatabaseRuntime.open(filePath)
  try {
    return database.read(connection => {
      // A write-ahead log that finds no room stays beside the file as it closes, with most of the rows, and nobody is told.
      connection.pragma('journal_mode = DELETE')
      copyReadableRows(connection, sources)
      connection.exec(accountsOfOldRows17)
      const count = (table: string) => Number(connection.prepare(`SELECT count(*) FROM ${table}`).pluck().get())
      return { sessions: count('sessions'), messages: count('session_messages') }
    })
  } finally {
    database.close()
  }
}
