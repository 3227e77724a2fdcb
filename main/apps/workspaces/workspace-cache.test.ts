/*
 * These tests run the cache of partners and apps against a fresh in-memory database, so its SQL is
 * executed and nothing outlives a test. Most go through the cache's own methods and then check
 * what it returns; raw queries show what those methods hide, such as rows marked deleted. A
 * partner list has to be stored before apps can refer to it, which is why the app tests first sync
 * two partners. Refusals are tested by sending a list with one bad entry and checking that the
 * earlier state is still there in full.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { WorkspaceCacheAppInstance, WorkspaceCacheWorkspace } from '../../../common/apps/workspace-apps'
import { DatabaseRuntime } from '../../store/database-runtime'
import { upsertWorkspace } from '../../store/workspace-rows'
import { WorkspaceCacheRepository } from './workspace-cache-repository'

let database: DatabaseRuntime
let cache: WorkspaceCacheRepository

beforeEach(() => {
  // Only Date is faked, so timestamps are exact while promises and real timers go on working. The
  // clock stands at 1000 until a test moves it, which is where the created_at values of 1000 below
  // come from.
  vi.useFakeTimers({ now: 1000, toFake: ['Date'] })
  database = DatabaseRuntime.open(':memory:')
  cache = new WorkspaceCacheRepository(database, '/home/ann/Korvane')
})
afterEach(() => {
  database.close()
  vi.useRealTimers()
})

/**
 * The folder follows from the code: W1 gives workspace_001_W1 and so the root path
 * /home/ann/Korvane/workspace_001_W1.
 */
const partner = (wkpCode: string, more: Partial<WorkspaceCacheWorkspace> = {}): WorkspaceCacheWorkspace => ({
  wkpCode,
  wkpName: `Partner ${wkpCode}`,
  ownerDir: `workspace_001_${wkpCode}`,
  ...more,
})
const app = (appCode: string, wkpCode: string, more: Partial<WorkspaceCacheAppInstance> = {}) => ({
  appCode,
  wkpCode,
  appName: 'Demo',
  appVersion: '1.0.0',
  source: 0,
  ...more,
})
/**
 * Reads the tables directly and therefore also sees partners marked as deleted, which the cache
 * leaves out of its answers.
 */
const rows = (query: string) => database.read(connection => connection.prepare(query).all())
const codes = () => cache.getWorkspaces().map(workspace => workspace.wkpCode)

