import Database from 'better-sqlite3'
import type { Connection } from '../database-runtime'

type Row = Record<string, unknown>

/** As many row ids are tried one by one behind a damaged place; from then on each try doubles the distance. */
const SMALL_STEPS = 10_000

const TABLES = `SELECT name FROM sqlite_schema
  WHERE type = 'table' AND name NOT LIKE 'sqlite_%' AND name NOT LIKE 'session_messages_fts%'`

/**
 * Fills a new database with every row that can still be read, from one file after the other. The first one counts:
 * a later, older file gives only to tables that could not be read whole, or it would bring back what was removed.
 */
export function copyReadableRows(target: Connection, files: readonly string[]): void {
  const triggers = target
    .prepare<[], { name: string; sql: string }>("SELECT name, sql FROM sqlite_schema WHERE type = 'trigger'")
    .all()
  // Rows come in any order, and what the triggers watch over was right when it was first written.
  target.pragma('foreign_keys = OFF')
  target.transaction(() => {
    for (const { name } of triggers) target.exec(`DROP TRIGGER ${quoted(name)}`)
    const incomplete = new Set(target.prepare<[], string>(TABLES).pluck().all())
    for (const file of files) copyFile(target, file, incomplete)
    cutLooseEnds(target)
    target.exec(`INSERT INTO session_messages_fts (rowid, session_id, message_id, content)
      SELECT rowid, session_id, id, search_text FROM session_messages`)
    for (const { sql } of triggers) target.exec(sql)
  })()
  target.pragma('foreign_keys = ON')
}

function copyFile(target: Connection, file: string, incomplete: Set<string>): void {
  const source = new Database(file, { readonly: true })
  try {
    // Only so does SQLite read a file that is shorter than it should be.
    source.unsafeMode()
    source.pragma('writable_schema = ON')
    const tables = new Set(source.prepare<[], string>(TABLES).pluck().all())
    for (const table of incomplete) {
      if (tables.has(table) && copyTable(source, target, table)) incomplete.delete(table)
    }
  } catch {
    // Not even the list of its tables can be read.
  } finally {
    source.close()
  }
}

/** Answers whether every row could be read. */
function copyTable(source: Connection, target: Connection, table: string): boolean {
  const known = columnsOf(source, table)
  const columns = columnsOf(target, table).filter(column => known.includes(column))
  const names = columns.map(quoted).join(', ')
  const insert = target.prepare(
    `INSERT OR IGNORE INTO ${quoted(table)} (${names}) VALUES (${columns.map(() => '?').join(', ')})`,
  )
  let isWhole = true
  for (const row of readRows(source, table, names)) {
    try {
      // A row that breaks a rule of its table is passed over without an error.
      if (!row || insert.run(columns.map(column => row[column])).changes === 0) isWhole = false
    } catch {
      // Its content is damaged too.
      isWhole = false
    }
  }
  return isWhole
}

/** Gives nothing in the place of what is damaged. */
function* readRows(source: Connection, table: string, names: string): Generator<Row | undefined> {
  const read = source.prepare<[number], Row>(
    `SELECT rowid AS "row id", ${names} FROM ${quoted(table)} NOT INDEXED WHERE rowid > ? ORDER BY rowid`,
  )
  let last = 0
  let distance = 0
  while (last + distance <= Number.MAX_SAFE_INTEGER) {
    try {
      for (const row of read.iterate(last + distance)) {
        last = Number(row['row id'])
        distance = 0
        yield row
      }
      return
    } catch {
      yield undefined
      distance += distance < SMALL_STEPS ? 1 : distance
    }
  }
}

/** Rows that point to lost ones lose the link, or go too where they can't be without it. */
function cutLooseEnds(target: Connection): void {
  for (;;) {
    const looseEnds = target.pragma('foreign_key_check') as { table: string; rowid: number; fkid: number }[]
    if (looseEnds.length === 0) return
    for (const { table, rowid, fkid } of looseEnds) {
      const keys = target.pragma(`foreign_key_list(${quoted(table)})`) as {
        id: number
        from: string
        on_delete: string
      }[]
      const key = keys.find(({ id }) => id === fkid)
      if (key?.on_delete === 'SET NULL') {
        target.prepare(`UPDATE ${quoted(table)} SET ${quoted(key.from)} = NULL WHERE rowid = ?`).run(rowid)
      } else target.prepare(`DELETE FROM ${quoted(table)} WHERE rowid = ?`).run(rowid)
    }
  }
}

const columnsOf = (connection: Connection, table: string): string[] =>
  (connection.pragma(`table_info(${quoted(table)})`) as { name: string }[]).map(({ name }) => name)

const quoted = (name: string): string => `"${name.replaceAll('"', '""')}"`
