/*
 * Tests the setting services through a whole session manager with a store of its own for each
 * test. Sessions are stored, loaded through the registry and, where a test needs it, given a
 * scripted agent that records what it is told. The tests then compare the places that must agree
 * after a change: the session in memory, the stored session, the agent, and the events or pushes
 * that went out. Arrays of events are matched in full length, so an event too many fails a test as
 * well.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { StoredSession } from '../../../common/sessions/session-types'
import { addLlmConnection } from '../../config/llm/llm-connections'
import { getSourcePath, saveSourceConfig } from '../../config/sources/sources'
import { getStructuredStateStore } from '../../config/structured-state/structured-state-store'
import {
  getPermissionMode,
  getPermissionModeDiagnostics,
  setPermissionMode,
} from '../../permissions/modes/mode-manager'
import type { AgentFields } from '../agents/agent-fields'
import type { SessionManager } from '../session-manager'
import { defaultSessionRuntimeHooks, setSessionRuntimeHooks } from '../session-runtime-hooks'
import { openSessions, type SessionsOfTest } from '../testing/open-sessions'
import { ScriptedBackend } from '../testing/scripted-backend'

let sessions: SessionsOfTest
let services: SessionManager
/**
 * Shared by all tests and handed to each new manager, so automations end here instead of starting
 * a session.
 */
const executePromptAutomation = vi.fn()

beforeEach(() => {
  sessions = openSessions({ automations: { executePromptAutomation } })
  services = sessions.services
})
// The watchers stop before the sessions they serve are closed. The hooks are global, so the
// defaults go back for the next test.
afterEach(() => {
  services.watchers.dispose()
  setSessionRuntimeHooks(defaultSessionRuntimeHooks)
  sessions.close()
})

/**
 * Stores a session with the given fields and loads it the way the services do. The agent is made
 * but not attached, so a test can act on the session both before and after it has one.
 */
function open(fields?: Partial<StoredSession>) {
  const session = services.registry.load(sessions.storeSession(fields))
  if (!session) throw new Error('No session')
  const agent = new ScriptedBackend()
  const giveAgent = () => {
    // Another view of the same object, so the services see the agent as soon as it is assigned.
    const own: AgentFields = session
    own.agent = agent
  }
  return { id: session.id, session, agent, giveAgent }
}
/**
 * Reads from the store instead of the loaded session, which shows what was really written.
 */
const stored = (id: string) => sessions.store.loadSessionConfigById(id)

describe('the permission mode', () => {
  it('is changed for the session, its agent and the checks, and told once', () => {
    const { id, agent, giveAgent } = open({ permissionMode: 'allow-all' })
    giveAgent()
    services.preferences.setSessionPermissionMode(id, 'safe')
    // The second call finds both the session and the mode manager in 'safe' and returns early,
    // which is why a single event is expected below.
    services.preferences.setSessionPermissionMode(id, 'safe')
    expect([getPermissionMode(id), agent.getPermissionMode(), stored(id)?.permissionMode]).toEqual([
      'safe',
      'safe',
      'safe',
    ])
    // The mode that the session was stored with becomes the previous one, and the user is named
    // because the session did not have 'safe' before.
    const change = { permissionMode: 'safe', previousPermissionMode: 'allow-all', changedBy: 'user' }
    expect(sessions.events).toMatchObject([{ type: 'permission_mode_changed', ...change }])
    expect(services.preferences.getSessionPermissionModeState(id)).toMatchObject(change)
  })

  it.each(['set', 'read'])('of the session holds when the checks have another one and it is %s', how => {
    const { id } = open({ permissionMode: 'ask' })
    // Set past the service, so the session still says 'ask' while the mode manager says
    // 'allow-all'.
    setPermissionMode(id, 'allow-all')
    if (how === 'set') services.preferences.setSessionPermissionMode(id, 'ask')
    else services.preferences.getSessionPermissionModeState(id)
    // Both ways end in the session's mode, and the change is marked as a restore because the user
    // chose nothing new.
    expect(getPermissionModeDiagnostics(id)).toMatchObject({ permissionMode: 'ask', lastChangedBy: 'restore' })
  })
})

