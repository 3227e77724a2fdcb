/*
 * Tests how sessions create, keep and end their agents, and what an agent's callbacks and tools do
 * to sessions. A scripted backend takes the place of a real one: each creation records its request
 * and its backend, so a test can look at the configuration that was passed and can call the
 * callbacks as an agent would. Messages go to a mock, so no turn runs by itself; where one is
 * needed, its state is set by hand. Results are read from the session, the published events and
 * the store.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { OAuthRequest } from '../../../common/sessions/session-requests'
import type { StoredSession } from '../../../common/sessions/session-types'
import type { FolderSourceConfig } from '../../../common/sources/source-types'
import { createInMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { AbortReason } from '../../agent/backend/backend-types'
import type { BackendRequest } from '../../agent/creation/backend-config'
import { addLlmConnection } from '../../config/llm/llm-connections'
import { configureSourceApplicationPort, type SourceApplicationPort } from '../../config/sources/source-port'
import { addWorkspace } from '../../config/workspaces'
import { setPermissionMode } from '../../permissions/modes/mode-manager'
import { getSessionScopedToolCallbacks } from '../../tools/session-server/session-tool-callbacks'
import type { ManagedSession } from '../records/managed-session'
import type { SessionManager } from '../session-manager'
import { sessionLog } from '../session-platform'
import { openSessions, type SessionsOfTest } from '../testing/open-sessions'
import { ScriptedBackend } from '../testing/scripted-backend'
import type { TurnFields } from '../turns/turn-fields'
import type { AgentFields } from './agent-fields'

// Runs before the imports are evaluated, so that the configuration folder is known to modules that
// ask for it while loading.
vi.hoisted(() => {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
})

let sessions: SessionsOfTest
let services: SessionManager
let requests: BackendRequest[]
let backends: ScriptedBackend[]
/**
 * Called with each backend before the session gets it, so a test can make its start fail.
 */
let prepareBackend: (backend: ScriptedBackend) => void
const sendMessage = vi.fn(async () => {})

beforeEach(() => {
  requests = []
  backends = []
  prepareBackend = () => {}
  // Creation n leaves its request and its backend at the same index of the two lists, so
  // `requests[0]` belongs to `backends[0]`.
  sessions = openSessions({ turnRunner: { sendMessage } }, request => {
    const backend = new ScriptedBackend()
    prepareBackend(backend)
    requests.push(request)
    backends.push(backend)
    return backend
  })
  // Comes after `openSessions`, whose folder it uses for the user data.
  installDesktopShell(createInMemoryShell({ userData: sessions.folder }))
  services = sessions.services
  // The models carry the name of their connection, so "other-model" in a configuration shows that
  // the connection "other" was used.
  for (const slug of ['main', 'other']) {
    addLlmConnection({
      slug,
      name: slug,
      providerType: 'anthropic',
      authType: 'api_key',
      defaultModel: `${slug}-model`,
      createdAt: 1,
    })
  }
})
afterEach(() => {
  // `sendMessage` is shared by all tests, so its recorded calls have to be forgotten between them.
  vi.clearAllMocks()
  sessions.close()
})

async function open(fields?: Partial<StoredSession>): Promise<ManagedSession> {
  // Stored first and then loaded, so the session takes the same way as one from an earlier run.
  const session = services.registry.load(sessions.storeSession(fields))
  if (!session) throw new Error('No session')
  await services.conversations.ensureMessagesLoaded(session)
  return session
}

/**
 * Uses the first backend of the test, so it must be called before any other agent is created
 * there.
 */
async function openWithAgent(fields?: Partial<StoredSession>) {
  const session = await open(fields)
  await services.agents.getOrCreateAgent(session)
  const [backend] = backends
  const tools = getSessionScopedToolCallbacks(session.id)
  if (!backend || !tools) throw new Error('No agent')
  // Creating the agent publishes events too. They are dropped, so that tests see just what they
  // cause themselves.
  sessions.events.length = 0
  return { session, backend, tools }
}

/**
 * Puts the session into a running turn without sending anything. The hand-offs need one that they
 * can end.
 */
