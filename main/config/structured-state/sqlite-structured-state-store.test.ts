/*
 * Runs the SQLite store on a fresh database in memory for each test and compares what was saved
 * with what its own methods give back. Plain SQL is used where the store has no method, as for
 * revisions and outbox events. The workspaces /w and /other have their paths as ids, which is why
 * the sessions below can name /w directly. Of the two sessions, "gone" is already marked as
 * deleted.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { SqliteStructuredStateStore } from './sqlite-structured-state-store'
import { installStructuredStateStore } from './testing'

let database: DatabaseRuntime
let store: SqliteStructuredStateStore

beforeEach(() => {
  ;({ database, store } = installStructuredStateStore('/w', '/other'))
  database.read(connection =>
    connection.exec(`INSERT INTO sessions (id, workspace_id, token_usage_json, created_at, last_used_at, deleted_at)
                     VALUES ('s', '/w', '{}', 1, 1, NULL), ('gone', '/w', '{}', 1, 1, 2)`),
  )
})
afterEach(() => database.close())

const rows = (sql: string) => database.read(connection => connection.prepare(sql).all())
/**
 * Gives the outbox in the order of insertion, as pairs of event type and parsed payload that can
 * be compared with plain arrays.
 */
const events = () =>
  (
    rows('SELECT event_type AS type, payload_json AS json FROM outbox_events ORDER BY rowid') as Record<
      string,
      string
    >[]
  ).map(({ type, json }) => [type, JSON.parse(json ?? '')])

describe('workspace domains', () => {
  const bug = { id: 'bug', name: 'Bug' }
  // Sorted by parent id, the row of "ui" (under "bug") comes before that of "bug" (under "z"), so
  // loading fails here if it expects parents first. The root "z" stands before "b" to show that
  // the position counts and not the id.
  const tree = {
    version: 3,
    labels: [
      { id: 'z', name: 'Z', children: [{ ...bug, children: [{ id: 'ui', name: 'UI' }] }, { id: 'a' }] },
      { id: 'b' },
    ],
  }

  it.each([
    ['labels', tree],
    ['statuses', { version: 1, defaultStatusId: 'todo', statuses: [{ id: 'todo', color: '#fff' }, { id: 'done' }] }],
    ['views', { views: [{ id: 'mine', filter: { flagged: true } }] }],
    ['automations', { version: 2, automations: { SessionStart: [{ id: 'm2' }, { id: 'm1', enabled: false }] } }],
  ] as const)('gives back the %s that were saved, in their order, and counts revisions', (domain, document) => {
    expect(store.loadWorkspaceDomain('/w', domain)).toBeNull()
    store.saveWorkspaceDomain('/w', domain, document)
    // The spaces around the path are cut off, so this save meets the same workspace and raises its
    // revision to 2 instead of failing.
    store.saveWorkspaceDomain(' /w ', domain, document)
    expect(store.loadWorkspaceDomain('/w', domain)).toEqual(document)
    expect(store.loadWorkspaceDomain('/other', domain)).toBeNull()
    expect(rows('SELECT revision FROM workspace_policies')).toEqual([{ revision: 2 }])
    expect(events()).toEqual(Array(2).fill([`workspace.${domain}.changed`, { workspaceId: '/w' }]))
  })

  it('leaves the stored labels alone when a new tree names one id twice', () => {
    store.saveWorkspaceDomain('/w', 'labels', tree)
    // "bug" is a root and also its own child, so the second insert breaks the unique key when the
    // old labels are already deleted. The rollback has to restore them, and the one event left is
    // that of the first save.
    expect(() => store.saveWorkspaceDomain('/w', 'labels', { labels: [{ ...bug, children: [bug] }] })).toThrow(/UNIQUE/)
    expect(store.loadWorkspaceDomain('/w', 'labels')).toEqual(tree)
    expect(events()).toHaveLength(1)
  })

  it('gives matchers without an id one of their own and leaves the given object alone', () => {
    // An id of spaces counts as missing, while " kept " is trimmed and stays. The last check holds
    // that the new id goes into a copy and not into the caller's object.
    const matcher = { id: ' ', cron: '* * * * *' }
    store.saveWorkspaceDomain('/w', 'automations', { automations: { SchedulerTick: [matcher, { id: ' kept ' }] } })
    expect(store.loadWorkspaceDomain('/w', 'automations')).toEqual({
      automations: {
        SchedulerTick: [{ id: expect.stringMatching(/^[0-9a-f]{12}$/), cron: matcher.cron }, { id: 'kept' }],
      },
    })
    expect(matcher.id).toBe(' ')
  })

  it('gives the second matcher with one id another', () => {
    // Ids must differ across the events of a workspace and not just within one list: "m" under
    // SessionStart comes first and keeps its id, so "m" under Stop gets a new one.
    const copied = { SessionStart: [{ id: 'm' }], Stop: [{ id: 'm' }] }
    store.saveWorkspaceDomain('/w', 'automations', { automations: copied })
    expect(store.loadWorkspaceDomain('/w', 'automations')).toEqual({
      automations: { SessionStart: [{ id: 'm' }], Stop: [{ id: expect.stringMatching(/^[0-9a-f]{12}$/) }] },
    })
  })

  it.each([
    ['labels', { labels: {} }, 'labels must be an array'],
    ['labels', { labels: [{ name: 'No id' }] }, 'label.id is required'],
    ['statuses', { statuses: ['todo'] }, 'workspace_statuses definition must be an object'],
    ['automations', { automations: { Stop: {} } }, 'automations.Stop must be an array'],
  ] as const)('refuses %s of a wrong form', (domain, document, message) => {
    expect(() => store.saveWorkspaceDomain('/w', domain, document)).toThrow(message)
  })

  it('fails for a folder that is no workspace', () => {
    expect(() => store.loadWorkspaceDomain('/x', 'labels')).toThrow('Workspace is not registered in SQLite: /x')
  })
})

