/*
 * Checks the runtime store against a real database fixture that is rebuilt for each test. Small
 * builders make a valid instance, role, policy and aggregate, and each test changes only the
 * fields it is about. The tests save through the store and read back through it, or with plain SQL
 * where the store does not show a column. The last table tests the record guards alone, without
 * the database.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { createFileAssetFixture } from '../store/file-assets/testing'
import { writePromptAsset } from './prompt-assets'
import {
  type DigitalHumanInstance,
  type DigitalHumanRuntimePolicy,
  isDigitalHumanInstance,
  isRoleInstance,
  isRuntimePromptSnapshot,
  isRuntimeToolScope,
  isTeamInstance,
  type RoleInstance,
} from './runtime-records'
import type { RuntimeAggregate } from './runtime-registry'
import { SqliteDigitalHumanRuntimeStore } from './sqlite-runtime-store'

/**
 * Only the order and the exact text of these times matter: at(9) is later than at(1).
 */
const at = (second: number) => new Date(Date.UTC(2026, 0, 1, 0, 0, second)).toISOString()
const toolScope = { apps: [], agents: [], sources: [], skills: [] }

let fixture: ReturnType<typeof createFileAssetFixture>
let store: SqliteDigitalHumanRuntimeStore
beforeEach(() => {
  fixture = createFileAssetFixture()
  store = new SqliteDigitalHumanRuntimeStore(fixture.database)
  // Both sessions start without a digital human. The first has one current and one stale tool
  // snapshot, so a test can tell which of them a change touches.
  fixture.database.transaction(connection =>
    connection.exec(`
      INSERT INTO workspaces (id, name, slug, root_path, created_at, updated_at)
        VALUES ('ws', 'Home', 'home', '/partner', 1, 1);
      INSERT INTO sessions (id, workspace_id, token_usage_json, created_at, last_used_at)
        VALUES ('s1', 'ws', '{}', 1, 2), ('s2', 'ws', '{}', 1, 2);
      INSERT INTO session_tool_snapshots (id, session_id, revision, stale, stale_reason, created_at, updated_at)
        VALUES ('fresh', 's1', 'a', 0, NULL, 1, 1), ('old', 's1', 'b', 1, 'apps-changed', 1, 1);
    `),
  )
})
afterEach(() => fixture.remove())

const times = { status: 'active' as const, createdAt: at(1), updatedAt: at(1) }

/**
 * The folder has to be the root of the workspace inserted above, or a first save finds no
 * workspace.
 */
const instance = (fields: Partial<DigitalHumanInstance> = {}): DigitalHumanInstance => ({
  id: 'dh',
  templateId: 'runtime-role',
  templateVersion: 'runtime-role@1',
  roleId: 'helper',
  defaultWorkspaceRoot: '/partner',
  runtimePolicyRef: 'policies/dh.json',
  memoryRefs: { roleMemoryRef: 'memory/roles/dh' },
  ...times,
  ...fields,
})

/**
 * Ids carry the session, so the roles and teams of two sessions stay apart while both belong to
 * the same digital human.
 */
const role = (sessionId: string, fields: Partial<RoleInstance> = {}): RoleInstance => ({
  id: `role-${sessionId}`,
  digitalHumanInstanceId: 'dh',
  sessionId,
  teamInstanceId: `team-${sessionId}`,
  roleId: 'helper',
  rolePromptRef: 'prompts/dh/role.md',
  roleProfileRef: 'policies/dh.json#roleProfile',
  cwd: '/partner',
  allowedWorkspaceRoots: ['/partner'],
  toolScope,
  permissionMode: 'ask',
  transcriptRef: 'sessions/x',
  memoryScope: { roleMemoryRef: 'memory/roles/dh' },
  ...times,
  ...fields,
})

/**
 * Each call also writes both prompt assets to the fixture, because a policy refers to them by id.
 */
const policy = (fields: Partial<DigitalHumanRuntimePolicy> = {}): DigitalHumanRuntimePolicy => ({
  kind: 'digital-human.runtime-policy',
  digitalHumanInstanceId: 'dh',
  systemPromptRef: 'prompts/dh/system.md',
  systemPromptAssetId: writePromptAsset(fixture.files, 'dh', 'system', 'rules').id,
  rolePromptRef: 'prompts/dh/role.md',
  rolePromptAssetId: writePromptAsset(fixture.files, 'dh', 'role', 'a helper').id,
  ...fields,
})

