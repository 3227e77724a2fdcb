/*
 * Overwrites one page of a database copy with random bytes, opens the copy again and counts which
 * rows are gone. The rows of the undamaged file are read once at the start and serve as the
 * measure for each round. A round damages the file either while it is closed or under a running
 * connection, then lets `openDatabase` rescue it. The loss may not exceed the rows that stood on
 * the page, or must be zero where a copy was made before.
 */
import {
  closeSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  rmSync,
  statSync,
  writeSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { damageMark } from '../damage'
import { type Connection, DatabaseRuntime } from '../database-runtime'
import { checkDatabase, makeDatabaseCopy } from './make-database-copy'
import { openDatabase } from './open-database'
import { makeLongUsedDatabase } from './testing/long-used-database'

// A database of years, damaged at one place. `KORVANE_DAMAGES=100 npx vitest run main/store/rescue/damage.test.ts` does
// it a hundred times to one of 40 MB; the pages that hurt most are always among them.

const DAMAGES = Number(process.env.KORVANE_DAMAGES ?? 0)
const MESSAGES = DAMAGES ? 16_000 : 1_500
/**
 * Has to equal the page size of the file, because page numbers become byte offsets with it.
 */
const PAGE = 4096

type Row = Record<string, unknown>

let folder: string
let sound: string
let rows: Map<string, Row[]>

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'korvane-damage-'))
  sound = join(folder, 'sound.db')
  makeLongUsedDatabase(sound, MESSAGES)
  rows = readAll(sound)
  // Guards the test itself: damage to empty tables would cost nothing and prove nothing.
  expect([...rows.values()].filter(({ length }) => length > 0).length).toBeGreaterThan(80)
})
afterAll(() => rmSync(folder, { recursive: true }))

function reading<T>(file: string, read: (connection: Connection) => T): T {
  const connection = new Database(file, { readonly: true })
  try {
    return read(connection)
  } finally {
    connection.close()
  }
}

const readAll = (file: string) =>
  reading(file, connection => {
    // Views, virtual tables and their shadow tables have another type and drop out, so damage to
    // their pages may cost no row.
    const tables = connection.prepare<[], string>(
      "SELECT name FROM pragma_table_list WHERE schema = 'main' AND type = 'table' AND strict",
    )
    // The alias has a space so that it doesn't collide with a column of the table.
    const read = (table: string) => connection.prepare<[], Row>(`SELECT rowid AS "row id", * FROM ${table}`).all()
    return new Map(
      tables
        .pluck()
        .all()
        .map(table => [table, read(table)]),
    )
  })

/** How many rows stand on a page: none where it only leads to others. */
const rowsOn = (page: number) =>
  reading(sound, connection => {
    const found = connection
      .prepare<[number], { name: string; pagetype: string; ncell: number }>('SELECT * FROM dbstat WHERE pageno = ?')
      .get(page)
    // Free pages aren't listed in `dbstat`, and pages of indexes carry the name of the index. An
    // inner page holds only the way to the leaves, whose rows must still be found.
    if (!found || !rows.has(found.name) || found.pagetype === 'internal') return 0
    // An overflow page continues the content of a single row; on a leaf each cell is a row.
    return found.pagetype === 'overflow' ? 1 : found.ncell
  })

/** Those that the rescued database lacks, though nothing is lost that they can't be without. */
function missingRows(connection: Connection): string[] {
  const has = (table: string, columns: readonly string[], values: readonly unknown[]) =>
    connection.prepare(`SELECT 1 FROM ${table} WHERE ${columns.map(name => `${name} = ?`).join(' AND ')}`).get(values)
  // Rows are looked up by primary key alone, so a row that survives with other values doesn't
  // count as missing. A table without a primary key would give an empty condition, which is a
  // syntax error.
  return [...rows].flatMap(([table, all]) => {
    const columns = connection.pragma(`table_info(${table})`) as { name: string; pk: number }[]
    const primary = columns.filter(({ pk }) => pk > 0).map(({ name }) => name)
    const keys = connection.pragma(`foreign_key_list(${table})`) as {
      id: number
      table: string
      from: string
      to: string
    }[]
    // A row whose owner was lost has to go with it, or the foreign key would be broken. Such
    // followers aren't counted, otherwise one lost session would charge all its messages to the
    // damaged page.
    const hasOwners = (row: Row) =>
      [...new Set(keys.map(({ id }) => id))].every(id => {
        // A key over several columns comes as several entries with one id, and they have to match
        // in the same owner.
        const parts = keys.filter(key => key.id === id)
        const values = parts.map(({ from }) => row[from])
        // SQLite doesn't enforce a foreign key with a null in it.
        return (
          values.includes(null) ||
          has(
            parts[0]?.table ?? '',
            parts.map(({ to }) => to),
            values,
          )
        )
      })
    return all
      .filter(
        row =>
          !has(
            table,
            primary,
            primary.map(name => row[name]),
          ) && hasOwners(row),
      )
      .map(row => `${table} ${row['row id']}`)
  })
}

