/*
 * Damages real SQLite files in chosen ways and checks what openDatabase brings back from the file,
 * from its log and from its copies. Before each test a new temporary folder gets a closed database
 * with 40 sessions of 100 messages, so a full recovery counts 4000 messages. The helpers change
 * bytes on disk while no connection has the file open, and the paths they use are module variables
 * that are set anew for each test. A `rescue` in the result tells that rows had to be recovered;
 * it is undefined when the file could be opened as it was.
 */
import {
  closeSync,
  existsSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { damageMark } from '../damage'
import { DatabaseRuntime } from '../database-runtime'
import { NewerSchemaError } from '../newer-schema-error'
import { LATEST_SCHEMA_VERSION } from '../schema/migrations'
import type { AppStorageLayout } from '../storage-layout'
import { copyClosedDatabase } from './keep-database-copy'
import { makeDatabaseCopy } from './make-database-copy'
import { openDatabase } from './open-database'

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
      // Message ids start again at m0 in each session, so a row is told apart by its session and
      // id together.
      for (let index = 0; index < MESSAGES; index++)
        message.run(`m${index}`, `s${number}`, index, `word${number} `.repeat(20))
    }
  })
  // Closing the last connection moves the log into the main file, so the tests that change bytes
  // there meet the real rows.
  database.close()
})
afterEach(() => rmSync(folder, { recursive: true }))

function overwrite(from: number, length: number): void {
  const opened = openSync(file, 'r+')
  // Opened with 'r+', the file keeps its length and all bytes outside the range.
  writeSync(opened, Buffer.alloc(length, 7), 0, length, from)
  closeSync(opened)
}

/** The content of one page of messages, somewhere in the middle. */
const PAGE = 4096
/**
 * Rounds half the size down to the start of a page: 1,000,000 bytes give 122 * 4096 = 499,712. It
 * is a function because the file does not exist yet when the tables of cases are built.
 */
const middle = () => Math.floor(statSync(file).size / 2 / PAGE) * PAGE

// The last value is the share of messages that must at least be found: more than 3600 of 4000 with
// five pages overwritten, more than 400 with half the file gone. There is no copy here, so some
// must be missing.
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
  // A second opening without a rescue shows that the first left a sound file in place.
  expect(openDatabase(file, copy).rescue).toBeUndefined()
})

/**
 * Opens the database to look up the page, so it has to run before the damage that would prevent
 * opening.
 */
const rootOf = (name: string): number => {
  const database = DatabaseRuntime.open(file)
  const query = 'SELECT rootpage FROM sqlite_schema WHERE name = ?'
  const root = database.read(connection => connection.prepare(query).pluck().get(name))
  database.close()
  return Number(root)
}

function changeContent(change: (content: Buffer) => void): void {
  const content = readFileSync(file)
  change(content)
  writeFileSync(file, content)
}

function copyPage(from: string, to: string): void {
  const [source, target] = [rootOf(from), rootOf(to)]
  // Pages count from 1, so page 5 covers bytes 16384 up to 20480. The copied page is well formed
  // in itself but belongs to another table.
  changeContent(content => content.copyWithin((target - 1) * PAGE, (source - 1) * PAGE, source * PAGE))
}

/** As if no migration had run. */
const forgetVersion = () => changeContent(content => content.fill(0, 60, 64))

// All rows are still in these files, so the full count is expected without a copy. The messages
// fill many pages; losing their root page loses the way to the rows, not the rows.
it.each([
  ['a page of another table', () => copyPage('sessions', 'session_messages')],
  ['the size of its pages', () => changeContent(content => content.writeUInt16BE(2048, 16))],
  [
    'a letter of a table’s text',
    () => changeContent(content => content.write('X', content.lastIndexOf('json_valid(payload_json)'))),
  ],
  [
    'the version of the full-text index',
    () => {
      // SQLite packs the rows of a page from its end, so clearing the last half wipes them and
      // leaves the header at the start of the page.
      const end = rootOf('session_messages_fts_config') * PAGE
      changeContent(content => content.fill(0, end - PAGE / 2, end))
    },
  ],
  [
    'a page that a migration meets',
    () => {
      // The page must be copied first: looking up the roots opens the database with its
      // migrations, which would start over once the version is cleared.
      copyPage('sessions', 'sqlite_autoindex_session_messages_1')
      forgetVersion()
    },
  ],
])('loses no row by %s', (_name, damage) => {
  damage()
  const { database, rescue } = openDatabase(file, copy)
  expect(rescue).toMatchObject({ sessions: SESSIONS, messages: SESSIONS * MESSAGES })
  database.close()
})

it('rescues no sound database whose migration fails', () => {
  // At version 0 the migrations try to create tables that are there already. That error must reach
  // the caller, and the folder must hold nothing new, such as a file set aside.
  forgetVersion()
  expect(() => openDatabase(file, copy)).toThrow('already exists')
  expect(readdirSync(folder)).toEqual(['korvane.db'])
})

