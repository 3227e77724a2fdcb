/*
 * Checks which account owns which agents, using a real SQLite file and real text files in a
 * temporary folder. A test switches accounts under an open service, by signing in or by setting
 * `account`, and then looks at what the service lists, reads, changes and deletes. Some tests
 * first write a database in the form of an earlier schema, so that opening it has to hand the
 * existing agents over to accounts.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sha256 } from '../../../platform/sha256'
import { WorkspaceCacheRepository } from '../../apps/workspaces/workspace-cache-repository'
import { damageMark } from '../../store/damage'
import { CLEAN_FORMAT_APPLICATION_ID } from '../../store/database-file'
import { DatabaseRuntime } from '../../store/database-runtime'
import { FileAssetService } from '../../store/file-assets/file-asset-service'
import { openDatabase as openOrRescue } from '../../store/rescue/open-database'
import { migrations, runSchemaMigrations } from '../../store/schema/migrations'
import { AppStorageLayout } from '../../store/storage-layout'
import { WorkspaceSessionStorage } from '../profile/workspace-session-storage'
import { createRunnableAgentService } from './create-runnable-agent-service'
import type { RunnableAgentService } from './runnable-agent-service'

let folder: string
let layout: AppStorageLayout
/**
 * One connection serves a whole test. It opens at first use, so a test can write an old file or
 * put its own connection here beforehand.
 */
let database: DatabaseRuntime | undefined
/**
 * The service asks for it through the `profile` callback, so that a new value takes effect without
 * opening the service again.
 */
let account: string | undefined

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'korvane-agents-'))
  layout = new AppStorageLayout({ userData: folder, home: join(folder, 'home'), logs: join(folder, 'logs') })
  account = undefined
})
afterEach(() => {
  // Closed before the folder goes, since Windows does not remove files that are still open.
  database?.close()
  database = undefined
  rmSync(folder, { recursive: true, force: true })
})

const PARTNERS = { ann: 'A1', bob: 'B1' } as const

/** Signs in, and with that the cloud's list of the account arrives. */
async function signIn(user: keyof typeof PARTNERS): Promise<void> {
  account = user
  const cache = new WorkspaceCacheRepository(openDatabase(), layout.artifactsRootDir, () => user)
  await cache.syncWorkspaces([{ wkpCode: PARTNERS[user], wkpName: user, ownerDir: user }])
}

function openDatabase(): DatabaseRuntime {
  database ??= DatabaseRuntime.open(join(folder, 'old.sqlite'))
  return database
}

/** Each partner's root folder is its code. */
function openAgents(): RunnableAgentService {
  const files = new FileAssetService(openDatabase(), layout)
  const profiles = new WorkspaceSessionStorage(openDatabase(), files)
  // Reads the stored slugs and writes the whole changed list back, so the other agents of the
  // partner stay enabled.
  const change = (code: string, slugs: (current: string[]) => string[]) =>
    profiles.upsert(code, { enabledAgentSlugs: slugs(profiles.get(code).enabledAgentSlugs) })
  return createRunnableAgentService({
    database: openDatabase(),
    files,
    sessions: { getStoredSession: vi.fn(), sendMessage: vi.fn() },
    profile: () => (account ? { id: account } : null),
    // `nowhere` is a root without a partner: an agent made there belongs to the account but is
    // enabled in no partner.
    findPartnerCode: root => (root === 'nowhere' ? null : root),
    partners: () => ({
      get: code => profiles.get(code),
      addEnabledAgent: (code, slug) => change(code, slugs => [...slugs, slug]),
      removeEnabledAgent: (code, slug) => change(code, slugs => slugs.filter(other => other !== slug)),
    }),
  })
}

const agent = (slug: string, text: string, releaseNote?: string) => ({
  slug,
  manifest: {
    slug,
    schemaVersion: 1,
    name: slug,
    description: 'Writes.',
    runtime: { type: 'llm', entrypoint: 'SKILL.md' },
    inputSchema: { type: 'object' },
  },
  skill: `---\nname: x\ndescription: y\n---\n${text}`,
  releaseNote,
})
const slugsOf = (agents: RunnableAgentService) =>
  agents
    .listAgents()
    .map(({ slug }) => slug)
    .sort()

