/*
 * Tests the agent service together with its storage, its run store and the conversation turns, on
 * a database and files in a test folder. Only the partner's backend, the cloud and the bindings
 * are replaced by scripted or in-memory ones. Session events pass through a wrapped publisher to
 * the service, so runs advance as the turns do. Some tests let a real turn run, while others feed
 * in events by hand to fix their order. The checks read both the service's results and the raw
 * tables.
 */
import { existsSync } from 'node:fs'
import { afterEach, beforeEach, expect, it, onTestFinished } from 'vitest'
import type { RunnableAgentInput } from '../../../common/partners/runnable-agent'
import type { SessionEventBody } from '../../../common/sessions/session-events'
import { saveSourceConfig } from '../../config/sources/sources'
import { defaultSessionRuntimeHooks, setSessionRuntimeHooks } from '../../sessions/session-runtime-hooks'
import { openTurns, type TurnsOfTest } from '../../sessions/testing/open-turns'
import { answer, hold, ScriptedBackend } from '../../sessions/testing/scripted-backend'
import { FileAssetService } from '../../store/file-assets/file-asset-service'
import { AppStorageLayout } from '../../store/storage-layout'
import { createAiSessionService } from '../facade/ai-session-service'
import { AgentAccounts } from './agent-accounts'
import { SqliteAgentRunStore } from './agent-run-store'
import { AgentVersionStorage } from './agent-version-storage'
import { type AgentBindings, RunnableAgentService } from './runnable-agent-service'
import { RunnableAgentStorage } from './runnable-agent-storage'

let turns: TurnsOfTest
let backend: ScriptedBackend
let files: FileAssetService
let runs: SqliteAgentRunStore
let versions: AgentVersionStorage
let agents: RunnableAgentService
/**
 * The slugs bound to the workspace at `root`, kept in memory.
 */
let bound: string[]
/**
 * Read through a callback at each call, so a change takes effect at once.
 */
let account: string
let root: string

beforeEach(() => {
  backend = new ScriptedBackend()
  turns = openTurns(backend)
  root = turns.workspace.rootPath
  const { folder, database, services } = turns
  files = new FileAssetService(database, new AppStorageLayout({ userData: folder, home: folder, logs: folder }))
  // A call to the cloud rejects, so no result here can come from it.
  const cloud = { ask: () => Promise.reject(new Error('No cloud')) }
  const appRuns = { cancelBindingsForSession: async () => {} }
  const sessions = createAiSessionService({ sessions: services, files, cloud, appRuns })
  bound = []
  // Only reading looks at the folder: any folder but `root` has no agents, while binding and
  // unbinding act on the one list whatever folder they get.
  const bindings: AgentBindings = {
    workspaceAgentBindingResolver: folder => (folder === root ? bound : []),
    bindAgentToWorkspace: (_folder, slug) => void bound.push(slug),
    unbindAgentFromWorkspace: (_folder, slug) => {
      bound = bound.filter(other => other !== slug)
    },
  }
  runs = new SqliteAgentRunStore(database)
  account = 'ann'
  const accounts = new AgentAccounts(database, files, () => ({ id: account }))
  versions = new AgentVersionStorage(database, files, accounts)
  agents = new RunnableAgentService(
    new RunnableAgentStorage(database, files, accounts),
    runs,
    sessions,
    versions,
    bindings,
  )
  const { publisher } = services
  // Bound to its publisher, because it is called below as a plain function.
  const send = publisher.send.bind(publisher)
  // The real publisher goes first, then the agents get the same event. The body lacks the
  // session's id, which the run observer needs to find the open runs, so it is added here.
  publisher.send = (session, event: SessionEventBody) => {
    send(session, event)
    agents.handleSessionEvent({ ...event, sessionId: session.id })
  }
})
afterEach(async () => {
  // A turn that is still going would use the database after it is closed, so each test waits for
  // its end.
  await expect.poll(() => turns.session.turnPhase).toBe('idle')
  turns.close()
})

/**
 * Without a release note this is enough for creating an agent but not for updating one. The given
 * skill text follows a front matter that is the same for all.
 */
const agent = (slug: string, skill = 'Do it.', releaseNote?: string): RunnableAgentInput & { slug: string } => ({
  slug,
  manifest: {
    slug,
    schemaVersion: 1,
    name: `Agent ${slug}`,
    description: 'Writes.',
    runtime: { type: 'llm', entrypoint: 'SKILL.md' },
    inputSchema: { type: 'object' },
  },
  skill: `---\nname: x\ndescription: y\n---\n${skill}`,
  releaseNote,
})
/**
 * Raw mode gives each row as an array in the order of the selected columns.
 */