describe('the model', () => {
  beforeEach(() => {
    // The two connections differ in one point that the tests rest on: 'bare' has no default model,
    // 'main' has one.
    const connection = { name: 'C', providerType: 'anthropic', authType: 'api_key', createdAt: 1 } as const
    addLlmConnection({ ...connection, slug: 'bare' })
    addLlmConnection({ ...connection, slug: 'main', defaultModel: 'main-model' })
  })

  it('of a connection answers when none is chosen, and a locked connection stays', async () => {
    const { id, agent, giveAgent } = open({ llmConnection: 'main', connectionLocked: true })
    giveAgent()
    // The model is taken over, but the connection passed along with it is not, because the session
    // is locked to 'main'.
    await services.connection.updateSessionModel(id, '', 'chosen', 'bare')
    expect([agent.getModel(), stored(id)]).toMatchObject(['chosen', { model: 'chosen', llmConnection: 'main' }])
    // Null takes the choice back, so the default model of 'main' answers.
    await services.connection.updateSessionModel(id, '', null)
    expect(agent.getModel()).toBe('main-model')
    // The second event carries null, the choice itself, and not the default model that the agent
    // falls back to.
    expect(sessions.events).toMatchObject([{ model: 'chosen' }, { model: null }])
  })

  it('stays as it is when there is no other', async () => {
    const { id, agent, giveAgent } = open({ llmConnection: 'bare' })
    giveAgent()
    // With no chosen model and no default on 'bare', the agent keeps the model it came with and no
    // event is sent.
    await services.connection.updateSessionModel(id, '', null)
    expect([agent.getModel(), sessions.events]).toEqual(['scripted-model', []])
  })

  it('comes over a connection that can be chosen before the first message', async () => {
    const { id } = open()
    // One stored message is enough for the session to count as started.
    const started = open({ messages: [{ id: 'm1', type: 'user', content: 'Hi' }] })
    const set = (sessionId: string, slug: string) => services.connection.setSessionConnection(sessionId, slug)
    // Three refusals, each with its own message: an unknown session, a started one, and an unknown
    // connection. The last leaves the session free to take a real connection afterwards.
    await expect(set('none', 'main')).rejects.toThrow('Session none not found')
    await expect(set(started.id, 'main')).rejects.toThrow('Cannot change connection after session has started')
    await expect(set(id, 'gone')).rejects.toThrow('LLM connection "gone" not found')
    await set(id, 'main')
    expect(stored(id)?.llmConnection).toBe('main')
  })
})

it('gives a live agent the chosen sources, and forgets the credentials of the others', async () => {
  const { rootPath } = sessions.workspace
  // Three sources with a credential cache file each; only c is disabled. The returned paths keep
  // the order a, b, c, which the check of the files relies on.
  const caches = ['a', 'b', 'c'].map(slug => {
    const source = { id: slug, slug, name: slug, enabled: slug !== 'c', provider: 'x', type: 'mcp' } as const
    saveSourceConfig(rootPath, { ...source, mcp: { transport: 'stdio', command: slug } })
    const folder = getSourcePath(rootPath, slug)
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, '.credential-cache.json'), '{}')
    return join(folder, '.credential-cache.json')
  })
  const { id, agent, giveAgent } = open({ enabledSourceSlugs: ['a', 'b'] })
  giveAgent()
  await services.sources.setSessionSources(id, ['b', 'c', 'gone'])
  // Only a was enabled before and is no longer chosen, so only its cache is deleted.
  expect(caches.map(path => existsSync(path))).toEqual([false, true, true])
  // The disabled c gets no server but still counts as intended, while 'gone' has no source behind
  // it and appears in neither list.
  expect(agent.servers).toEqual({ mcp: ['b'], api: [], intended: ['b', 'c'] })
  // The agent knows all three sources, including a, which the session no longer uses.
  expect(agent.getAllSources()).toHaveLength(3)
  // The event repeats the list as it was chosen, 'gone' included.
  expect(sessions.events).toMatchObject([{ type: 'sources_changed', enabledSourceSlugs: ['b', 'c', 'gone'] }])
})

it("moves a session to another folder, and the agent program's own conversation only before it begins", async () => {
  const { id, session, agent, giveAgent } = open({ sdkCwd: '/old' })
  // Without this the session would not count as untouched, and sdkCwd would stay '/old' after the
  // first move.
  await services.conversations.ensureMessagesLoaded(session)
  services.folders.updateWorkingDirectory(id, sessions.folder)
  expect(session).toMatchObject({ workingDirectory: sessions.folder, sdkCwd: sessions.folder })
  giveAgent()
  // The session has an agent now, so workingDirectory moves on and sdkCwd stays at the first
  // folder.
  services.folders.updateWorkingDirectory(id, tmpdir())
  expect(session).toMatchObject({ workingDirectory: tmpdir(), sdkCwd: sessions.folder })
  // Just one entry, because the first move happened before the agent was attached.
  expect(agent.told).toEqual([{ operation: 'updateWorkingDirectory', value: tmpdir() }])
  services.folders.updateWorkingDirectory(id, '/gone')
  expect(sessions.events.at(-1)).toMatchObject({ type: 'working_directory_error', error: 'Directory not found: /gone' })
})