const aggregate = (sessionId: string, fields: Partial<RuntimeAggregate> = {}): RuntimeAggregate => ({
  instance: instance(),
  session: {
    id: sessionId,
    workspaceId: 'ws',
    digitalHumanInstanceId: 'dh',
    teamInstanceId: `team-${sessionId}`,
    roleInstanceIds: [`role-${sessionId}`],
    workspaceRoot: '/partner',
    transcriptRef: `sessions/${sessionId}`,
    ...times,
  },
  team: {
    id: `team-${sessionId}`,
    leadSessionId: sessionId,
    cwd: '/partner',
    members: [`role-${sessionId}`],
    ...times,
  },
  role: role(sessionId),
  ...fields,
})

/**
 * Raw rows are arrays of values in the order of the selected columns.
 */
const rows = (sql: string) => fixture.database.read(connection => connection.prepare(sql).raw().all())

describe('an aggregate', () => {
  it('binds the session and is read back as it was saved', () => {
    const saved = aggregate('s1', { policyRef: 'policies/dh.json', policy: policy() })
    // The session's row exists already, but without a digital human it is no runtime session.
    expect(store.getSession('s1')).toBeNull()
    store.saveRuntimeAggregate(saved)
    // Times come from the session's own row, created at 1 and last used at 2, not from the saved
    // aggregate.
    expect(store.getSession('s1')).toEqual({ ...saved.session, createdAt: toIso(1), updatedAt: toIso(2) })
    expect(store.getTeam('team-s1')).toEqual(saved.team)
    expect(store.getRole('role-s1')).toEqual(saved.role)
    expect(store.getDigitalHumanInstance('dh')).toEqual(saved.instance)
    expect(store.getPolicy('policies/dh.json')).toEqual(saved.policy)
  })

  it('leaves nothing behind when one part is refused', () => {
    // The role is the last part to be saved, so the parts before it have been written when it is
    // refused and must be rolled back.
    const invalid = { ...role('s1'), permissionMode: 'allow-all' } as unknown as RoleInstance
    const refused = aggregate('s1', { policyRef: 'policies/dh.json', policy: policy(), role: invalid })
    expect(() => store.saveRuntimeAggregate(refused)).toThrow('Invalid role instance')
    expect(store.listDigitalHumanInstances()).toEqual([])
    expect(store.getPolicy('policies/dh.json')).toBeNull()
    expect(store.getSession('s1')).toBeNull()
    expect(rows("SELECT stale FROM session_tool_snapshots WHERE id = 'fresh'")).toEqual([[0]])
  })

  it('orders a team by its list once its roles exist', () => {
    store.saveRuntimeAggregate(aggregate('s1'))
    store.saveRuntimeAggregate(aggregate('s2'))
    // There is no role called role-gone, so it gets no place and the other two keep their order.
    const team = { ...aggregate('s1').team, members: ['role-s2', 'role-gone', 'role-s1'] }
    store.saveTeam(team)
    expect(store.getTeam('team-s1')?.members).toEqual(['role-s2', 'role-s1'])
  })
})

it('finds an instance by the folder that its workspace has now', () => {
  store.saveDigitalHumanInstance(instance())
  // No workspace has this folder, so the instance stays in the one it was saved with. The new
  // creation time is ignored, the new update time is kept.
  store.saveDigitalHumanInstance(instance({ defaultWorkspaceRoot: '/nowhere', createdAt: at(9), updatedAt: at(9) }))
  fixture.database.transaction(connection =>
    connection.exec("UPDATE workspaces SET root_path = '/moved' WHERE id = 'ws'"),
  )
  expect(store.getDigitalHumanInstance('dh')).toEqual(instance({ defaultWorkspaceRoot: '/moved', updatedAt: at(9) }))
  // A new instance has no earlier workspace to fall back on.
  expect(() => store.saveDigitalHumanInstance(instance({ id: 'x', defaultWorkspaceRoot: '/nowhere' }))).toThrow(
    'Workspace not found for digital human: x',
  )
})

