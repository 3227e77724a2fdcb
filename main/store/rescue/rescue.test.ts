import {
  closeSync,
  existsSync,
  mkdtempSync,
  openSync,
  readdirSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { DatabaseRuntime } from '../database-runtime'
import { makeDatabaseCopy } from './make-database-copy'
import { damageMark, openDatabase } from './open-database'

const SESSIONS = 40
const MESSAGES = 100

let folder: string
let file: string
let copy: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'korvane-rescue-'))
  file = join(folder, 'korvane.db')
  copy = join(folder, 'backups/korvane.db')
  const database = DatabaseRuntime.open(file)
  database.transaction(connection => {
    connection.exec(`INSERT INTO workspaces (id, name, slug, status, created_at, updated_at, workspace_kind, root_path)
      VALUES ('w', 'Sales', 'sales', 'active', 1, 1, 'local', '/sales')`)
    const session =
      connection.prepare(`INSERT INTO sessions (id, workspace_id, token_usage_json, created_at, last_used_at)
      VALUES (?, 'w', '{}', 1, 1)`)
    const message = connection.prepare(`INSERT INTO session_messages
      (id, session_id, sequence, role, message_type, created_at, search_text, payload_json)
      VALUES (?, ?, ?, 'user', 'user', 1, ?, '{}')`)
    for (let number = 0; number < SESSIONS; number++) {
      session.run(`s${number}`)
      for (let index = 0; index < MESSAGES; index++)
        message.run(`m${index}`, `s${number}`, index, `word${number} `.repeat(20))
    }
  })
  database.close()
})
afterEach(() => rmSync(folder, { recursive: true }))

function overwrite(from: number, length: number): void {
  const opened = openSync(file, 'r+')
  writeSync(opened, Buffer.alloc(length, 7), 0, length, from)
  closeSync(opened)
}

/** The content of one page of messages, somewhere in the middle. */
const PAGE = 4096
const middle = () => Math.floor(statSync(file).size / 2 / PAGE) * PAGE

it.each([
  ['a damaged place', () => overwrite(middle(), 5 * PAGE), 0.9],
  ['a missing end', () => truncateSync(file, middle()), 0.1],
])('finds what can still be read of a file with %s', (_name, damage, least) => {
  damage()
  const { database, rescue } = openDatabase(file, copy)
  expect(rescue?.sessions).toBe(SESSIONS)
  expect(rescue?.messages).toBeGreaterThan(SESSIONS * MESSAGES * least)
  expect(rescue?.messages).toBeLessThan(SESSIONS * MESSAGES)
  expect(existsSync(rescue?.damagedFile ?? '')).toBe(true)
  expect(database.checkIntegrity().ok).toBe(true)
  const found = database.read(connection =>
    connection
      .prepare("SELECT count(*) FROM session_messages_fts WHERE session_messages_fts MATCH 'word1'")
      .pluck()
      .get(),
  )
  expect(found).toBeGreaterThan(0)
  database.close()
  expect(openDatabase(file, copy).rescue).toBeUndefined()
})

it('takes the rest from the last sound copy, which a damaged database never replaces', async () => {
  expect(await makeDatabaseCopy(file, copy)).toBe(true)
  for (const damage of [() => overwrite(0, PAGE), () => truncateSync(file, 0), () => rmSync(file)]) {
    damage()
    const { database, rescue } = openDatabase(file, copy)
    expect(rescue).toMatchObject({ sessions: SESSIONS, messages: SESSIONS * MESSAGES })
    database.close()
  }

  overwrite(middle(), 5 * PAGE)
  expect(await makeDatabaseCopy(file, copy)).toBe(false)
  const { database, rescue } = openDatabase(file, copy)
  expect(rescue).toMatchObject({ sessions: SESSIONS, messages: SESSIONS * MESSAGES })
  database.close()
  expect(readdirSync(folder).filter(name => !name.includes('set-aside'))).toEqual(['backups', 'korvane.db'])
})

it('brings nothing back from the copy that was removed from a table which is whole', async () => {
  await makeDatabaseCopy(file, copy)
  const before = DatabaseRuntime.open(file)
  const indexPage = before.transaction(connection => {
    connection.exec("DELETE FROM session_messages WHERE session_id = 's1'")
    const query = "SELECT rootpage FROM sqlite_schema WHERE type = 'index' AND tbl_name = 'sessions'"
    return Number(connection.prepare(query).pluck().get())
  })
  before.close()
  overwrite((indexPage - 1) * PAGE, PAGE)
  writeFileSync(damageMark(file), '')
  const { database, rescue } = openDatabase(file, copy)
  expect(rescue).toMatchObject({ sessions: SESSIONS, messages: (SESSIONS - 1) * MESSAGES })
  database.close()
})