it('keeps the agents of two accounts apart, also those with the same name', async () => {
  await signIn('ann')
  const agents = openAgents()
  agents.createAgent('A1', agent('report', "Ann's."))
  await signIn('bob')
  expect(slugsOf(agents)).toEqual([])
  expect(agents.getAgent('report')).toBeNull()
  expect(agents.deleteAgent('report')).toBe(false)
  // Changing by name must not reach Ann's agent, although hers is the one that exists under this
  // name.
  expect(() => agents.updateAgent('B1', agent('report', 'Mine!', 'x'))).toThrow('not found')
  const { agent: own, version } = agents.createAgent('B1', agent('report', "Bob's."))
  expect(version).toMatchObject({ version: 1, releaseNote: 'Initial version' })
  agents.updateAgent('B1', agent('report', "Bob's second.", 'x'))
  expect(agents.deleteAgent('report')).toBe(true)

  await signIn('ann')
  // Bob's second version and his deletion have left Ann's agent at version 1 with her text.
  expect(agents.getAgentForWorkspace('A1', 'report')).toMatchObject({
    currentVersion: 1,
    skill: expect.stringContaining("Ann's."),
  })
  // Two folders for one name, or the texts of the two accounts would overwrite each other.
  expect(agents.getAgent('report')?.path).not.toBe(own.path)
})

it("does not show a new agent in the partners that had a deleted one of its name, the other account's neither", async () => {
  await signIn('bob')
  const agents = openAgents()
  agents.createAgent('B1', agent('report', "Bob's."))
  await signIn('ann')
  agents.createAgent('A1', agent('report', 'First.'))
  agents.deleteAgent('report')
  // Made outside any partner, so if A1 showed it, that could only come from the deleted agent's
  // entry there.
  agents.createAgent('nowhere', agent('report', 'Second.'))
  expect(agents.listAgentsForWorkspace('A1')).toEqual([])
  await signIn('bob')
  // Ann's deletion must clear her own entries for the name and leave Bob's alone.
  expect(agents.listAgentsForWorkspace('B1')).toHaveLength(1)
})

/** As a version left it that knew no accounts: Ann was signed in last, and Bob may have left a trace. */
function makeOldDatabase(trace?: 'bob'): void {
  const connection = new Database(join(folder, 'old.sqlite'))
  connection.pragma('foreign_keys = ON')
  // Stops after the first sixteen migrations, which leaves the remaining ones to whoever opens the
  // file.
  runSchemaMigrations(connection, migrations.slice(0, 16))
  connection.pragma(`application_id = ${CLEAN_FORMAT_APPLICATION_ID}`)
  // Takes columns and named parameters from the same keys, so the two cannot drift apart, and adds
  // `updated_at` to every row.
  const insert = (table: string, values: Record<string, string | number | null>) => {
    const names = Object.keys({ ...values, updated_at: 1 })
    const row = { ...values, updated_at: 1 }
    connection.prepare(`INSERT INTO ${table} (${names}) VALUES (${names.map(name => `@${name}`)})`).run(row)
  }
  insert('app_meta', { key: 'business_workspace_list_owner', value_json: '"ann"' })
  for (const [id, status] of [
    ['A1', 'active'],
    ['B1', 'deleted'],
  ] as const) {
    const names = { id, business_code: id, name: id, slug: id, workspace_kind: 'business', root_path: `/${id}` }
    insert('workspaces', { ...names, status, deleted_at: status === 'deleted' ? 1 : null, created_at: 1 })
  }
  // A command given by Bob in B1 is the one thing in this database that names him. Without it
  // nothing tells that B1 belonged to a second account.
  if (trace) {
    const command = { command_kind: 'start', idempotency_key: 'k', payload_sha256: sha256(''), result_json: '{}' }
    const names = ['workspace_id', 'principal_id', ...Object.keys(command), 'created_at']
    connection
      .prepare(`INSERT INTO workspace_task_commands (${names}) VALUES (${names.map(() => '?')})`)
      .run('B1', trace, ...Object.values(command), 1)
  }
  // The partners that use each agent: `spare` has none, and `gone` is a deleted agent whose entry
  // in A1 remained.
  const users = { mine: ['A1'], theirs: ['B1'], shared: ['A1', 'B1'], spare: [], gone: ['A1'] }
  for (const [slug, partners] of Object.entries(users)) {
    const { manifest, skill } = agent(slug, `The old ${slug}.`)
    const row = { slug, name: slug, version: '0.1.0', current_version: 1, manifest_json: JSON.stringify(manifest) }
    const id = `agent-${slug}`
    insert('runnable_agents', { id, ...row, status: slug === 'gone' ? 'deleted' : 'available', created_at: 1 })
    for (const workspace_id of partners) {
      insert('workspace_agent_bindings', { workspace_id, agent_slug: slug, position: 0, created_at: 1 })
    }
    const files = [
      ['SKILL.md', 'skill', skill],
      ['versions/v1/manifest.json', 'version-manifest', JSON.stringify(manifest)],
      ['versions/v1/SKILL.md', 'version-skill', skill],
      ['versions/v1/releaseNote.md', 'version-release-note', 'Old'],
    ] as const
    // Each text lies on disk with a matching size and hash in its row. The asset's id is the hash
    // of its path, so the link from the agent's file can be computed again.
    for (const [relative_path, file_kind, text] of files) {
      const place = `agents/${slug}/${relative_path}`
      mkdirSync(dirname(join(layout.contentDir, place)), { recursive: true })
      writeFileSync(join(layout.contentDir, place), text)
      const asset = { id: sha256(place), storage_area: 'content', relative_path: place, status: 'available' }
      insert('file_assets', { ...asset, size: Buffer.byteLength(text), sha256: sha256(text), created_at: 1 })
      insert('runnable_agent_files', {
        agent_id: id,
        relative_path,
        file_asset_id: sha256(place),
        file_kind,
        version: 1,
        created_at: 1,
      })
    }
  }
  // With the checks on, SQLite would refuse the next row, whose asset does not exist. The upgrade
  // has to cope with such a leftover.
  connection.pragma('foreign_keys = OFF')
  const lost = { relative_path: 'lost.md', file_asset_id: 'lost', file_kind: 'content', version: 1, created_at: 1 }
  insert('runnable_agent_files', { agent_id: 'agent-mine', ...lost })
  connection.close()
}

