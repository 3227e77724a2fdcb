/*
 * Builds the schema from its SQL strings in a fresh in-memory SQLite database for each test and
 * checks what the database enforces by itself. The helpers write rows with plain SQL, so a refusal
 * comes from a constraint or a column type and not from application code. The tests cover refused
 * and accepted rows, the full-text index that triggers keep in step with the messages, and what a
 * delete removes, blocks or sets to NULL. A last test walks over all ordinary tables, so a table
 * added to the lists below is checked without a test of its own.
 */
import Database from 'better-sqlite3'
import { beforeEach, describe, expect, it } from 'vitest'
import { appTables1, appTables2, appTables3 } from './app-tables'
import { digitalHumanTables3, digitalHumanTables6 } from './digital-human-tables'
import { fileTables3, fileTables4, fileTables6 } from './file-tables'
import { partnerTables6 } from './partner-tables'
import { sessionTables3, sessionTables7 } from './session-tables'
import { workspaceMetadataTables4, workspaceMetadataTables5 } from './workspace-metadata-tables'

const upToMigration2 = [appTables1, appTables2]
/**
 * Order matters where a later string alters an earlier one's table: sessionTables7 adds columns to
 * the sessions table that sessionTables3 creates. A foreign key may name a table that is created
 * further down, because SQLite does not look for it at CREATE TABLE.
 */
const fromMigration3 = [
  digitalHumanTables3,
  sessionTables3,
  fileTables3,
  appTables3,
  workspaceMetadataTables4,
  fileTables4,
  workspaceMetadataTables5,
  partnerTables6,
  digitalHumanTables6,
  fileTables6,
  sessionTables7,
]

/**
 * Replaced before each test. The helpers read it when they are called, so they always work on the
 * current test's database.
 */
let db: Database.Database

/** Inserts a row, with the times that nearly every table demands unless the row gives its own. */
function insert(table: string, row: Record<string, unknown>) {
  // An unknown table gives an empty list here and no error; the INSERT below is what fails then.
  const columns = db.pragma(`table_info(${table})`) as { name: string }[]
  // Only columns the table really has may be named, or the INSERT would not compile. For sessions
  // this gives { created_at: 1, last_used_at: 1 }, for session_messages only { created_at: 1 }.
  const times = Object.fromEntries(
    columns
      .filter(({ name }) => ['created_at', 'updated_at', 'last_used_at'].includes(name))
      .map(({ name }) => [name, 1]),
  )
  // The row is spread last, so a time it gives itself wins over the 1.
  const full = { ...times, ...row }
  const names = Object.keys(full)
  db.prepare(`INSERT INTO ${table} (${names.join(', ')}) VALUES (${names.map(name => `@${name}`).join(', ')})`).run(
    full,
  )
}

const count = (table: string) => db.prepare(`SELECT count(*) FROM ${table}`).pluck().get()
/**
 * Gives each hit as an array such as ['s', 'm']. Only content is indexed, so a session or message
 * id used as a search word finds nothing by itself.
 */
const search = (words: string) =>
  db
    .prepare('SELECT session_id, message_id FROM session_messages_fts WHERE session_messages_fts MATCH ?')
    .raw()
    .all(words)

const addWorkspace = (id: string, more = {}) => insert('workspaces', { id, name: id, slug: id, ...more })
/**
 * Needs workspace 'w' to exist. Token usage is given because that column is NOT NULL and has no
 * default.
 */
const addSession = (id: string) => insert('sessions', { id, workspace_id: 'w', token_usage_json: '{}' })
/**
 * The sequence must be new within the session, but another session may use the same sequence and
 * the same message id.
 */
const addMessage = (session_id: string, id: string, sequence: number, search_text = '') =>
  insert('session_messages', {
    session_id,
    id,
    sequence,
    search_text,
    role: 'user',
    message_type: 'user',
    payload_json: '{}',
  })
const addFile = (id: string) =>
  insert('file_assets', { id, storage_area: 'files', relative_path: id, status: 'available' })