function startTurn(session: ManagedSession): void {
  services.turnState.claim(session)
  services.turnState.start(session, { lastSent: { message: 'Hello' } })
  services.turnState.startChat(session)
}

/**
 * Reads from the store, so a test calls `flushSession` before it.
 */
const stored = (id: string) => sessions.store.loadSessionConfigById(id)

describe("a session's agent", () => {
  it('is made once, for the connection that the session then keeps', async () => {
    const session = await open({ llmConnection: 'other', workingDirectory: '/work', sdkSessionId: 'sdk-1' })
    // The second call comes while the first is still creating, and must get the same agent. A set
    // of both results and `session.agent` then has one member.
    const agents = await Promise.all([1, 2].map(() => services.agents.getOrCreateAgent(session)))
    expect(new Set([...agents, session.agent]).size).toBe(1)
    // `toMatchObject` also compares the length of a list, so a second event would fail here.
    expect(sessions.events).toMatchObject([
      { type: 'connection_changed', connectionSlug: 'other', supportsBranching: true },
    ])
    await services.persistence.flushSession(session.id)
    expect(stored(session.id)).toMatchObject({ llmConnection: 'other', connectionLocked: true })
    expect(requests[0]?.coreConfig).toMatchObject({
      session: { id: session.id, sdkSessionId: 'sdk-1' },
      envOverrides: {
        DRELLIS_WORKSPACE_PATH: sessions.workspace.rootPath,
        DRELLIS_SESSION_WORKING_DIRECTORY: '/work',
        CLAUDE_CODE_SUBAGENT_MODEL: 'other-model',
      },
    })
    // The variables belong to the agent's own environment. Sessions share this process, so nothing
    // of one session may be left in `process.env`.
    expect(process.env.DRELLIS_SESSION_DIR).toBeUndefined()
  })

  it('is not kept when it fails to start, and the next use makes a new one', async () => {
    const session = await open()
    // The start fails after the backend exists, so there is something to dispose of.
    prepareBackend = backend => {
      backend.postInit = () => Promise.reject(new Error('No disk'))
    }
    await expect(services.agents.getOrCreateAgent(session)).rejects.toThrow('No disk')
    expect([session.agent, backends[0]?.isDisposed]).toEqual([null, true])
    // Only the first start was to fail; the second attempt gets an ordinary backend.
    prepareBackend = () => {}
    expect(await services.agents.getOrCreateAgent(session)).toBe(backends[1])
  })

  it('ends when it is dropped, also while it is still being made, and before the next one is there', async () => {
    const session = await open()
    // Not awaited, so that the drop meets an agent that is still being created, and the next
    // request meets a drop that hasn't ended.
    const creation = services.agents.getOrCreateAgent(session)
    const ending = services.agents.dropAgent(session)
    const next = services.agents.getOrCreateAgent(session)
    // The first caller still gets its agent: a rejected creation would fail the test here.
    await Promise.all([creation, ending])
    expect(backends[0]?.isDisposed).toBe(true)
    // The request made during the drop must not receive the agent that is ending, but a second one
    // that is alive.
    expect([await next, backends[1]?.isDisposed]).toEqual([backends[1], false])
    await services.agents.dropAgent(session)
    expect([session.agent, backends[1]?.isDisposed]).toEqual([null, true])
  })

  it('learns what its own conversation misses, a branch only once', async () => {
    // Each message checks one rule: m2 is left out as an intermediate text, m4 because it is still
    // on its way. That leaves m1 and m3.
    const messages: StoredSession['messages'] = [
      { id: 'm1', type: 'user', content: 'Hello' },
      { id: 'm2', type: 'assistant', content: 'Let me look', isIntermediate: true },
      { id: 'm3', type: 'assistant', content: 'Hi' },
      { id: 'm4', type: 'user', content: 'This goes out now' },
    ]
    const { session } = await openWithAgent({ messages })
    // Set after the agent was created, which shows that its callbacks look at the session at each
    // call.
    const branch: AgentFields & TurnFields = session
    branch.branchContextStrategy = 'seeded-fresh-session'
    branch.undeliveredMessage = { message: 'This goes out now', messageId: 'm4' }
    const config = requests[0]?.coreConfig
    const conversation = [
      { type: 'user', content: 'Hello' },
      { type: 'assistant', content: 'Hi' },
    ]
    expect(config?.getRecoveryMessages?.()).toEqual(conversation)
    expect(config?.getBranchSeedMessages?.()).toEqual(conversation)
    // From here on the seed is used up, so the same question gives an empty list.
    config?.markBranchSeedApplied?.()
    expect(config?.getBranchSeedMessages?.()).toEqual([])
    // This session names no parent conversation, so the ID is saved as its own and no fork is
    // completed.
    config?.onSdkSessionIdUpdate?.('sdk-2')
    await services.persistence.flushSession(session.id)
    expect(stored(session.id)?.sdkSessionId).toBe('sdk-2')
  })
})

