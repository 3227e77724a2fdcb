/*
 * Runs the schema migrations on in-memory databases and checks the tables they lead to, the rows
 * that survive from older versions, and how the runner treats failures and versions it cannot
 * handle. An older database is made by migrating part of the way and inserting rows that fit that
 * version; the test then runs the remaining migrations. The helpers share one connection, which is
 * replaced before each test.
 */
import Database from 'better-sqlite3'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { Connection } from '../database-runtime'
import { CORE_SCHEMA_TABLES } from './core-tables'
import { LATEST_SCHEMA_VERSION, migrations, runSchemaMigrations, validateMigrationSequence } from './migrations'

let connection: Connection

beforeEach(() => {
  connection = new Database(':memory:')
  // The setting belongs to the connection and not to the database, so each new connection gets it.
  connection.pragma('foreign_keys = ON')
})
afterEach(() => connection.close())

/**
 * Works because versions count from 1 without gaps: the first 8 entries are the versions 1 to 8.
 */
const migrateTo = (version: number) => runSchemaMigrations(connection, migrations.slice(0, version))
const version = () => connection.pragma('user_version', { simple: true })
/**
 * Gives the first column of each row, also for `SELECT *`.
 */
const column = (sql: string) => connection.prepare(sql).pluck().all()

function insert(table: string, values: Record<string, string | number | null>): void {
  const names = Object.keys(values)
  connection.prepare(`INSERT INTO ${table} (${names}) VALUES (${names.map(name => `@${name}`)})`).run(values)
}

const times = { created_at: 1, updated_at: 1 }
const sha = (digit: string) => digit.repeat(64)

function insertWorkspace(): void {
  insert('workspaces', { id: 'ws', name: 'Home', slug: 'home', ...times })
}

/**
 * The id doubles as the path, which keeps the paths of several files apart. Given values come last
 * and so replace the defaults, even with null.
 */
function insertFile(id: string, values: Record<string, string | number | null> = {}): void {
  insert('file_assets', {
    id,
    storage_area: 'content',
    relative_path: id,
    status: 'available',
    size: 5,
    sha256: sha('a'),
    ...times,
    ...values,
  })
}

describe('a new database', () => {
  it('runs every migration once and holds exactly the core tables', () => {
    expect(runSchemaMigrations(connection)).toHaveLength(LATEST_SCHEMA_VERSION)
    expect(version()).toBe(LATEST_SCHEMA_VERSION)
    // The runner returns the migrations it ran, so a second call has none to report.
    expect(runSchemaMigrations(connection)).toEqual([])

    // The tables that SQLite keeps behind a virtual table have the type 'shadow' and so are not
    // counted.
    const tables = column(`SELECT name FROM pragma_table_list WHERE schema = 'main' AND type IN ('table', 'virtual')`)
    expect(tables.filter(name => !String(name).startsWith('sqlite_')).sort()).toEqual([...CORE_SCHEMA_TABLES].sort())
  })

  // SQLite looks at foreign keys and trigger bodies only when it compiles a write.
  it('accepts writes to every table: all foreign keys have their unique parent, all triggers their columns', () => {
    runSchemaMigrations(connection)
    const faults = CORE_SCHEMA_TABLES.flatMap(table => {
      const names = column(`SELECT name FROM pragma_table_info('${table}')`)
      // The update names every column, so triggers bound to particular columns are compiled too.
      const writes = [
        `INSERT INTO ${table} (${names}) VALUES (${names.map(() => '?')})`,
        `UPDATE ${table} SET ${names.map(name => `${name} = ${name}`)}`,
        `DELETE FROM ${table}`,
      ]
      return writes.flatMap(sql => {
        try {
          // Preparing compiles the statement without running it, so no table needs fitting rows.
          // Errors are collected rather than thrown, and one failure then lists all faulty
          // statements.
          connection.prepare(sql)
          return []
        } catch (error) {
          return [`${sql.slice(0, 60)}: ${error}`]
        }
      })
    })
    expect(faults).toEqual([])
  })
})