it('finds the newest rows in the log of a crash, though the file has lost its end', () => {
  const running = DatabaseRuntime.open(file)
  running.transaction(connection => connection.exec("UPDATE sessions SET name = 'newest'"))
  const crashed = join(folder, 'crashed.db')
  // Copied while the connection is open, because closing would merge the log and remove it. The
  // update is still in the log at this point.
  for (const part of ['', '-wal']) writeFileSync(crashed + part, readFileSync(file + part))
  running.close()
  // Cuts the main file alone; the log beside it stays whole.
  truncateSync(crashed, middle())
  const { database, rescue } = openDatabase(crashed, copy)
  expect(rescue?.sessions).toBe(SESSIONS)
  const names = database.read(connection => connection.prepare('SELECT DISTINCT name FROM sessions').pluck().all())
  expect(names).toEqual(['newest'])
  database.close()
})

it('takes the rest from the last sound copy, which a damaged database never replaces', async () => {
  expect(await makeDatabaseCopy(file, copy)).toBe(true)
  // Each round starts from the file that the round before restored. With the first page, the
  // content or the file itself gone, the rows have to come from the copy.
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

it('keeps the last two sound copies when a damaged database is closed', async () => {
  // Any other path of the layout would be undefined here.
  const storage = { databaseFile: file, databaseCopy: copy } as AppStorageLayout
  // The first call makes the copy, the second moves it to `.before` and makes a new one.
  copyClosedDatabase(storage)
  copyClosedDatabase(storage)
  const sound = readFileSync(copy)
  overwrite(middle(), PAGE)
  // Found by the check, and then by its mark.
  copyClosedDatabase(storage)
  copyClosedDatabase(storage)
  expect(readFileSync(copy).equals(sound)).toBe(true)
  expect(readdirSync(join(folder, 'backups'))).toEqual(['korvane.db', 'korvane.db.before'])

  // A copy that was damaged later leaves the one before it.
  truncateSync(copy, middle())
  const { database, rescue } = openDatabase(file, copy)
  expect(rescue).toMatchObject({ sessions: SESSIONS, messages: SESSIONS * MESSAGES })
  database.close()
})

it.each([
  ['an index', (pages: number[]) => overwrite(((pages[0] ?? 0) - 1) * PAGE, PAGE)],
  ['the messages, which leads to all others', () => overwrite((rootOf('session_messages') - 1) * PAGE, PAGE)],
  [
    'messages, overwritten with others',
    (pages: number[]) =>
      changeContent(content => {
        // Takes the 20th and 19th message leaf from the end and writes the second over the first,
        // so some rows vanish and others appear twice.
        const [target = 0, source = 0] = pages.slice(-20)
        content.copyWithin((target - 1) * PAGE, (source - 1) * PAGE, source * PAGE)
      }),
  ],
])('brings back from the copy what was lost, and not what was removed: a page of %s', async (_name, damage) => {
  await makeDatabaseCopy(file, copy)
  const before = DatabaseRuntime.open(file)
  const pages = before.transaction(connection => {
    // Deleted after the copy was made: the copy still has 4000 messages, the file 3900. A result
    // of 4000 would mean that removed rows had returned.
    connection.exec("DELETE FROM session_messages WHERE session_id = 's1'")
    // Descending names put the leaves of the index first and those of the messages last, which the
    // cases rely on when they take pages from either end.
    const query = `SELECT pageno FROM dbstat WHERE (name, pagetype) IN (VALUES ('sqlite_autoindex_sessions_1', 'leaf'),
      ('session_messages', 'leaf')) ORDER BY name DESC, path`
    return connection.prepare<[], number>(query).pluck().all()
  })
  before.close()
  damage(pages)
  writeFileSync(damageMark(file), '')
  const { database, rescue } = openDatabase(file, copy)
  expect(rescue).toMatchObject({ sessions: SESSIONS, messages: (SESSIONS - 1) * MESSAGES })
  database.close()
})

it.each(['the database', 'its copy'])('fills no older tables from %s of a newer version', async which => {
  const change = new Database(file)
  // The added column stands for content that the older tables have no place for.
  change.exec(`PRAGMA user_version = ${LATEST_SCHEMA_VERSION + 1}; ALTER TABLE sessions ADD COLUMN mood TEXT`)
  change.close()
  if (which === 'its copy') {
    await makeDatabaseCopy(file, copy)
    rmSync(file)
  } else writeFileSync(damageMark(file), '')
  const files = () => readdirSync(folder).filter(name => !/-(?:shm|wal)$/.test(name))
  const before = files()
  // The refusal must also leave the folder as it was: nothing set aside, and no new database where
  // the file was removed.
  expect(() => openDatabase(file, copy)).toThrow(NewerSchemaError)
  expect(files()).toEqual(before)
})