beforeEach(() => {
  db = new Database(':memory:')
  // SQLite holds this setting per connection, not in the database. With it off, no delete would
  // cascade or be blocked, and the last test could not find a broken foreign key.
  db.pragma('foreign_keys = ON')
  for (const sql of [...upToMigration2, ...fromMigration3]) db.exec(sql)
  addWorkspace('w')
  // Vitest runs a function returned from beforeEach as the cleanup after the test.
  return () => db.close()
})

describe('stored rows', () => {
  // Each row breaks one rule and is otherwise complete, so the refusal can be put down to that
  // rule. For the user rules with a workspace, the check compares (workspace_id IS NOT NULL) = 1
  // with (scope_type IN ('workspace', 'source')) = 0 and fails. The label names parent 'y', which
  // does not exist in workspace 'w'; with a NULL parent its foreign key would not be checked at
  // all.
  it.each<[string, string, Record<string, unknown>]>([
    ['text in a number', 'workspaces', { id: 'x', name: 'x', slug: 'x', remote_debug_port: 'many' }],
    ['port 0', 'workspaces', { id: 'x', name: 'x', slug: 'x', remote_debug_port: 0 }],
    ['broken JSON in a nullable column', 'apps', { id: 'x', name: 'x', manifest_json: '{' }],
    ['an unknown file status', 'file_assets', { id: 'x', storage_area: 'a', relative_path: 'x', status: 'lost' }],
    ['a session without token usage', 'sessions', { id: 'x', workspace_id: 'w' }],
    [
      'a label under a missing parent',
      'workspace_labels',
      { workspace_id: 'w', id: 'x', parent_id: 'y', position: 0, definition_json: '{}' },
    ],
    [
      'user rules with a workspace',
      'permission_rule_sets',
      { id: 'x', scope_type: 'user', workspace_id: 'w', version: '1' },
    ],
    ['workspace rules without one', 'permission_rule_sets', { id: 'x', scope_type: 'workspace', version: '1' }],
    [
      'source rules without a source',
      'permission_rule_sets',
      { id: 'x', scope_type: 'source', workspace_id: 'w', version: '1' },
    ],
  ])('refuses %s', (_what, table, row) => {
    // The second wording is that of a STRICT table given the wrong type, such as 'many' for an
    // integer. A misspelt column or table gives a different error, so a mistake in a case above
    // fails the test instead of passing as a refusal.
    expect(() => insert(table, row)).toThrow(/constraint failed|cannot store/)
  })

  it('accepts one permission rule set for each scope', () => {
    insert('permission_rule_sets', { id: 'user', scope_type: 'user', version: '1' })
    insert('permission_rule_sets', { id: 'workspace:w', scope_type: 'workspace', workspace_id: 'w', version: '1' })
    insert('permission_rule_sets', {
      id: 'source:w:s',
      scope_type: 'source',
      workspace_id: 'w',
      source_slug: 's',
      version: '1',
    })
    expect(count('permission_rule_sets')).toBe(3)
  })

  it('gives a folder to one live workspace at a time', () => {
    addWorkspace('first', { root_path: '/work' })
    expect(() => addWorkspace('second', { root_path: '/work' })).toThrow('UNIQUE')
    // The row stays in the table; marking it as deleted is enough to free its folder, so the next
    // insert must not throw.
    db.exec("UPDATE workspaces SET status = 'deleted', deleted_at = 1 WHERE id = 'first'")
    addWorkspace('second', { root_path: '/work' })
  })
})

