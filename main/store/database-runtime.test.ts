/*
 * Opens databases on real files in a temporary folder and checks what becomes of each state found
 * at the start: no file, our own, a foreign one, a newer or incomplete one, or a log without its
 * database. Most states are made by opening and closing a runtime once and then changing the files
 * behind its back, before the same path is opened again. The transaction tests need no file and
 * run in memory.
 */
import { cpSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { CLEAN_FORMAT_APPLICATION_ID } from './database-file'
import { DatabaseRuntime } from './database-runtime'
import { LATEST_SCHEMA_VERSION } from './schema/migrations'

let folder: string
let path: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'korvane-database-'))
  // The subfolder doesn't exist yet and is made by DatabaseRuntime.open, so a test that writes to
  // the path itself has to open a runtime first.
  path = join(folder, 'database', 'korvane.db')
})
afterEach(() => rmSync(folder, { recursive: true }))

/** Changes the closed file as another program would. */
function alter(change: (connection: Database.Database) => void): void {
  const connection = new Database(path)
  change(connection)
  // Closing the last connection moves the log into the main file, so bytes read afterwards include
  // the change.
  connection.close()
}

const addNote = (connection: Database.Database, key: string) =>
  connection.prepare("INSERT INTO user_preferences (key, value_json, updated_at) VALUES (?, '1', 1)").run(key)

const noteKeys = (runtime: DatabaseRuntime) =>
  runtime.read(connection => connection.prepare('SELECT key FROM user_preferences ORDER BY key').pluck().all())

describe('opening', () => {
  it('builds a new stamped database and keeps its rows at the next start', () => {
    const first = DatabaseRuntime.open(path)
    expect(first.schemaVersion).toBe(LATEST_SCHEMA_VERSION)
    expect(first.checkIntegrity()).toEqual({ ok: true, messages: ['ok'] })
    first.transaction(connection => addNote(connection, 'kept'))
    first.close()

    const second = DatabaseRuntime.open(path)
    expect(noteKeys(second)).toEqual(['kept'])
    expect(second.read(connection => connection.pragma('application_id', { simple: true }))).toBe(
      CLEAN_FORMAT_APPLICATION_ID,
    )
    second.close()
    // A clean close of the last connection also removes the -wal and -shm files.
    expect(readdirSync(join(folder, 'database'))).toEqual(['korvane.db'])
  })

  it('finds its stamp and rows in the write-ahead log after a crash', () => {
    const running = DatabaseRuntime.open(path)
    running.transaction(connection => addNote(connection, 'kept'))
    const crashed = join(folder, 'crashed')
    // Copied while the connection is still open, the folder looks as after a crash: what was
    // committed may be in the -wal file only. Reading the stamp from the main file's bytes could
    // miss it.
    cpSync(join(folder, 'database'), crashed, { recursive: true })
    running.close()
    // This file is only an index of the log, which SQLite rebuilds.
    rmSync(join(crashed, 'korvane.db-shm'))

    const recovered = DatabaseRuntime.open(join(crashed, 'korvane.db'))
    expect(noteKeys(recovered)).toEqual(['kept'])
    recovered.close()
  })

  it.each([
    { what: 'random bytes', prepare: () => writeFileSync(path, Buffer.alloc(5000, 'no database')) },
    { what: 'an unstamped database', prepare: () => alter(connection => connection.pragma('application_id = 0')) },
    { what: "another program's database", prepare: () => alter(connection => connection.pragma('application_id = 7')) },
  ])('sets $what aside and starts anew', ({ prepare }) => {
    DatabaseRuntime.open(path).close()
    prepare()
    // Read after the change, since the file set aside must hold exactly what was found at the
    // start.
    const bytes = readFileSync(path)
    writeFileSync(`${path}-shm`, '')

    const runtime = DatabaseRuntime.open(path)
    expect(runtime.schemaVersion).toBe(LATEST_SCHEMA_VERSION)
    runtime.close()
    const aside = readdirSync(join(folder, 'database')).filter(name => name.includes('set-aside'))
    // Companions keep their suffix behind the new name, as in "…-1" and "…-1-shm", so that SQLite
    // would still see them as belonging together.
    expect(aside).toContain(`${aside[0]}-shm`)
    expect(readFileSync(join(folder, 'database', aside[0] as string)).equals(bytes)).toBe(true)
  })

  it.each([
    {
      what: 'a newer version',
      change: `PRAGMA user_version = ${LATEST_SCHEMA_VERSION + 1}`,
      message: `is newer than supported ${LATEST_SCHEMA_VERSION}`,
    },
    {
      what: 'a missing table',
      change: 'DROP TABLE session_notes',
      message: 'SQLite integrity check failed: missing table: session_notes',
    },
  ])('refuses a stamped database with $what and leaves it in place', ({ change, message }) => {
    // Both cases keep their application id, so the file isn't set aside as foreign and the refusal
    // comes later, from the migrations or the integrity check. SQLite's own check doesn't miss a
    // dropped table; the comparison with the list of core tables does.
    DatabaseRuntime.open(path).close()
    alter(connection => connection.exec(change))
    const bytes = readFileSync(path)
    expect(() => DatabaseRuntime.open(path)).toThrow(message)
    expect(readFileSync(path).equals(bytes)).toBe(true)
    // No companions are left because open closes its connection before it rethrows.
    expect(readdirSync(join(folder, 'database'))).toEqual(['korvane.db'])
  })

  it('removes the log that a lost database left behind', () => {
    DatabaseRuntime.open(path).close()
    rmSync(path)
    // With the main file gone, open deletes both companions before SQLite could meet a log that
    // belongs to another database.
    writeFileSync(`${path}-wal`, 'leftover')
    DatabaseRuntime.open(path).close()
    expect(existsSync(`${path}-wal`)).toBe(false)
  })

  // The path is checked before any folder is made. Blanks are trimmed away first, and what remains
  // isn't absolute either.
  it.each(['  ', 'korvane.db'])('refuses the path %j', name => {
    expect(() => DatabaseRuntime.open(name)).toThrow('SQLite database path must be absolute')
  })
})

describe('transactions', () => {
  it('undo a failed inner one alone, and everything when the outer one fails', () => {
    const runtime = DatabaseRuntime.open(':memory:')
    // The row is written before the throw, so its absence later proves that it was undone.
    const failingWrite = (key: string) =>
      runtime.transaction(connection => {
        addNote(connection, key)
        throw new Error('no room')
      })

    runtime.transaction(connection => {
      addNote(connection, 'outer')
      runtime.transaction(inner => addNote(inner, 'inner'))
      // The error is caught inside the outer operation, which therefore commits. Only the
      // savepoint of the inner call is rolled back, and "outer" and "inner" stay.
      expect(() => failingWrite('lost')).toThrow('no room')
    })
    expect(noteKeys(runtime)).toEqual(['inner', 'outer'])

    expect(() =>
      runtime.transaction(connection => {
        addNote(connection, 'undone')
        // Here nothing catches the error on its way out, so "undone" is rolled back as well and
        // the keys are those of the first half.
        failingWrite('lost')
      }),
    ).toThrow('no room')
    expect(noteKeys(runtime)).toEqual(['inner', 'outer'])
    runtime.close()
  })

  it('are refused once the database is closed', () => {
    const runtime = DatabaseRuntime.open(':memory:')
    runtime.close()
    // A second close returns at once instead of failing.
    runtime.close()
    expect(runtime.isOpen).toBe(false)
    expect(() => runtime.transaction(() => 1)).toThrow('SQLite database is closed')
    expect(() => runtime.read(() => 1)).toThrow('SQLite database is closed')
  })
})