const rows = (sql: string) => turns.database.read(connection => connection.prepare(sql).raw().all())

it('keeps every version of an agent, and only the partners that have it see it', () => {
  const { agent: created } = agents.createAgent(root, agent('report'))
  // The fixture names neither a version nor a source, so both of these are filled in while
  // creating.
  expect(created).toMatchObject({ currentVersion: 1, manifest: { version: '0.1.0', source: { type: 'local' } } })
  const changed = agent('report', 'Do it well.', 'Better')
  const { agent: updated } = agents.updateAgent(root, changed)
  expect(updated).toMatchObject({ currentVersion: 2, skill: changed.skill, createdAt: created.createdAt })
  expect(versions.getVersion('report', 1)).toMatchObject({ releaseNote: 'Initial version' })
  expect(versions.getVersion('report', 2)).toMatchObject({ releaseNote: 'Better', skill: changed.skill })

  expect(agents.listAgentsForWorkspace(root)).toEqual([updated])
  const { updatedAt } = updated
  expect(agents.listAgentsStrict(root)).toEqual([
    { slug: 'report', name: 'Agent report', description: 'Writes.', currentVersion: 2, updatedAt },
  ])
  // The agent exists, but this folder has no binding to it.
  expect(agents.listAgentsForWorkspace('/elsewhere')).toEqual([])
  expect(agents.deleteAgentForWorkspace(root, 'report')).toBe(true)
  expect(agents.getAgentForWorkspace(root, 'report')).toBeNull()
  // Deleting it for a workspace takes away only that workspace's view; the agent itself is
  // unchanged.
  expect(agents.getAgent('report')).toEqual(updated)
})

it('refuses what would change the wrong agent, before anything is stored', () => {
  agents.createAgent(root, agent('report'))
  // Hands the error back so that its fields can be matched. If nothing is thrown, the result is
  // `undefined`, which matches no expectation below.
  const refused = (work: () => unknown) => {
    try {
      work()
    } catch (error) {
      return error
    }
    return undefined
  }
  expect(refused(() => agents.createAgent(root, agent('report')))).toMatchObject({ code: 'AGENT_ALREADY_EXISTS' })
  // Apart from the name built from it, only the slug differs from the agent accepted above, so it
  // is the slug that fails.
  expect(refused(() => agents.createAgent(root, agent('ab')))).toMatchObject({ code: 'VALIDATION_FAILED' })
  expect(refused(() => agents.updateAgent(root, agent('report')))).toMatchObject({ code: 'RELEASE_NOTE_REQUIRED' })
  // The outer slug says `other` while the manifest still says `report`.
  const other = { ...agent('report', '', 'x'), slug: 'other' }
  expect(refused(() => agents.updateAgent(root, other))).toMatchObject({ code: 'SLUG_MISMATCH' })
  expect(refused(() => agents.updateAgent('/elsewhere', agent('report', 'x', 'x')))).toMatchObject({
    message: 'Runnable agent not bound to current workspace: report',
  })
  // One row, still at version 1: the refused calls neither added an agent nor used up a number.
  expect(rows('SELECT slug, current_version FROM runnable_agents')).toEqual([['report', 1]])
})

it('makes a deleted agent anew under the next number, also after a save that failed', () => {
  const { path } = agents.createAgent(root, agent('report')).agent
  expect(agents.deleteAgent('report')).toBe(true)
  expect(agents.deleteAgent('report')).toBe(false)
  // Deleting removes the files from the disk, although the agent's row stays to keep its number.
  expect(existsSync(`${path}/SKILL.md`)).toBe(false)

  // Makes the linking of files fail, which comes after the files are written and the agent's row
  // is changed. That is the latest point at which a save can break off, and the transaction has to
  // undo the row.
  turns.database.transaction(connection =>
    connection.exec(`CREATE TRIGGER full BEFORE INSERT ON runnable_agent_files BEGIN SELECT RAISE(ABORT, 'full'); END`),
  )
  expect(() => agents.createAgent(root, agent('report', 'Again.'))).toThrow('full')
  turns.database.transaction(connection => connection.exec('DROP TRIGGER full'))
  const again = agents.createAgent(root, agent('report', 'Again.'))
  // The deleted agent had reached 1. The failed save wrote files under 2 but never recorded it, so
  // 2 is given again and its files are replaced.
  expect(again.version.version).toBe(2)
  expect(again.agent.skill).toMatch(/Again/)
  expect(versions.getVersion('report', 1)).toBeNull()
})