describe('the user has to act first', () => {
  it('when a plan was submitted', async () => {
    const { session, backend } = await openWithAgent()
    startTurn(session)
    const planPath = join(sessions.folder, 'plan.md')
    writeFileSync(planPath, '# Plan')
    // The call that submits the plan is still running at this point. The hand-off has to complete
    // it, or it would stay open in the transcript.
    services.transcript.append(session, { role: 'tool', content: '', toolName: 'SubmitPlan', toolStatus: 'executing' })
    backend.onPlanSubmitted?.(planPath)
    // The hand-off of a plan goes on after the callback has returned, so its events are waited
    // for.
    await vi.waitFor(() => expect(sessions.eventTypes()).toEqual(['plan_submitted', 'complete']))
    expect(session.messages).toMatchObject([{ toolStatus: 'completed' }, { role: 'plan', content: '# Plan', planPath }])
    // The turn is over for the session, and the backend was told once, with the reason.
    expect([session.isProcessing, backend.handOffs]).toEqual([false, [AbortReason.PlanSubmitted]])
  })

  it('when a source needs a sign-in', async () => {
    const { session, backend } = await openWithAgent()
    startTurn(session)
    const source = { sourceSlug: 'mail', sourceName: 'Mail' }
    const request: OAuthRequest = { type: 'oauth', requestId: 'r1', sessionId: session.id, ...source }
    // Replaced, so that no real sign-in starts; its calls show that it would have.
    const startSignIn = vi.spyOn(services.auth, 'startSignIn').mockReturnValue()
    backend.onAuthRequest?.(request)
    // Checked without waiting: the turn ends and the request goes out before the callback returns.
    // "complete" comes first, so the request isn't taken for part of the turn.
    expect(sessions.eventTypes()).toEqual(['complete', 'auth_request'])
    expect(session.isProcessing).toBe(false)
    expect(startSignIn.mock.calls).toEqual([[session, request]])
    expect(session.messages).toMatchObject([{ role: 'auth-request', authStatus: 'pending', authSourceSlug: 'mail' }])
  })
})

it('writes no key to the log that stands in a command', async () => {
  const { session, backend } = await openWithAgent()
  const info = vi.spyOn(sessionLog, 'info').mockImplementation(() => {})
  // The same secret goes through three ways into the log: as plain text, inside a JSON block, and
  // in an audit event.
  const detail = 'Execute: curl -H "Authorization: Bearer abc123"'
  backend.onDebug?.(detail)
  backend.onDebug?.(`__PERMISSION_BLOCK__${JSON.stringify({ reason: detail })}`)
  const audit = { id: 'a1', timestamp: 1, sessionId: session.id, category: 'permission', detail } as const
  backend.onSecurityAudit?.({ ...audit, action: 'permission_prompted' })
  // Taken before the spy is removed, which happens ahead of the checks so that a failing one
  // doesn't leave the log silenced.
  const lines = info.mock.calls.map(line => JSON.stringify(line))
  info.mockRestore()
  expect(lines).toHaveLength(3)
  // The lookahead rejects a line with the secret anywhere in it. The rest demands the replacement,
  // so a line that merely lost the text would fail too.
  for (const line of lines) expect(line).toMatch(/^(?!.*abc123).*Bearer \[REDACTED\]/)
})