it('keeps the rules of each scope apart', () => {
  const source = { type: 'source', workspaceRootPath: '/w', sourceSlug: 'github' } as const
  const workspace = { type: 'workspace', workspaceRootPath: '/w' } as const
  store.savePermissionRules(source, { version: '2026-01-01', allowedMcpPatterns: ['b', { pattern: 'a' }] })
  // Replaces the first save as a whole. The version 5 is not text and becomes "1", and
  // blockedTools is missing from the result because it is not among the stored lists.
  store.savePermissionRules(source, { version: 5, allowedMcpPatterns: ['c', 'b'], blockedTools: ['Read'] })
  store.savePermissionRules({ type: 'user' }, {})

  const empty = {
    version: '1',
    allowedBashPatterns: [],
    allowedMcpPatterns: [],
    allowedApiEndpoints: [],
    allowedWritePaths: [],
    blockedCommandHints: [],
  }
  expect(store.loadPermissionRules(source)).toEqual({ ...empty, allowedMcpPatterns: ['c', 'b'] })
  expect(store.loadPermissionRules({ type: 'user' })).toEqual(empty)
  expect(store.loadPermissionRules(workspace)).toBeNull()
  // The refused save must leave no event behind, so the last one is still that of the user scope.
  expect(() => store.savePermissionRules(source, { allowedBashPatterns: 'ls' })).toThrow(
    'allowedBashPatterns must be an array',
  )
  expect(events().at(-1)).toEqual([
    'permissions.rules.changed',
    { ruleSetId: 'user', scopeType: 'user', workspaceId: null, sourceSlug: null },
  ])
})