it('shows the other agents when one is damaged, which can still be deleted', () => {
  for (const slug of ['report', 'letter']) agents.createAgent(root, agent(slug))
  // An empty manifest is still JSON but describes no valid agent.
  turns.database.transaction(connection =>
    connection.exec("UPDATE runnable_agents SET manifest_json = '{}' WHERE slug = 'report'"),
  )
  expect(agents.listAgents().map(({ slug }) => slug)).toEqual(['letter'])
  expect(agents.listAgentsForWorkspace(root).map(({ slug }) => slug)).toEqual(['letter'])
  // Deleting must not depend on a readable manifest, or a damaged agent could never be removed.
  expect(agents.deleteAgent('report')).toBe(true)
})

/**
 * Installs a runner that settles at once with the given status. Its output is a placeholder: the
 * run's real output is the partner's answer in the conversation. Tests that don't call this have
 * no runner at all.
 */
const allowRuns = (status: 'completed' | 'failed' = 'completed') =>
  agents.setRuntimeRunner({
    runRuntimeAgent: async ({ agentRef: ref, input }) => ({
      run: {
        id: 'r',
        executorId: ref,
        type: 'runnable_agent',
        ref,
        status,
        input,
        startedAt: '',
        endedAt: '',
        ...(status === 'completed' ? { output: { result: 'placeholder' } } : { error: 'RUNTIME_AGENT_SCOPE_DENIED' }),
      },
      rootExecutionRunId: 'r',
      executionRunId: 'r',
    }),
  })
const statusOf = (id: string) => runs.get(id)?.status
/**
 * Each entry is the status and 1 or 0 for whether an end is recorded, with the oldest run first.
 */
const ledger = () => rows('SELECT status, ended_at IS NOT NULL FROM execution_runs ORDER BY created_at, id')

it("runs an agent as a turn of the conversation and ends the run with the partner's answer", async () => {
  allowRuns()
  agents.createAgent(root, agent('report'))
  // Holds the turn at its first step, so that the state before the answer can be checked without a
  // race.
  const pause = hold()
  Object.assign(backend, { scripts: [[pause.step, ...answer('Sales went up.')]] })
  const run = await agents.runAgentInSession(turns.session.id, 'report', { task: 'Sum up' })
  expect(run.status).toBe('running')
  await pause.reached
  // The link is made by the `user_message` event, which carries the run's id as its optimistic id.
  expect(runs.get(run.id)?.submittedMessageId).toBe(turns.session.messages[0]?.id)
  // The message opens with the mention by which the observer recognises the run; the task comes
  // last.
  expect(backend.turns[0]?.message).toContain('[agent:report]\n运行智能体「Agent report」\nSum up')
  expect(ledger()).toEqual([['running', 0]])
  pause.release()
  await expect.poll(() => statusOf(run.id)).toBe('completed')
  expect(runs.get(run.id)).toMatchObject({ output: 'Sales went up.', completedAt: expect.any(String) })
  // The answer changes the run and its ledger entry together.
  expect(ledger()).toEqual([['succeeded', 1]])
  expect(rows("SELECT DISTINCT event_type FROM audit_events WHERE event_type LIKE 'agent%'")).toEqual([
    ['agent_run.saved'],
  ])
})