describe('the list of partners', () => {
  it('is not that of the next account before this has sent its own', async () => {
    let account = 'ann'
    // The account is passed as a function, so changing the variable switches accounts without
    // building a new cache.
    cache = new WorkspaceCacheRepository(database, '/home/ann/Korvane', () => account)
    await cache.syncWorkspaces([partner('W1')])
    expect(cache.isOfAnotherAccount()).toBe(false)
    account = 'bob'
    expect(cache.isOfAnotherAccount()).toBe(true)
    cache.forgetOtherAccounts()
    expect(codes()).toEqual([])
    await cache.syncWorkspaces([partner('W2')])
    expect(cache.isOfAnotherAccount()).toBe(false)
  })

  it('replaces the stored one, and a partner that comes back still has its port and age', async () => {
    expect(cache.hasAnyWorkspace()).toBe(false)
    await cache.syncWorkspaces([partner('W1'), partner('a b/c')])
    cache.setRemoteDebugPort('W1', 38123)
    vi.setSystemTime(2000)
    // An empty list is valid and marks every partner as deleted. The rows stay, which is what lets
    // W1 get its port and its created_at back later.
    await cache.syncWorkspaces([])
    expect(codes()).toEqual([])
    expect(cache.listAssignedRemoteDebugPorts()).toEqual([])
    expect(() => cache.setRemoteDebugPort('W1', 1)).toThrow('Workspace not found: W1')
    // False before the first list and still true after an empty one, so this cannot be a count of
    // the active partners.
    expect(cache.hasAnyWorkspace()).toBe(true)

    vi.setSystemTime(3000)
    await cache.syncWorkspaces([partner('W1', { wkpName: 'Renamed' })])
    expect(cache.getWorkspace('W1')).toEqual({
      wkpCode: 'W1',
      wkpName: 'Renamed',
      wkpIcon: null,
      ownerDir: 'workspace_001_W1',
      remoteDebugPort: 38123,
      updatedAt: '1970-01-01T00:00:03.000Z',
    })
    // W1 keeps created_at 1000 although it came back at 3000, and its deleted_at is cleared. In
    // the other slug the space and the slash of "a b/c" have each become a hyphen.
    expect(rows('SELECT slug, root_path, created_at, deleted_at FROM workspaces ORDER BY id')).toEqual([
      { slug: 'business-W1', root_path: '/home/ann/Korvane/workspace_001_W1', created_at: 1000, deleted_at: null },
      { slug: 'business-a-b-c', root_path: expect.any(String), created_at: 1000, deleted_at: 2000 },
    ])
  })

  it('takes a folder over from a local workspace, whose sessions stay', async () => {
    const rootPath = '/home/ann/Korvane/workspace_001_W1'
    database.transaction(connection => {
      upsertWorkspace(connection, { id: 'local', name: 'Local', slug: 'local', rootPath, createdAt: 1 })
      // The session hangs on the local workspace. It has to survive the takeover, which marks that
      // workspace as deleted but keeps its row.
      connection.exec(`INSERT INTO sessions (id, workspace_id, token_usage_json, created_at, last_used_at)
                       VALUES ('s', 'local', '{}', 1, 1)`)
    })
    await cache.syncWorkspaces([partner('W1')])
    expect(rows("SELECT status, deleted_at FROM workspaces WHERE id = 'local'")).toEqual([
      { status: 'deleted', deleted_at: 1000 },
    ])
    expect(rows('SELECT id FROM sessions')).toHaveLength(1)
  })

  it.each([
    ['a missing folder', partner('W2', { ownerDir: ' ' }), 'Workspace W2 is missing ownerDir'],
    ['a missing name', partner('W2', { wkpName: '' }), 'wkpName must be a non-empty string'],
    [
      "another partner's folder",
      partner('W2', { ownerDir: 'x/workspace_001_W1' }),
      'Workspace rootPath collision: /home',
    ],
    ['an unsafe folder', partner('W2', { ownerDir: '..' }), 'not safe for a user-visible directory'],
  ])('is refused as a whole for %s', async (_case, bad, message) => {
    // The refused list begins with a valid W1 and leaves W3 out. If any part of it were kept, W3
    // would be gone from the codes checked at the end.
    await cache.syncWorkspaces([partner('W1'), partner('W3')])
    await expect(cache.syncWorkspaces([partner('W1'), bad])).rejects.toThrow(message)
    expect(codes()).toEqual(['W1', 'W3'])
  })
})