describe('an older database', () => {
  it('at version 8 keeps its sessions and library, and gives up its first tasks, runs and memories', () => {
    migrateTo(8)
    insertWorkspace()
    insert('sessions', { id: 'chat', workspace_id: 'ws', token_usage_json: '{}', created_at: 1, last_used_at: 1 })
    insertFile('note')
    insert('session_notes', { session_id: 'chat', file_asset_id: 'note', updated_at: 1 })
    insert('workspace_knowledge_documents', {
      id: 'doc',
      workspace_id: 'ws',
      title: 'Recipes',
      position: 1.5,
      status: 'draft',
      content_asset_id: 'note',
      ...times,
    })
    // At version 8 these tables accept a row with nothing but an id.
    const dropped = ['tasks', 'execution_runs', 'artifacts', 'memories', 'audit_events', 'task_labels']
    for (const table of dropped) insert(table, { id: 'old' })

    expect(runSchemaMigrations(connection)[0]?.version).toBe(9)

    expect(column('SELECT file_asset_id FROM session_notes')).toEqual(['note'])
    expect(column('SELECT position FROM workspace_knowledge_documents')).toEqual([1.5])
    // The first entry, `tasks`, is left out because that table no longer exists, as the next check
    // shows. The others exist but must be empty.
    for (const table of dropped.slice(1)) expect(column(`SELECT * FROM ${table}`), table).toEqual([])
    expect(column(`SELECT name FROM sqlite_schema WHERE name = 'tasks'`)).toEqual([])
    // Returns one row for each broken reference, so an empty list means that no kept row points to
    // a dropped one.
    expect(connection.pragma('foreign_key_check')).toEqual([])
  })

  it('at version 12 keeps the scheduled tasks that run apps, unchanged', () => {
    migrateTo(12)
    insertWorkspace()
    for (const target of ['app', 'agent']) {
      insert('scheduled_tasks', {
        id: target,
        workspace_id: 'ws',
        target_type: target,
        target_id: 'target',
        target_name: 'Report',
        cron_expr: '0 9 * * *',
        params_json: '{"a":1}',
        next_run_at: 77,
        ...times,
      })
    }
    // Holds the app task alone. Comparing the whole table with it later shows both that this row
    // kept every column and that the agent task is gone.
    const before = connection.prepare(`SELECT * FROM scheduled_tasks WHERE id = 'app'`).all()
    runSchemaMigrations(connection)
    expect(connection.prepare('SELECT * FROM scheduled_tasks').all()).toEqual(before)
    // The rebuilt table refuses the target that was dropped and accepts 'prompt'.
    expect(() => connection.exec(`UPDATE scheduled_tasks SET target_type = 'agent'`)).toThrow('CHECK')
    connection.exec(`UPDATE scheduled_tasks SET target_type = 'prompt'`)
  })

  describe('from before revisions had files of their own', () => {
    beforeEach(() => {
      // Version 10 comes with this table, trigger and column. They are taken away so that a later
      // migration has to add them and fill the table from the inputs.
      migrateTo(10)
      connection.exec('DROP TABLE workset_revision_assets')
      connection.exec('DROP TRIGGER referenced_file_asset_identity_immutable')
      connection.exec('ALTER TABLE artifacts DROP COLUMN delivery_path')
      insertWorkspace()
      // Parents go in before the rows that refer to them, since foreign keys are enforced.
      insert('workspace_worksets', { id: 'set', workspace_id: 'ws', workset_kind: 'uploaded-file', ...times })
      insert('workset_revisions', {
        id: 'rev',
        workspace_id: 'ws',
        workset_id: 'set',
        revision_kind: 'file_asset_only',
        content_fingerprint: 'c',
        input_manifest_fingerprint: 'i',
        created_at: 1,
      })
      insertFile('typed', { mime_type: 'text/plain' })
      // Has neither size nor media type, so the migration must fall back to 0 and
      // 'application/octet-stream'.
      insertFile('bare', { size: null })
      for (const file of ['typed', 'bare']) insertInput(file)
    })

    function insertInput(file: string): void {
      insert('workset_revision_inputs', {
        id: `input-${file}`,
        workspace_id: 'ws',
        workset_id: 'set',
        revision_id: 'rev',
        input_key: `${file}.txt`,
        file_asset_id: file,
        sha256: sha('a'),
        created_at: 3,
      })
    }

    it('gives the revision its inputs as content and artifacts their delivery path', () => {
      runSchemaMigrations(connection)
      const assets = connection
        .prepare('SELECT id, role, logical_key, size, media_type, created_at FROM workset_revision_assets ORDER BY id')
        .raw()
        .all()
      expect(assets).toEqual([
        ['input-bare', 'content', 'bare.txt', 0, 'application/octet-stream', 3],
        ['input-typed', 'content', 'typed.txt', 5, 'text/plain', 3],
      ])
      expect(column(`SELECT name FROM pragma_table_info('artifacts')`)).toContain('delivery_path')
      // The trigger that the setup dropped must be back.
      expect(() => connection.exec(`UPDATE file_assets SET sha256 = 'b'`)).toThrow('identity is immutable')
    })

    it('skips what a revision already has', () => {
      migrateTo(11)
      // Setting the version back makes migration 11 run again on a table it has already filled.
      // With one row deleted, it must add that row and pass over the other.
      connection.pragma('user_version = 10')
      connection.exec(`DELETE FROM workset_revision_assets WHERE id = 'input-bare'`)
      runSchemaMigrations(connection)
      expect(column('SELECT id FROM workset_revision_assets ORDER BY id')).toEqual(['input-bare', 'input-typed'])
    })

    it('stops at a file that changed since, with nothing of that migration left', () => {
      // The input still holds the old hash, so file and input disagree. The update succeeds
      // because the setup dropped the trigger that guards the hash.
      connection.exec(`UPDATE file_assets SET sha256 = '${sha('b')}' WHERE id = 'bare'`)
      expect(() => runSchemaMigrations(connection)).toThrow('revision asset metadata must match its FileAsset')
      // The version and the new table are undone together, so the next start meets the database as
      // it was before that migration.
      expect(version()).toBe(10)
      expect(column(`SELECT name FROM sqlite_schema WHERE name = 'workset_revision_assets'`)).toEqual([])
    })
  })
})