describe('automation records', () => {
  it('keeps the newest thousand runs of a workspace', () => {
    const time = Date.parse('2026-01-01T00:00:00Z')
    // This run is older than all those of /w but has to survive, because the limit counts for each
    // workspace by itself.
    store.appendAutomationHistory('/other', { id: 'm', ts: 0, ok: true })
    database.transaction(() => {
      // Runs 0 to 1000 make 1001 entries, one more than are kept. Run 0 alone belongs to "first",
      // so its absence from the last execution times shows that the oldest entry went.
      for (let run = 0; run <= 1000; run++) {
        store.appendAutomationHistory('/w', { id: run === 0 ? 'first' : 'm', ts: time + run, run, sessionId: 's' })
      }
    })
    expect(store.getAutomationLastExecuted('/w')).toEqual({ m: time + 1000 })
    expect(store.getAutomationLastExecuted('/other')).toEqual({ m: 0 })
    // A limit of 2.9 is cut to 2. Below, a missing limit gives 50 entries, -3 is raised to 1 and
    // 500 is lowered to 200.
    expect(store.listAutomationHistory('/w', 'm', 2.9).map(entry => entry.run)).toEqual([1000, 999])
    expect([undefined, -3, 500].map(limit => store.listAutomationHistory('/w', 'm', limit).length)).toEqual([
      50, 1, 200,
    ])

    store.deleteAutomationOperationalData('/w', ['m'])
    expect(store.getAutomationLastExecuted('/w')).toEqual({})
  })

  it('replaces only the retries that the caller had read', () => {
    const retry = (id: string, nextRetryAt: number) => ({ id, matcherId: 'm', nextRetryAt })
    store.appendAutomationRetry('/w', retry('late', 30))
    store.appendAutomationRetry('/w', retry('due', 10))
    store.appendAutomationRetry('/w', retry('added-meanwhile', 20))
    // The queue holds "due" at 10, "added-meanwhile" at 20 and "late" at 30. The caller knew of
    // the first and the last, so the middle one stays; "due" returns with 40 and now sorts behind
    // it.
    store.replaceAutomationRetryQueue('/w', [retry('due', 40)], ['due', 'late'])
    expect(store.loadAutomationRetryQueue('/w').map(entry => entry.id)).toEqual(['added-meanwhile', 'due'])
    // Without a list of ids the whole queue is replaced, here by nothing.
    store.replaceAutomationRetryQueue('/w', [])
    expect(store.loadAutomationRetryQueue('/w')).toEqual([])
  })

  it('records events with fractions of a millisecond', () => {
    store.appendAutomationEvent('/w', { type: 'Stop', time: '2026-01-01T00:00:00Z', durationMs: 1.7, sessionId: 's' })
    expect(rows('SELECT event_type, occurred_at, duration_ms FROM automation_events')).toEqual([
      { event_type: 'Stop', occurred_at: Date.parse('2026-01-01T00:00:00Z'), duration_ms: 1 },
    ])
  })
})

it("keeps the last permission mode of a session, but none of a deleted one's", () => {
  const first = {
    sessionId: 's',
    permissionMode: 'safe',
    previousPermissionMode: 'ask',
    modeVersion: 1,
    lastChangedAt: '2026-01-01T00:00:00.000Z',
    lastChangedBy: 'user',
    lastUserSignalConsumedModeVersion: 0,
  }
  // The second state lacks both optional fields, so a value left over from the first save would
  // show up in the comparison.
  const { previousPermissionMode, lastUserSignalConsumedModeVersion, ...second } = { ...first, modeVersion: 2 }
  store.saveSessionPermissionState(first)
  expect(store.loadSessionPermissionState('s')).toEqual(first)
  store.saveSessionPermissionState(second)
  expect(store.loadSessionPermissionState('s')).toEqual(second)
  store.saveSessionPermissionState({ ...first, sessionId: 'gone' })
  expect(store.loadSessionPermissionState('gone')).toBeNull()
  // Both saves for "s" count, while the one for the deleted session adds no event.
  expect(events()).toHaveLength(2)
})