describe("the agent's tools", () => {
  it('start sessions that may do no more than their own', async () => {
    const { session, backend } = await openWithAgent({ permissionMode: 'ask', agentId: 'partner-1' })
    // Returns the new session rather than the tool's answer, so that its stored rights can be
    // compared.
    const spawn = async (permissionMode?: 'safe' | 'allow-all') => {
      const result = await backend.onSpawnSession?.({ prompt: 'Look it up', name: 'Research', permissionMode })
      return services.registry.get(result?.sessionId ?? '')
    }
    // The parent has "ask". Without a wish the helper gets the same, "safe" is less and is
    // granted, and "allow-all" is more and is cut down to "ask".
    const spawned = [await spawn(), await spawn('safe'), await spawn('allow-all')]
    expect(spawned.map(helper => helper?.permissionMode)).toEqual(['ask', 'safe', 'ask'])
    expect(spawned[0]).toMatchObject({ name: 'Research', agentId: 'partner-1' })
    expect(sendMessage).toHaveBeenLastCalledWith(spawned[2]?.id, 'Look it up', undefined)
    // The limit follows the mode that holds now, not the one the agent was created with: the same
    // wish for "allow-all" now ends at "safe".
    setPermissionMode(session.id, 'safe', { changedBy: 'user' })
    expect((await spawn('allow-all'))?.permissionMode).toBe('safe')
  })

  it('start sessions only in folders that are open to their own', async () => {
    const { session, backend } = await openWithAgent({ workingDirectory: mkdtempSync(join(sessions.folder, 'work-')) })
    const spawnIn = (workingDirectory: string) => backend.onSpawnSession?.({ prompt: 'Tidy up', workingDirectory })
    // A folder inside the session's own working folder, and so open to it.
    const own = mkdtempSync(join(session.workingDirectory ?? '', 'part-'))
    const { sessionId = '' } = (await spawnIn(own)) ?? {}
    expect(services.registry.get(sessionId)?.workingDirectory).toBe(own)
    // The parent of the working folder. Being related to an open folder isn't enough; it has to
    // lie within one.
    await expect(spawnIn(sessions.folder)).rejects.toThrow('outside the folders that this session may write')
  })

  it('know only the sessions of their workspace', async () => {
    const { session, tools } = await openWithAgent({ name: 'Own', createdAt: 5 })
    // One session in the same workspace and one in another, both with "Research" in their names,
    // so only the workspace can tell them apart in the search below.
    const neighbour = await open({ name: 'Research notes', labels: ['code'] })
    const elsewhere = addWorkspace({ name: 'Other', rootPath: join(sessions.folder, 'Other') })
    const foreign = await open({ workspaceRootPath: elsewhere.rootPath, name: 'Research abroad' })

    // Without an ID the tool describes the session that it belongs to.
    expect(await tools.getSessionInfoFn?.()).toMatchObject({ id: session.id, status: 'todo', isActive: true })
    expect(await tools.getSessionInfoFn?.(neighbour.id)).toMatchObject({ labels: ['code'], isActive: false })
    // A session of another workspace looks like one that doesn't exist.
    expect(await tools.getSessionInfoFn?.(foreign.id)).toBeNull()
    // `total` counts before the limit is applied: two sessions in the workspace, one returned. The
    // foreign one isn't counted.
    expect(await tools.listSessionsFn?.({ limit: 1 })).toMatchObject({ total: 2, sessions: [{ id: session.id }] })
    const listed = (await tools.listSessionsFn?.({}))?.sessions.filter(({ status }) => status === 'todo')
    // Without this, the comparison below would also hold for two empty lists.
    expect(listed).not.toEqual([])
    expect(await tools.listSessionsFn?.({ status: 'todo' })).toMatchObject({ sessions: listed })
    // Upper and lower case make no difference to the search.
    expect(await tools.listSessionsFn?.({ search: 'RESEARCH' })).toMatchObject({ sessions: [{ id: neighbour.id }] })
    await tools.sendAgentMessageFn?.(neighbour.id, 'Hello')
    expect(sendMessage).toHaveBeenCalledWith(neighbour.id, 'Hello', undefined)
    // Sending reports the foreign session through a rejected promise, while setting labels throws
    // at once. That is why the call below is wrapped in a function.
    await expect(tools.sendAgentMessageFn?.(foreign.id, 'Hello')).rejects.toThrow(
      `Target session not found: ${foreign.id}`,
    )
    expect(() => tools.setSessionLabelsFn?.(foreign.id, [])).toThrow('not found')
  })

  it('take labels and statuses by their names too', async () => {
    const { tools } = await openWithAgent()
    // "WRITING" is found in spite of its case and comes back as the ID "writing". What isn't found
    // is listed apart and doesn't fail the call.
    expect(tools.resolveLabelsFn?.(['bug', 'WRITING', 'none'])).toMatchObject({
      resolved: ['bug', 'writing'],
      unknown: ['none'],
    })
    // Given with a space as in the name, and returned as the ID with a hyphen.
    expect(tools.resolveStatusFn?.('needs review')).toMatchObject({ resolved: 'needs-review' })
  })

  it('switch a source on only when it can be used', async () => {
    // Usable by default, so each entry below states only what sets it apart.
    const source = (slug: string, fields: Partial<FolderSourceConfig>) => ({
      id: slug,
      slug,
      name: slug,
      enabled: true,
      provider: 'custom',
      type: 'mcp' as const,
      ...fields,
    })
    // "notes" can be started, "broken" lacks a command and "off" is disabled. The fourth slug
    // asked for, "gone", has no entry, so loading it gives null.
    const sources = [
      source('notes', { mcp: { transport: 'stdio', command: 'notes-server' } }),
      source('broken', { mcp: { transport: 'stdio' } }),
      source('off', { enabled: false }),
    ]
    const port: Partial<SourceApplicationPort> = {
      loadConfig: (_workspace, slug) => sources.find(config => config.slug === slug) ?? null,
      loadGuide: () => null,
      getSourcePath: () => sessions.folder,
      getWorkspaceId: () => sessions.workspace.id,
    }
    configureSourceApplicationPort(port as SourceApplicationPort)
    // "broken" is switched on from the start, to show that this alone doesn't make it usable.
    const { session, backend } = await openWithAgent({ enabledSourceSlugs: ['broken'] })
    // All four requests start before the first has finished, so they also have to get along with
    // each other.
    const answers = ['notes', 'broken', 'off', 'gone'].map(slug => backend.onSourceActivationRequest?.(slug))
    expect(await Promise.all(answers)).toEqual(['activated', 'refused', 'refused', 'refused'])
    // A refusal takes nothing away: "broken" stays in the list, and "notes" is added behind it.
    expect(session.enabledSourceSlugs).toEqual(['broken', 'notes'])
    expect(backend.servers.mcp).toEqual(['notes'])
    // Only the one source that was really added is announced; the three refusals publish nothing.
    expect(sessions.eventTypes()).toEqual(['sources_changed'])

    // The source is still switched on, but its server no longer answers as active, so the result
    // differs from a refusal.
    backend.isSourceServerActive = () => false
    expect(await backend.onSourceActivationRequest?.('notes')).toBe('not-connected')
    // With sources that come from a role, one that isn't switched on stays the user's choice, and
    // the agent can't add it.
    Object.assign(session, { hasSourcesOfRole: true, enabledSourceSlugs: [] })
    expect(await backend.onSourceActivationRequest?.('notes')).toBe('left-to-user')
  })

  it('change the mode of the session for good', async () => {
    const { session, backend } = await openWithAgent({ permissionMode: 'allow-all' })
    // The mode manager learns of the change first, as `changedBy` and the previous mode in the
    // event are taken from there.
    setPermissionMode(session.id, 'safe', { changedBy: 'user' })
    backend.onPermissionModeChange?.('safe')
    // The repeated report must not give a second event, and the list below has room for just one.
    backend.onPermissionModeChange?.('safe')
    expect(sessions.events).toMatchObject([
      {
        type: 'permission_mode_changed',
        permissionMode: 'safe',
        previousPermissionMode: 'allow-all',
        changedBy: 'user',
      },
    ])
    // The mode has to reach the store, since the agent of the next run gets its mode from there.
    await services.persistence.flushSession(session.id)
    expect(stored(session.id)?.permissionMode).toBe('safe')
  })
})