it("does not take another question's answer for that of a run that waits", async () => {
  allowRuns()
  agents.createAgent(root, agent('report'))
  const { id: sessionId } = turns.session
  const run = await agents.runAgentInSession(sessionId, 'report', {})
  const message = {
    id: 'm1',
    role: 'user' as const,
    content: '',
    timestamp: 1,
    badges: [{ rawText: '[agent:report]' }],
  }
  const text = { type: 'text_complete' as const, sessionId, lane: 'response' as const, timestamp: 1, messageId: 'a' }
  // The first run must be finished, or the events below could be taken for its own.
  await expect.poll(() => statusOf(run.id)).toBe('completed')

  // Saved directly and without a message, as a run is before the conversation has taken up its
  // question.
  const waiting = runs.save({ ...run, id: 'second', status: 'running', submittedMessageId: undefined })
  // The optimistic id equals the run's id, which picks this run even if others have the same
  // mention.
  const say = (status: 'queued' | 'processing') =>
    agents.handleSessionEvent({ type: 'user_message', sessionId, message, status, optimisticMessageId: waiting.id })
  // No message is linked yet, so the text changes nothing.
  agents.handleSessionEvent({ ...text, text: 'Too early' })
  expect(statusOf(waiting.id)).toBe('running')
  say('queued')
  // Now a message is linked, but a queued run hasn't started, so the text belongs to the turn
  // before.
  agents.handleSessionEvent({ ...text, text: 'Still of the turn before' })
  expect(statusOf(waiting.id)).toBe('queued')
  say('processing')
  // A hand-off ends the turn without an answer: the run becomes `submitted` and stays open.
  agents.handleSessionEvent({ type: 'complete', sessionId, isHandOff: true })
  expect(statusOf(waiting.id)).toBe('submitted')
  // The ledger has its end; the run itself goes on.
  agents.handleSessionEvent({ type: 'user_message', sessionId, message, status: 'accepted' })
  // That message had no optimistic id, so the run was found by its mention and its `submitted`
  // status.
  expect(runs.get(waiting.id)).toMatchObject({ status: 'running' })
  // Going on clears the end that the hand-off had set.
  expect(runs.get(waiting.id)).not.toHaveProperty('completedAt')
  agents.handleSessionEvent({ type: 'error', sessionId, error: 'Broken' })
  expect(runs.get(waiting.id)).toMatchObject({ status: 'failed', error: 'Broken' })
  // This run gets no text at all, and the end of the turn alone completes it.
  const silent = runs.save({ ...run, id: 'silent', status: 'running', submittedMessageId: 'm1' })
  agents.handleSessionEvent({ type: 'complete', sessionId })
  expect(statusOf(silent.id)).toBe('completed')
  // The run failed in the end, but its ledger entry was closed as `succeeded` at the hand-off and
  // keeps that.
  expect(rows("SELECT status FROM execution_runs WHERE id = 'second'")).toEqual([['succeeded']])
})

it("gives a run the sources that its agent requires, although the partner's role lists none", async () => {
  allowRuns()
  const crm = { id: 'crm', slug: 'crm', name: 'CRM', enabled: true, provider: 'x', type: 'mcp' } as const
  saveSourceConfig(root, { ...crm, mcp: { transport: 'stdio', command: 'crm' } })
  // The role allows no sources, so `crm` can reach the backend only through the agent's own
  // requirement.
  setSessionRuntimeHooks({ prepareTurnRuntimePolicy: () => ({ enabledSourceSlugs: [] }) })
  // The hooks are shared by the whole module, so they are put back even when the test fails.
  onTestFinished(() => setSessionRuntimeHooks(defaultSessionRuntimeHooks))
  const needy = agent('report')
  needy.manifest.requiredSources = ['crm']
  agents.createAgent(root, needy)
  const run = await agents.runAgentInSession(turns.session.id, 'report', {})
  await expect.poll(() => statusOf(run.id)).toBe('completed')
  expect(backend.servers.mcp).toEqual(['crm'])
})

it('says why an agent cannot run, and leaves no run open', async () => {
  const { id } = turns.session
  // An unknown agent rejects before a run is stored, which is why only two runs are counted below.
  await expect(agents.runAgentInSession(id, 'report', {})).rejects.toThrow('Runnable agent not found: report')
  agents.createAgent(root, agent('report'))
  // No runner is set yet, so the run is stored as failed and the reason is returned instead of
  // thrown.
  expect(await agents.runAgentInSession(id, 'report', {})).toMatchObject({
    status: 'failed',
    error: expect.stringContaining('智能体没有运行起来'),
  })
  allowRuns('failed')
  const refused = { error: expect.stringContaining('角色不允许') }
  expect(await agents.runAgentInSession(id, 'report', {})).toMatchObject(refused)

  // Neither failed run got as far as a turn with the partner.
  expect(backend.turns).toEqual([])
  expect(agents.listRunsBySession(id).map(({ status }) => status)).toEqual(['failed', 'failed'])

  const [run] = agents.listRunsBySession(id)
  // Copies a failed run into one that looks cut off by the end of the program. Its end has to be
  // cleared, as the copy would bring it along.
  runs.save({ ...run, id: 'cut-off', status: 'running', completedAt: undefined } as NonNullable<typeof run>)
  runs.cancelInterruptedRuns()
  expect(statusOf('cut-off')).toBe('cancelled')
})