describe('message search', () => {
  // Both messages have the id 'm' and the sequence 0 on purpose: an index entry removed by message
  // id alone would take the other session's entry with it.
  beforeEach(() => {
    addSession('s')
    addSession('t')
    addMessage('s', 'm', 0, 'green apples')
    addMessage('t', 'm', 0, 'green pears')
  })

  it('follows changed and deleted messages, each in its own session', () => {
    // The update trigger deletes the entry under the old row id and inserts the new text. 'apples'
    // would still be found if the old entry stayed, and 'green' must now find only session t.
    db.exec("UPDATE session_messages SET search_text = 'red plums' WHERE session_id = 's'")
    expect(search('apples')).toEqual([])
    expect(search('plums')).toEqual([['s', 'm']])
    expect(search('green')).toEqual([['t', 'm']])

    db.exec("DELETE FROM session_messages WHERE session_id = 's'")
    expect(search('plums')).toEqual([])
  })

  it('forgets the messages of a deleted session', () => {
    // The full-text table has no foreign key of its own. The delete cascades to session_messages,
    // and the rows removed that way fire the delete trigger, which clears the index.
    db.exec("DELETE FROM sessions WHERE id = 't'")
    expect(search('green')).toEqual([['s', 'm']])
  })
})

describe('deleting', () => {
  it('keeps a session and its message while a fork of it exists', () => {
    addSession('parent')
    addSession('fork')
    addMessage('parent', 'm', 0)
    insert('session_branches', { child_session_id: 'fork', parent_session_id: 'parent', parent_message_id: 'm' })

    expect(() => db.exec("DELETE FROM sessions WHERE id = 'parent'")).toThrow('FOREIGN KEY')
    // The fork names this message in parent_message_id, so the message is held as well, not just
    // its session.
    expect(() => db.exec('DELETE FROM session_messages')).toThrow('FOREIGN KEY')
    // The fork has to go first: its session_branches row goes with it, and after that nothing
    // holds the parent, whose message then cascades away.
    db.exec("DELETE FROM sessions WHERE id = 'fork'; DELETE FROM sessions WHERE id = 'parent'")
    expect(count('session_messages')).toBe(0)
  })

  it('keeps a file that a material needs, and clears it where it is only a thumbnail', () => {
    addFile('picture')
    addFile('thumbnail')
    insert('workspace_material_assets', {
      id: 'material',
      workspace_id: 'w',
      title: 'Logo',
      material_type: 'image',
      status: 'available',
      file_asset_id: 'picture',
      thumbnail_asset_id: 'thumbnail',
    })

    expect(() => db.exec("DELETE FROM file_assets WHERE id = 'picture'")).toThrow('FOREIGN KEY')
    db.exec("DELETE FROM file_assets WHERE id = 'thumbnail'")
    expect(db.prepare('SELECT thumbnail_asset_id FROM workspace_material_assets').pluck().get()).toBeNull()
  })

  it('leaves the sessions of a deleted digital human, but none of its roles', () => {
    insert('digital_humans', { id: 'ada', workspace_id: 'w', name: 'Ada' })
    insert('sessions', { id: 's', workspace_id: 'w', digital_human_id: 'ada', token_usage_json: '{}' })
    insert('role_instances', { id: 'r', digital_human_id: 'ada', session_id: 's', role_key: 'lead', name: 'Ada' })

    // The session survives, so the role can only have gone through its digital human and not
    // through its session.
    db.exec('DELETE FROM digital_humans')
    expect(db.prepare('SELECT digital_human_id FROM sessions').pluck().all()).toEqual([null])
    expect(count('role_instances')).toBe(0)
  })
})

// SQLite looks at the target of a foreign key only when it compiles a write.
it('has strict tables whose foreign keys all find their target', () => {
  // The type 'table' leaves out the full-text table and the shadow tables behind it, which SQLite
  // lists under other types and which are not strict.
  const tables = db.prepare("SELECT name, strict FROM pragma_table_list WHERE schema = 'main' AND type = 'table'")
  for (const { name, strict } of tables.all() as { name: string; strict: number }[]) {
    // SQLite lists its own schema table here too, and that one is not strict.
    if (name.startsWith('sqlite_')) continue
    expect(strict, name).toBe(1)
    // Preparing compiles the INSERT without running it, so missing NOT NULL values do not matter.
    // It throws if a foreign key names a table that does not exist, or columns that no primary key
    // or unique index covers as a set.
    expect(() => db.prepare(`INSERT INTO ${name} DEFAULT VALUES`), name).not.toThrow()
  }
})