it.each(['an older', 'a rescued older'])(
  'gives the agents of %s database to the accounts whose partners use them',
  async kind => {
    makeOldDatabase('bob')
    const file = join(folder, 'old.sqlite')
    // The mark beside the file sends the second case through the rescue, after which the outcome
    // must be the same.
    if (kind !== 'an older') writeFileSync(damageMark(file), '')
    // Kept in `database`, so that `openDatabase` uses this connection instead of opening the file
    // again.
    database = openOrRescue(file, join(folder, 'copy.sqlite')).database
    const agents = openAgents()
    // Nobody is signed in yet, so no agent may show.
    expect(slugsOf(agents)).toEqual([])
    account = 'ann'
    // Ann gets what A1 uses and also `spare`, which no partner uses. `theirs` is left out because
    // Bob's trace ties B1 to him.
    expect(slugsOf(agents)).toEqual(['mine', 'shared', 'spare'])
    agents.updateAgent('A1', agent('shared', "Ann's.", 'x'))
    agents.createAgent('nowhere', agent('gone', 'New.'))
    // The old entry of `gone` in A1 must not bring in the new agent of that name.
    expect(agents.listAgentsForWorkspace('A1').map(({ slug }) => slug)).toEqual(['mine', 'shared'])
    agents.deleteAgent('shared')

    await signIn('bob')
    expect(slugsOf(agents)).toEqual(['shared', 'theirs'])
    const { version } = agents.updateAgent('B1', agent('shared', "Bob's.", 'x'))
    // Version 2 and not 3: Ann's update counted in her own copy.
    expect(version.version).toBe(2)
    await signIn('ann')
    // Signing in again must not bring back the `shared` that Ann deleted.
    expect(slugsOf(agents)).toEqual(['gone', 'mine', 'spare'])
  },
)

it('gives a lone account the agents of partners removed long ago too, and keeps them for whoever had these', async () => {
  makeOldDatabase()
  const agents = openAgents()
  account = 'ann'
  // Simulates files that another program holds for a moment.
  const locked = vi.spyOn(FileAssetService.prototype, 'read').mockImplementation(() => {
    throw Object.assign(new Error('locked'), { code: 'EBUSY' })
  })
  expect(agents.getAgent('theirs')).toBeNull()
  locked.mockRestore()
  // The failed read has settled nothing: once files can be read again, `theirs` arrives as well.
  // It goes to Ann because no trace names another account.
  expect(slugsOf(agents)).toEqual(['mine', 'shared', 'spare', 'theirs'])
  agents.deleteAgent('theirs')
  await signIn('bob')
  // Bob's list contains B1, so he receives its agents, even `theirs`, which Ann has deleted for
  // herself.
  expect(slugsOf(agents)).toEqual(['shared', 'theirs'])
})

it('reads an agent whose text is lost from its newest version, and lets one be made anew that is lost altogether', async () => {
  await signIn('ann')
  const agents = openAgents()
  const { path } = agents.createAgent('A1', agent('report', 'First.')).agent
  agents.createAgent('A1', agent('letter', 'Other.'))
  rmSync(join(path, 'SKILL.md'))
  // The text now comes from the copy stored with the version.
  expect(agents.getAgent('report')?.skill).toMatch('First.')
  rmSync(path, { recursive: true })
  expect(slugsOf(agents)).toEqual(['letter'])
  // The name is free again, yet the numbering goes on from the lost version 1.
  expect(agents.createAgent('A1', agent('report', 'Again.')).version.version).toBe(2)
  // `report` and `letter`, with `report` listed once although it was made twice in A1.
  expect(agents.listAgentsForWorkspace('A1')).toHaveLength(2)
})
