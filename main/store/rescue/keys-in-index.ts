import Database from 'better-sqlite3'
import type { Connection } from '../database-runtime'
import { primaryKeyOf, quoted } from './columns'

/**
 * The keys of all rows that a table had, as lists in JSON. Its index stands on other pages than the rows, so it names
 * those too that can't be read. Nothing when it is damaged itself: then it lacks some of the rows that were found.
 */
export function keysInIndex(file: string, table: string, found: Connection): Set<string> | undefined {
  const query = `SELECT ${primaryKeyOf(found, table).map(quoted).join(', ')} FROM ${quoted(table)}`
  let connection: Connection | undefined
  try {
    connection = new Database(file, { readonly: true, fileMustExist: true })
    const index = quoted(`sqlite_autoindex_${table}_1`)
    const keys = new Set<string>()
    for (const key of connection.prepare(`${query} INDEXED BY ${index}`).raw().iterate()) keys.add(JSON.stringify(key))
    for (const key of found.prepare(query).raw().iterate()) if (!keys.has(JSON.stringify(key))) return undefined
    return keys
  } catch {
    return undefined
  } finally {
    connection?.close()
  }
}
