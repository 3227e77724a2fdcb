/*
 * Runs the app state store against a real SQLite schema held in memory, so the expectations cover
 * the SQL and the JSON columns as well. The hooks give each test its own database and store, so
 * nothing carries over. Configurations go in through the save methods and are compared after
 * loading, while rows in a shape the tests need beyond that are inserted by raw SQL on the same
 * database. The last test goes past the store and asks the workspace lookup directly.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { Workspace } from '../../common/config/stored-config'
import { SqliteAppStateStore } from './app-state-store'
import { DatabaseRuntime } from './database-runtime'
import { resolveManagedWorkspaceId } from './workspace-lookup'

let database: DatabaseRuntime
let store: SqliteAppStateStore

beforeEach(() => {
  database = DatabaseRuntime.open(':memory:')
  store = new SqliteAppStateStore(database)
})
afterEach(() => database.close())

const notes: Workspace = { id: 'ws_1a2b3c4d', name: 'Notes', slug: 'notes', rootPath: '/home/ann/notes', createdAt: 1 }
/**
 * Both ids are null; spread into configurations in which only the workspaces matter.
 */
const active = { activeWorkspaceId: null, activeSessionId: null }

/**
 * The row goes in behind the store's back, so W100 is in the table without ever having been listed
 * in a saved configuration. Its kind is what spares it when unlisted local workspaces are deleted.
 */
function addBusinessWorkspace(): void {
  database.transaction(connection =>
    connection.exec(`
      INSERT INTO workspaces (id, business_code, name, slug, created_at, updated_at, workspace_kind, root_path, owner_dir)
      VALUES ('W100', 'W100', 'Sales', 'sales', 5, 5, 'business', '/home/ann/Korvane/sales', 'sales')`),
  )
}

describe('the global configuration', () => {
  it('is nothing at first and comes back as it was saved, with the workspace opened last in front', () => {
    expect(store.loadConfig()).toBeUndefined()
    const opened: Workspace = {
      ...notes,
      id: 'ws_2',
      slug: 'opened',
      rootPath: '/home/ann/opened',
      lastAccessedAt: 9,
      iconUrl: 'https://example.org/icon.png',
      remoteServer: { host: 'example.org' },
    }
    store.saveConfig({
      workspaces: [notes, opened],
      activeWorkspaceId: 'ws_2',
      activeSessionId: null,
      spellCheck: true,
    })
    // Saved as notes, opened and loaded as opened, notes: the order comes from the rows, where
    // lastAccessedAt 9 goes before an entry that has none.
    expect(store.loadConfig()).toEqual({
      workspaces: [opened, notes],
      activeWorkspaceId: 'ws_2',
      activeSessionId: null,
      spellCheck: true,
    })
  })

  it('drops unlisted local workspaces, keeps business ones, and brings a deleted one back under its id', () => {
    addBusinessWorkspace()
    store.saveConfig({ ...active, workspaces: [notes] })
    store.saveConfig({ ...active, workspaces: [] })
    expect(store.loadConfig()?.workspaces.map(workspace => workspace.id)).toEqual(['W100'])
    expect(store.hasWorkspace(notes.rootPath)).toBe(false)

    // The heir may take the folder because its former owner is deleted, but the slug "notes" is
    // not given out again: it becomes the slug, a hyphen and the id, "notes-ws_heir".
    const heir = { ...notes, id: 'ws_heir' }
    store.saveConfig({ ...active, workspaces: [heir] })
    expect(store.loadConfig()?.workspaces.find(workspace => workspace.id === 'ws_heir')?.slug).toBe('notes-ws_heir')
    // The old id is listed once more, now with another folder, and its workspace is live again.
    // The heir is missing from this list, so the same save deletes it.
    store.saveConfig({ ...active, workspaces: [{ ...notes, rootPath: '/home/ann/elsewhere' }] })
    expect(store.hasWorkspace('/home/ann/elsewhere')).toBe(true)
  })

  it('writes nothing when one workspace is refused', () => {
    store.saveConfig({ ...active, workspaces: [notes] })
    const before = store.loadConfig()
    // ws_2 claims the folder of notes, which is still live. By then the settings with colorTheme
    // are already written, so only the rollback of the whole transaction keeps "night" out of the
    // comparison at the end.
    expect(() =>
      store.saveConfig({ ...active, colorTheme: 'night', workspaces: [notes, { ...notes, id: 'ws_2' }] }),
    ).toThrow('Workspace rootPath is already owned by a different workspace: /home/ann/notes')
    expect(() => store.saveConfig({ ...active, workspaces: [{ ...notes, name: ' ' }] })).toThrow('workspace.name')
    expect(store.loadConfig()).toEqual(before)
  })
})

