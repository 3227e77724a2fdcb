import type { Connection } from '../database-runtime'
import { isFullDisk } from '../full-disk'
import { columnsOf, primaryKeyOf, quoted } from './columns'
import { DatabasePages, type Definition, type FoundRow, isWithin } from './database-pages'
import { keysInIndex } from './keys-in-index'
import { cutLooseEnds } from './loose-ends'

const TABLES = `SELECT name, rootpage AS root, sql FROM sqlite_schema
  WHERE type = 'table' AND name NOT LIKE 'sqlite_%' AND name NOT LIKE 'session_messages_fts%'`

/** Whether the files so far may have lost a table's row that an older file has. */
type MayBeLost = (row: FoundRow, older: DatabasePages) => boolean

/**
 * Fills a new database with every row that can still be read, from one file after the other. The first one counts: a
 * later, older file gives only what stood where that could not be read, or it would bring back what was removed.
 */
export function copyReadableRows(target: Connection, files: readonly string[]): void {
  const triggers = target
    .prepare<[], { name: string; sql: string }>("SELECT name, sql FROM sqlite_schema WHERE type = 'trigger'")
    .all()
  // Rows come in any order, and what the triggers watch over was right when it was first written.
  target.pragma('foreign_keys = OFF')
  target.transaction(() => {
    for (const { name } of triggers) target.exec(`DROP TRIGGER ${quoted(name)}`)
    const tables = target.prepare<[], Definition>(TABLES).all()
    const incomplete = new Map<string, MayBeLost>(tables.map(({ name }) => [name, () => true]))
    for (const file of files) if (incomplete.size > 0) copyFile(target, file, tables, incomplete)
    cutLooseEnds(target)
    target.exec(`INSERT INTO session_messages_fts (rowid, session_id, message_id, content)
      SELECT rowid, session_id, id, search_text FROM session_messages`)
    for (const { sql } of triggers) target.exec(sql)
  })()
  target.pragma('foreign_keys = ON')
}

function copyFile(
  target: Connection,
  file: string,
  tables: readonly Definition[],
  incomplete: Map<string, MayBeLost>,
): void {
  const source = new DatabasePages(file, tables)
  const { schemaVersion } = source
  try {
    const adders = new Map(
      [...incomplete.keys()].map(table => [table, rowAdder(target, table, source.columnsOf(table))]),
    )
    const refusing = new Map<string, (row: FoundRow) => boolean>()
    const all = [...adders]
    for (const [table, add] of all) {
      const mayBeLost = incomplete.get(table)
      const gaps = source.readTable(table, row => {
        if (!mayBeLost?.(row, source) || add(row)) return true
        refusing.set(table, add)
        return false
      })
      if (gaps.length === 0) {
        incomplete.delete(table)
        adders.delete(table)
        continue
      }
      const isNamed = rowsInIndex(target, file, table)
      incomplete.set(table, (row, older) => {
        // A migration may have given the rows other ids.
        const hasOtherIds = schemaVersion !== undefined && older.schemaVersion !== schemaVersion
        const stoodInGap = hasOtherIds || gaps.some(gap => isWithin(gap, row.id))
        return stoodInGap && Boolean(mayBeLost?.(row, older)) && isNamed(row, older.columnsOf(table))
      })
    }
    // Rows that no table leads to may belong to one that only looks whole.
    const candidates = adders.size > 0 || !source.knowsFreePages ? [...adders] : all
    const addWhereItFits = (row: FoundRow): boolean => {
      const [table] = candidates.find(([, add]) => add(row)) ?? []
      if (table && !incomplete.has(table)) incomplete.set(table, () => true)
      return table !== undefined
    }
    for (const row of source.strayRows()) addWhereItFits(row)
    // A page in the wrong place leads to rows of another table.
    for (const [table, add] of refusing) source.readTable(table, row => add(row) || addWhereItFits(row))
  } finally {
    source.close()
  }
}

/** Whether the file's index still has a row. If not, the row was removed; a damaged index is taken to have them all. */
function rowsInIndex(target: Connection, file: string, table: string) {
  const key = primaryKeyOf(target, table)
  let keys: Set<string> | undefined
  let isRead = false
  return ({ values }: FoundRow, columns: readonly string[]): boolean => {
    if (!isRead) keys = keysInIndex(file, table, target)
    isRead = true
    return !keys || keys.has(JSON.stringify(key.map(name => values[columns.indexOf(name)])))
  }
}

/** What adds a row of the file, and answers whether the table has it then. */
function rowAdder(target: Connection, table: string, columns: readonly string[]): (row: FoundRow) => boolean {
  const known = columnsOf(target, table).map(({ name }) => name)
  const inserts = new Map<number, (row: FoundRow) => void>()
  // A row that is older than the last columns of its table is shorter.
  const prepare = (length: number) => {
    const places = columns.flatMap((name, place) => (place < length && known.includes(name) ? place : []))
    const insert = target.prepare(
      `INSERT INTO ${quoted(table)} (${['rowid', ...places.map(place => quoted(columns[place] ?? ''))].join(', ')})
       VALUES (?${', ?'.repeat(places.length)}) ON CONFLICT DO NOTHING`,
    )
    return ({ id, values }: FoundRow) => {
      const row = places.map(place => values[place])
      // It keeps its id, by which another rescue knows what its copy has more, unless a row from elsewhere has that.
      if (insert.run(id, ...row).changes === 0) insert.run(null, ...row)
    }
  }
  return row => {
    const { length } = row.values
    if (length > columns.length) return false
    const insert = inserts.get(length) ?? prepare(length)
    inserts.set(length, insert)
    try {
      insert(row)
      return true
    } catch (error) {
      if (isFullDisk(error)) throw error
      // Its values are damaged too, or it belongs to another table.
      return false
    }
  }
}