describe('the runner', () => {
  const create = (table: string) => (on: Connection) => on.exec(`CREATE TABLE ${table} (id TEXT)`)

  it('keeps what committed before a failing migration and goes on there', () => {
    const first = { version: 1, name: 'first', up: create('one') }
    const broken = {
      version: 2,
      name: 'second',
      up(on: Connection) {
        // The table is created before the error, so its absence afterwards proves the rollback.
        create('two')(on)
        throw new Error('disk full')
      },
    }
    expect(() => runSchemaMigrations(connection, [first, broken])).toThrow('disk full')
    expect(version()).toBe(1)
    expect(column('SELECT name FROM sqlite_schema')).toEqual(['one'])

    const repaired = { ...broken, up: create('two') }
    // Running the first migration again would fail, because table `one` already exists.
    expect(runSchemaMigrations(connection, [first, repaired])).toEqual([{ version: 2, name: 'second' }])
  })

  it.each([
    [LATEST_SCHEMA_VERSION + 1, `is newer than supported ${LATEST_SCHEMA_VERSION}`],
    [-1, 'Invalid SQLite schema version: -1'],
  ])('refuses a database at version %i', (stored, message) => {
    connection.pragma(`user_version = ${stored}`)
    expect(() => runSchemaMigrations(connection)).toThrow(message)
  })

  // After version 1 the check expects 2 and meets 3. The list must be free of gaps because the
  // stored version alone tells where to go on.
  it('refuses a list with a gap', () => {
    expect(() =>
      validateMigrationSequence([
        { version: 1, name: 'a' },
        { version: 3, name: 'c' },
      ]),
    ).toThrow('Invalid SQLite migration sequence: expected 2, received 3')
  })
})