describe("a workspace's configuration", () => {
  it('has defaults before anything is saved', () => {
    store.saveConfig({ ...active, workspaces: [notes] })
    // An unknown folder gives undefined; defaults are only for a workspace that exists.
    expect(store.loadWorkspaceConfig('/nowhere')).toBeUndefined()
    expect(store.loadWorkspaceConfig(notes.rootPath)).toMatchObject({
      id: notes.id,
      defaults: {},
      localMcpServers: { enabled: true },
      trustedDirectories: [],
    })
  })

  it('comes back as saved, keeps unknown defaults and leaves the list entry alone', () => {
    // lastAccessedAt and mcpUrl belong to the list entry alone. The configuration saved below
    // doesn't mention them, and must not clear them.
    const entry = { ...notes, lastAccessedAt: 7, mcpUrl: 'https://example.org/mcp' }
    store.saveConfig({ ...active, workspaces: [entry] })
    store.saveWorkspaceConfig(notes.rootPath, {
      id: notes.id,
      name: 'Renamed',
      slug: 'notes',
      createdAt: 1,
      updatedAt: 50,
      defaults: { model: ' large ', enabledSourceSlugs: ['mail'], colorTheme: '' },
      localMcpServers: { enabled: false },
      trustedDirectories: [{ path: '/srv', access: 'read' }],
    })
    // The model comes back trimmed and the empty colorTheme not at all. The three permission
    // fields were never saved; loading fills them in.
    expect(store.loadWorkspaceConfig(notes.rootPath)).toEqual({
      id: notes.id,
      name: 'Renamed',
      slug: 'notes',
      createdAt: 1,
      updatedAt: 50,
      defaults: {
        model: 'large',
        enabledSourceSlugs: ['mail'],
        permissionMode: 'allow-all',
        filePermissionMode: 'default',
        cyclablePermissionModes: ['safe', 'ask', 'allow-all'],
      },
      localMcpServers: { enabled: false },
      trustedDirectories: [{ path: '/srv', access: 'read' }],
    })
    // The name is kept once, in the workspace row, so renaming here shows in the global list too.
    expect(store.loadConfig()?.workspaces).toEqual([{ ...entry, name: 'Renamed' }])
  })
})

it('reads a trusted folder that is stored as a text, and leaves out by itself what is odd', () => {
  store.saveConfig({ ...active, workspaces: [notes] })
  // The workspace "lost" has no root_path and therefore must not appear in the list. The conflict
  // clause covers a settings row that already exists for notes and changes only the two JSON
  // columns.
  database.transaction(connection =>
    connection.exec(`
      INSERT INTO workspaces (id, name, slug, created_at, updated_at) VALUES ('lost', 'Lost', 'lost', 1, 1);
      INSERT INTO workspace_settings (workspace_id, trusted_directories_json, cyclable_permission_modes_json, updated_at)
      VALUES ('${notes.id}', '["/srv", 7, {"path": "/data", "access": "read-write"}]', '["ask", null]', 1)
      ON CONFLICT DO UPDATE SET trusted_directories_json = excluded.trusted_directories_json,
        cyclable_permission_modes_json = excluded.cyclable_permission_modes_json`),
  )
  expect(store.loadConfig()?.workspaces).toEqual([notes])
  // One odd element doesn't spoil its list: 7 and null are dropped, their neighbours stay. The
  // plain text "/srv" becomes a folder with the access "read".
  expect(store.loadWorkspaceConfig(notes.rootPath)).toMatchObject({
    defaults: { cyclablePermissionModes: ['ask'] },
    trustedDirectories: [
      { path: '/srv', access: 'read' },
      { path: '/data', access: 'read-write' },
    ],
  })
})

it('keeps the preferences', () => {
  expect(store.loadPreferences()).toBeUndefined()
  store.savePreferences({ name: 'Ann' })
  // Saving again under the same key replaces the first record instead of failing on a duplicate.
  store.savePreferences({ name: 'Ann', language: 'de' })
  expect(store.loadPreferences()).toEqual({ name: 'Ann', language: 'de' })
})

it('finds a workspace by id, code or folder, but no deleted one', () => {
  addBusinessWorkspace()
  for (const locator of [' W100 ', '/home/ann/Korvane/sales']) {
    expect(resolveManagedWorkspaceId(database, locator)).toBe('W100')
  }
  // The row itself stays in the table; the changed status alone makes the lookup refuse it.
  database.transaction(connection => connection.exec("UPDATE workspaces SET status = 'deleted', deleted_at = 9"))
  expect(() => resolveManagedWorkspaceId(database, 'W100')).toThrow('Workspace not found: W100')
  expect(() => resolveManagedWorkspaceId(database, ' ')).toThrow('Workspace locator is required')
})