it("notes the revision of a partner's apps once, and when they have changed since", async () => {
  // The spaces are there on purpose: the stored revision is expected to be trimmed to 'r1'.
  const getAppToolsetRevision = vi.fn(() => ' r1 ')
  setSessionRuntimeHooks({ getAppToolsetRevision })
  const { id, session } = open({ businessWorkspaceCode: 'partner' })
  await services.conversations.ensureMessagesLoaded(session)
  await services.toolset.captureAppToolsetRevision(session)
  // The revision is already noted, so the hook must not be asked again.
  await services.toolset.captureAppToolsetRevision(session)
  expect(getAppToolsetRevision).toHaveBeenCalledTimes(1)

  const change = { addedAppCodes: ['crm'], removedAppCodes: ['fax'], updatedAppCodes: [] }
  const mark = (code: string) => services.toolset.markWorkspaceAppToolsetsStale(code, change)
  // A blank code matches no session and gives 0. The padded one is trimmed to 'partner' and marks
  // the one session there is.
  expect([await mark(' '), await mark(' partner ')]).toEqual([0, 1])
  // The store is read next, so what is still waiting to be written has to be there first.
  await services.persistence.flushSession(id)
  // Names the added and the removed apps; the empty list of updated ones adds no part of its own.
  const appToolsetStaleReason = '新增 APP: crm；删除 APP: fax'
  expect(stored(id)).toMatchObject({ appToolsetRevision: 'r1', appToolsetStale: true, appToolsetStaleReason })
  expect(sessions.events).toMatchObject([{ type: 'app_toolset_stale', appToolsetStaleReason }])
})

describe('a watched workspace', () => {
  it('tells the pages what changed in its configuration', () => {
    const { id, rootPath } = sessions.workspace
    services.watchers.setupConfigWatcher(rootPath, id)
    // Repeated on purpose: a second setup for the same root folder must change nothing, and each
    // push must still come once.
    services.watchers.setupConfigWatcher(rootPath, id)
    // The first two paths lead to one push each; notes.txt belongs to no configuration and leads
    // to none.
    for (const path of ['sources/shop/config.json', 'statuses/icons/todo.svg', 'notes.txt']) {
      services.watchers.notifyConfigFileChange(rootPath, path)
    }
    services.watchers.notifyAutomationsChanged(id, rootPath)
    services.watchers.notifyLabelsChanged(id, rootPath)
    expect(sessions.pushes).toEqual(['sources:changed', 'statuses:changed', 'automations:changed', 'labels:changed'])
  })

  it('runs its automations and keeps their history', async () => {
    const { id, rootPath } = sessions.workspace
    // Two actions of one automation, so that one can succeed and the other fail in the same run.
    const prompts = ['Works', 'Fails'].map(prompt => ({ type: 'prompt', prompt }))
    const automations = { LabelConfigChange: [{ id: 'auto-1', name: 'Tidy', actions: prompts }] }
    // Saved before the watcher is set up, so the automation system has it from the start.
    getStructuredStateStore().saveWorkspaceDomain(rootPath, 'automations', { version: 2, automations })
    // Answers in the order of the calls: the first prompt gets a session, the second an error.
    executePromptAutomation.mockResolvedValueOnce({ sessionId: 's1' }).mockRejectedValueOnce(new Error('No model'))
    const history = vi.spyOn(getStructuredStateStore(), 'appendAutomationHistory')
    services.watchers.setupConfigWatcher(rootPath, id)
    services.watchers.notifyLabelsChanged(id, rootPath)
    // notifyLabelsChanged does not wait for the automations, so the test waits for both history
    // entries.
    await vi.waitFor(() => expect(history).toHaveBeenCalledTimes(2))
    expect(executePromptAutomation).toHaveBeenCalledWith(
      { id, rootPath },
      expect.objectContaining({ prompt: 'Works', automationName: 'Tidy' }),
    )
    // The failure of one prompt neither hides nor stops the other: each has an entry under the
    // same automation id.
    expect(history.mock.calls.map(([, entry]) => entry)).toMatchObject([
      { id: 'auto-1', ok: true, sessionId: 's1', prompt: 'Works' },
      { id: 'auto-1', ok: false, error: 'No model', prompt: 'Fails' },
    ])
  })
})