describe('a policy', () => {
  it('keeps its revisions in one series, and what a revision leaves out about its prompts', () => {
    store.saveRuntimeAggregate(aggregate('s1'))
    // There is no earlier revision yet from which the missing asset could be taken.
    expect(() => store.savePolicy('p/x.json', policy({ rolePromptAssetId: undefined }))).toThrow(
      'Digital human prompt assets are required: dh',
    )
    store.savePolicy('p/x.json', policy({ systemPrompt: 'rules', rolePrompt: 'a helper' }))
    // Takes the system prompt's asset and reference out, so the next revision has to carry them
    // over.
    const { systemPromptAssetId, systemPromptRef, ...changed } = policy({ rolePrompt: 'an expert' })
    // Outer spaces and the backslash are normalized, which puts this in the same series as
    // p/x.json.
    store.savePolicy(' p\\x.json ', changed)
    const revisions = rows(`SELECT policy_revision, system_prompt_ref, system_prompt_chars, role_prompt_chars,
      system_prompt_asset_id FROM digital_human_policies ORDER BY policy_revision`)
    // The lengths are those of the texts: 5 for "rules", 8 for "a helper" and 9 for "an expert".
    // The system prompt's values are the same in both rows although the second save left them out.
    expect(revisions).toEqual([
      [1, systemPromptRef, 5, 8, systemPromptAssetId],
      [2, systemPromptRef, 5, 9, systemPromptAssetId],
    ])
    // The policy is read back without the prompt's text.
    expect(store.getPolicy('p/x.json')).not.toHaveProperty('rolePrompt')
    // One row for each kind of prompt, at version 2 after two saved revisions. The refused policy
    // has not counted.
    expect(rows('SELECT prompt_kind, version FROM digital_human_prompt_assets ORDER BY prompt_kind')).toEqual([
      ['role', 2],
      ['system', 2],
    ])
    // Only the current snapshot is marked, and the stale one keeps its first reason.
    expect(rows('SELECT id, stale_reason FROM session_tool_snapshots ORDER BY id')).toEqual([
      ['fresh', 'digital-human-policy-changed'],
      ['old', 'apps-changed'],
    ])
  })

  it('says which stored text is damaged', () => {
    store.saveRuntimeAggregate(aggregate('s1', { policyRef: 'p', policy: policy() }))
    // An empty list is valid JSON, so this tests the check for an object and not the parser.
    fixture.database.transaction(connection => connection.exec("UPDATE digital_human_policies SET policy_json = '[]'"))
    expect(() => store.getPolicy('p')).toThrow('Corrupt JSON in policy:p: expected object')
  })
})

it('keeps a prompt snapshot with the tools that were in force', () => {
  store.saveRuntimeAggregate(aggregate('s1'))
  const taken = { ...snapshot, id: 'one', sessionId: 's1', roleInstanceId: 'role-s1' }
  fixture.database.transaction(connection =>
    connection.exec("UPDATE session_tool_snapshots SET policy_revision = 7 WHERE id = 'fresh'"),
  )
  // The caller gave no tool fields. They are filled in from the session's current snapshot.
  const bound = { ...taken, toolSnapshotId: 'fresh', toolRevision: 'a', policyRevision: 7 }
  expect(store.savePromptSnapshot(taken)).toEqual(bound)
  // The snapshot named here belongs to the session but is stale.
  expect(() => store.savePromptSnapshot({ ...taken, id: 'two', toolSnapshotId: 'old' })).toThrow('not found: s1')
  store.savePromptSnapshot({ ...taken, id: 'later', createdAt: at(2) })
  // The newest comes first.
  expect(store.listPromptSnapshots('s1').map(({ id }) => id)).toEqual(['later', 'one'])
  // An id is found only under its own session.
  expect(store.getPromptSnapshot('s2', 'one')).toBeNull()
})

/**
 * The blank id is no mistake for this guard: the table below takes the record as valid. The table
 * is built while the module loads, so this constant and the next must stand above it.
 */
const snapshot = {
  id: ' ',
  sessionId: 's',
  roleInstanceId: 'r',
  platformPromptVersion: 'p',
  rolePromptVersion: 'q',
  assembledHash: 'h',
  createdAt: at(1),
}
const team = { id: 't', leadSessionId: 's', cwd: '/', members: [], ...times }

it.each([
  ['a blank name', isTeamInstance, team, { id: ' ' }],
  ['a blank member', isTeamInstance, team, { members: [' '] }],
  ['an unknown state', isDigitalHumanInstance, instance(), { status: 'disabled' }],
  ['null for a list', isRuntimeToolScope, { ...toolScope, features: {} }, { skills: null }],
  ['a text for a switch', isRuntimeToolScope, toolScope, { features: { materialLibrary: 'true' } }],
  ["a session's permission mode", isRoleInstance, role('s'), { permissionMode: 'allow-all' }],
  ['half a revision', isRuntimePromptSnapshot, { ...snapshot, policyRevision: 0 }, { policyRevision: 2.5 }],
])('refuses %s in a record', (_, guard, valid, fault) => {
  // The unchanged record must pass first, or the refusal below could have another cause than the
  // one fault.
  expect(guard(valid)).toBe(true)
  expect(guard({ ...valid, ...fault })).toBe(false)
})

function toIso(milliseconds: number) {
  return new Date(milliseconds).toISOString()
}