describe('the list of apps', () => {
  beforeEach(async () => {
    await cache.syncWorkspaces([partner('W1'), partner('W2')])
    await cache.syncAppInstances([app('A1', 'W1'), app('A2', 'W2', { manifest: '{"a": 1, "b": [2]}', source: 1 })])
    // Each partner gets one session with one tool snapshot, so a change can be seen to reach the
    // sessions of one partner and not those of the other.
    database.transaction(connection =>
      connection.exec(`
        INSERT INTO sessions (id, workspace_id, token_usage_json, created_at, last_used_at)
        VALUES ('s1', 'W1', '{}', 1, 1), ('s2', 'W2', '{}', 1, 1);
        INSERT INTO session_tool_snapshots (id, session_id, revision, created_at, updated_at)
        VALUES ('t1', 's1', 'r', 1, 1), ('t2', 's2', 'r', 1, 1);
      `),
    )
  })
  // Counts a session only if it and its snapshot are both marked stale and give the same reason,
  // so marking just one of the two tables fails the tests.
  const staleSessions = () =>
    rows(`SELECT s.id FROM sessions s JOIN session_tool_snapshots t ON t.session_id = s.id
          WHERE app_toolset_stale = 1 AND t.stale = 1 AND t.stale_reason = app_toolset_stale_reason`)

  it('marks the sessions of exactly those partners whose apps changed', async () => {
    // None of this counts as a change: a new icon, another source, or a manifest whose keys and
    // spaces are arranged differently but whose content is the same.
    const looksOnly = [
      app('A1', 'W1', { appIcon: 'new.png' }),
      app('A2', 'W2', { manifest: ' {"b":[2],"a":1}', source: 0 }),
    ]
    expect(await cache.syncAppInstances(looksOnly)).toEqual({})
    expect(staleSessions()).toEqual([])

    // W1 gets a new version of A1 and the additional A3. W2 only gets its manifest in yet another
    // spelling, so it must be missing from the changes.
    const changes = await cache.syncAppInstances([
      app('A1', 'W1', { appVersion: '2' }),
      app('A3', 'W1'),
      app('A2', 'W2', { manifest: '{"a":1,"b":[2]}' }),
    ])
    // The old revision is the one that the tests of the revision rules pin for a list holding only
    // A1 at 1.0.0 without a manifest.
    expect(changes).toEqual({
      W1: {
        oldRevision: '08dff9307c949f81',
        newRevision: expect.any(String),
        addedAppCodes: ['A3'],
        removedAppCodes: [],
        updatedAppCodes: ['A1'],
      },
    })
    expect(staleSessions()).toEqual([{ id: 's1' }])
    // W1 no longer occurs in this list, yet it is reported, with the revision of an empty list.
    // Partners that lose their last app must not be overlooked.
    expect(await cache.syncAppInstances([app('A2', 'W2', { manifest: '{"a":1,"b":[2]}' })])).toMatchObject({
      W1: { newRevision: '4f53cda18c2baa0c', removedAppCodes: ['A1', 'A3'] },
    })
    expect(cache.getAppInstancesByWorkspace('W1')).toEqual([])
    expect(cache.hasAppInstance('A2', 'W2')).toBe(true)
  })

  it('waits for the list of partners that was sent with it', async () => {
    // Both calls start without waiting for each other. W3 is unknown until the first is done, so
    // the second would be refused if it did not queue behind it.
    await Promise.all([cache.syncWorkspaces([partner('W3')]), cache.syncAppInstances([app('A1', 'W3')])])
    expect(cache.getInstalledApps()).toEqual([{ wkpCode: 'W3', appCode: 'A1' }])
  })

  it('settles when two partners report different versions of the app that they share', async () => {
    // If the version of one partner overwrote that of the other, every repeat of this same list
    // would look like a change and mark sessions stale again.
    const list = [app('A1', 'W1', { appVersion: '1' }), app('A1', 'W2', { appVersion: '2' })]
    await cache.syncAppInstances(list)
    expect(await cache.syncAppInstances(list)).toEqual({})
  })

  it.each([
    ['an unknown partner', app('A9', 'W9'), 'APP instance references unknown business workspace: W9'],
    ['an app without a name', app('A9', 'W1', { appName: ' ' }), 'appName must be a non-empty string'],
    ['a damaged manifest', app('A9', 'W1', { manifest: '{' }), 'APP manifest A9 must be valid JSON: '],
    ['an app that is listed twice', app('A1', 'W1'), 'APP instance is listed twice: W1:A1'],
  ])('is refused as a whole for %s', async (_case, bad, message) => {
    // A2 is left out of the refused list, so finding it afterwards proves that nothing of the list
    // was applied.
    await expect(cache.syncAppInstances([app('A1', 'W1'), bad])).rejects.toThrow(message)
    expect(cache.getAppInstances().map(({ appCode }) => appCode)).toEqual(['A1', 'A2'])
    expect(staleSessions()).toEqual([])
  })

  it('hides the apps of a partner as soon as it is gone', async () => {
    // No new list of apps is sent here. A1 disappears only because its partner W1 is no longer
    // active.
    await cache.syncWorkspaces([partner('W2')])
    expect(cache.getAppInstances()).toMatchObject([{ appCode: 'A2', wkpCode: 'W2', wkpName: 'Partner W2', source: 1 }])
  })
})