function overwrite(file: string, page: number, random: () => number): void {
  // `r+` writes in place and keeps the rest of the file; `w` would empty it first. Pages count
  // from 1, so page 3 begins at byte 8192.
  const opened = openSync(file, 'r+')
  writeSync(
    opened,
    Buffer.from(Array.from({ length: PAGE }, () => Math.floor(random() * 256))),
    0,
    PAGE,
    (page - 1) * PAGE,
  )
  closeSync(opened)
}

/** The same numbers for the same seed. */
function randomFrom(seed: number): () => number {
  let state = seed
  return () => {
    // The shift keeps the state an unsigned 32-bit number, so the result is at least 0 and below
    // 1. Seed 7 gives 1025555898 first, which is about 0.239.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return state / 2 ** 32
  }
}

/** The first page, one of each table that everything hangs on, the top of the messages, and the list of tables. */
function painfulPages(): number[] {
  return reading(sound, connection =>
    connection
      .prepare<[], number>(
        `SELECT min(pageno) FROM dbstat WHERE pageno > 1 AND (name, pagetype) IN (VALUES ('workspaces', 'leaf'),
           ('sessions', 'leaf'), ('session_messages', 'internal'), ('session_messages', 'leaf'), ('sqlite_schema', 'leaf'),
           ('workspace_tasks', 'leaf'), ('app_settings', 'leaf'), ('session_messages_fts_data', 'leaf'))
         GROUP BY name, pagetype`,
      )
      .pluck()
      .all(),
  ).concat(1)
}

it('costs no more than what stood at the damaged place, and nothing when there is a copy', async () => {
  const random = randomFrom(7)
  const pageCount = statSync(sound).size / PAGE
  const painful = painfulPages()
  // Without `KORVANE_DAMAGES` just the painful pages remain.
  const pages = [...painful, ...Array.from({ length: DAMAGES }, () => 1 + Math.floor(random() * pageCount))]
  for (const [index, page] of pages.entries()) {
    const name = `page ${page}, damage ${index}`
    const place = join(folder, String(index))
    const file = join(place, 'korvane.db')
    const copy = join(place, 'backups/korvane.db')
    // Painful pages never get a copy, so their rows have to be won back from the damaged file
    // itself. The random number isn't even drawn for them, and moving or adding a draw changes all
    // later rounds.
    const hasCopy = index >= painful.length && random() < 0.5
    mkdirSync(place)
    copyFileSync(sound, file)
    if (hasCopy) await makeDatabaseCopy(file, copy)
    if (random() < 0.5) overwrite(file, page, random)
    else damageWhileRunning(file, page, random)

    // Opening may not notice damage deep in the file. Then the full check has to find it, and the
    // second opening must rescue exactly when the check failed.
    let { database, rescue } = openDatabase(file, copy)
    if (!rescue) {
      database.close()
      // As after each start of a large database.
      const isSound = checkDatabase(file)
      ;({ database, rescue } = openDatabase(file, copy))
      expect(rescue === undefined, name).toBe(isSound)
    }
    expect(database.checkIntegrity(), name).toEqual({ ok: true, messages: ['ok'] })
    const missing = database.read(missingRows)
    // Lost rows are allowed only up to what `rowsOn` counts in the undamaged file.
    expect(missing.length, `${name} has cost ${missing}`).toBeLessThanOrEqual(hasCopy ? 0 : rowsOn(page))
    expect(existsSync(damageMark(file)), name).toBe(false)
    database.close()
    rmSync(place, { recursive: true })
  }
}, 1_800_000)

/** It goes on reading and writing, and quits. */
function damageWhileRunning(file: string, page: number, random: () => number): void {
  // Opened before the damage, so the connection starts on a sound file and meets the bad page in
  // the middle of its work.
  const database = DatabaseRuntime.open(file)
  overwrite(file, page, random)
  // Each table has its own `try`, so work goes on after the first failure. The update sets a
  // column to its own value: it writes without changing what is compared later.
  for (const table of ['sessions', 'session_messages', 'memories']) {
    try {
      database.read(connection => connection.prepare(`SELECT * FROM ${table}`).all())
      database.transaction(connection =>
        connection.exec(`UPDATE ${table} SET created_at = created_at WHERE rowid < 20`),
      )
    } catch (error) {
      // Damage may stay unnoticed here, but an error that does come up must ask for a restart and
      // leave the mark for the next opening.
      expect(String(error)).toContain('请重新启动 Korvane')
      expect(existsSync(damageMark(file))).toBe(true)
    }
  }
  database.close()
}
