/*
 * Exercises what the base agent does around a model, using a subclass that echoes the text it
 * receives, so the events show what would have reached the model. Each test gets a fresh
 * configuration folder, and builds agents through `createAgent` with just the settings it cares
 * about. Covered are message composition, the context parts, permission modes, source servers,
 * titles and the spawning of sessions.
 */
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { Workspace } from '../../../common/config/stored-config'
import { skillsNotFound } from '../../../common/sessions/notices'
import { addLlmConnection } from '../../config/llm/llm-connections'
import { configureSourceApplicationPort } from '../../config/sources/source-port'
import { type ConfigurationOfTest, openConfiguration } from '../../config/testing'
import type { AgentEvent } from '../events/agent-event'
import type { BackendConfig, ChatOptions, SourcePool } from './backend-types'

// Must run before `base-agent` is loaded, hence the dynamic import below. A value already in the
// environment stays.
vi.hoisted(() => {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
})
const { BaseAgent } = await import('./base-agent')

/** A backend whose model repeats what it is told. */
class EchoAgent extends BaseAgent {
  /**
   * What the next completion gives; an Error makes it reject instead.
   */
  completion: string | Error = ''

  /**
   * Passes `clientTurnId` on as the event's turn id, so a test can see that the options arrive
   * here along with the text.
   */
  protected override async *chatImpl(text: string, { clientTurnId }: ChatOptions): AsyncGenerator<AgentEvent> {
    yield { type: 'text_complete', text, isIntermediate: false, lane: 'response', turnId: clientTurnId }
    yield { type: 'complete' }
  }
  override async runMiniCompletion(): Promise<string> {
    if (this.completion instanceof Error) throw this.completion
    return this.completion
  }
  /**
   * From here on the overrides are instance fields, which exist only after the base constructor
   * has returned.
   */
  override queryLlm = async () => ({ text: '' })
  override postInit = async () => ({ authInjected: true })
  override redirect = () => false
  override forceAbort = () => {}
  override interruptForHandoff = () => {}
  override isProcessing = () => false
  override respondToPermission = () => {}
  override getSessionId = () => null
  override setSessionId = () => {}
}

let configuration: ConfigurationOfTest
let workspace: Workspace
beforeEach(() => {
  // Comes first, because the stubbed folders and the workspace path all lie in the folder it
  // opens.
  configuration = openConfiguration()
  const { folder } = configuration
  vi.stubEnv('KORVANE_RUNTIME_HOME', join(folder, 'runtime'))
  vi.stubEnv('KORVANE_CONTENT_HOME', join(folder, 'content'))
  vi.stubEnv('KORVANE_BUILTIN_SKILLS_DIR', join(folder, 'skills'))
  workspace = { id: 'w1', name: 'Notes', slug: 'notes', rootPath: join(folder, 'notes'), createdAt: 1 }
})
afterEach(() => {
  vi.unstubAllEnvs()
  configuration.close()
})

/**
 * The spread comes last, so a given `session` replaces the default one as a whole, including its
 * `workspaceRootPath`.
 */
const createAgent = (config: Partial<BackendConfig> = {}) =>
  new EchoAgent({ workspace, session: { id: 's1', workspaceRootPath: workspace.rootPath }, ...config }, 'model', 1000)

async function eventsOf(turn: AsyncIterable<AgentEvent>): Promise<AgentEvent[]> {
  const events: AgentEvent[] = []
  for await (const event of turn) events.push(event)
  return events
}

it('answers for a missing skill itself, and repeats a composed message as it is', async () => {
  const agent = createAgent()
  // No `text_complete` among the events means that the echo was never reached: the turn ended
  // before the model.
  expect(await eventsOf(agent.chat('Use [skill:pdf]'))).toEqual([
    { type: 'error', message: skillsNotFound(['pdf']) },
    { type: 'complete' },
  ])
  expect(await eventsOf(agent.chat('[source:mail]', { clientTurnId: 't1' }))).toMatchObject([
    { text: '[Mentioned source: mail]', turnId: 't1' },
    { type: 'complete' },
  ])
  // A retry carries text that was composed the first time, so the marker stays as written. The
  // empty object matches whatever event closes the turn.
  expect(await eventsOf(agent.chat('[source:mail]', { isRetry: true }))).toMatchObject([{ text: '[source:mail]' }, {}])
})

it("keeps its own copy of the session's record and names the folder for the agent program's reports", () => {
  const session = { id: 's1', workingDirectory: '/old' }
  const agent = createAgent({ session, envOverrides: { A: 'b' } })
  // Changes the agent's record alone; the object passed in still says `/old`.
  agent.updateWorkingDirectory('/new')
  expect([agent.workingDirectory, session.workingDirectory]).toEqual(['/new', '/old'])
  const reports = join(configuration.folder, 'content', 'sessions', 's1')
  expect(agent.config.envOverrides).toEqual({ A: 'b', DRELLIS_SESSION_DIR: reports })
  // A headless agent gets no reports folder, so nothing is added to its environment.
  expect(createAgent({ isHeadless: true }).config.envOverrides).toEqual({})
})

it('tells the model where it works, without paths when the turn hides them', () => {
  const agent = createAgent()
  agent.updateWorkingDirectory('/new')
  const parts = agent.promptBuilder.buildContextParts({ permissionsContext: 'rules' }, 'sources')
  // Compares the whole list, so both the order and the number of parts are fixed. The `s` flag
  // lets the pattern run across lines, from the session id to the run folder.
  expect(parts).toEqual([
    expect.stringContaining('DATE AND TIME'),
    expect.stringMatching(/sessionId: s1\n.*runFolderPath: .*\/work\/w1\/s1\/conversation\n/s),
    'rules',
    'sources',
    expect.stringContaining('local-mcp: enabled'),
    expect.stringContaining('<working_directory>/new</working_directory>'),
  ])
  // Index 1 is the part with the session id, the one that names the folders above.
  expect(agent.promptBuilder.buildContextParts({ exposeRuntimePaths: false })[1]).not.toContain('FolderPath')
})

it('reports each real change of the permission mode', () => {
  const agent = createAgent({ session: { id: 's2', permissionMode: 'ask' } })
  const onPermissionModeChange = vi.fn()
  agent.onPermissionModeChange = onPermissionModeChange
  // Sets the mode the session already has, so it must not be reported. The calls are therefore
  // two: the change to `allow-all`, and the step by which cycling wraps round to `safe`.
  agent.setPermissionMode('ask')
  agent.setPermissionMode('allow-all')
  expect(agent.cyclePermissionMode()).toBe('safe')
  expect(onPermissionModeChange.mock.calls).toEqual([['allow-all'], ['safe']])
})

describe('source servers', () => {
  // Tools per connected source: `mail` has two, `docs` is connected but offers none, and any other
  // slug counts as not connected.
  const tools: Record<string, number> = { mail: 2, docs: 0 }
  // Later entries win, so a test can replace single operations of the pool.
  const createPool = (pool: Partial<SourcePool> = {}): SourcePool => ({
    sync: async () => [],
    disconnectAll: vi.fn(async () => {}),
    getConnectedSlugs: () => Object.keys(tools),
    isConnected: slug => slug in tools,
    getTools: slug => Array.from({ length: tools[slug] ?? 0 }, () => ({})),
    getConnectionFailure: slug => (slug in tools ? undefined : 'authentication_rejected'),
    callTool: async () => ({ content: '', isError: false }),
    ...pool,
  })

  it('are active only with tools', async () => {
    const agent = createAgent({ mcpPool: createPool() })
    await agent.setSourceServers({}, {}, ['mail', 'docs', 'lost'])
    // This list holds the intended slugs, whether or not they connected. Whether a source can be
    // used is told by `isSourceServerActive`, which is true for `mail` alone.
    expect(agent.getActiveSourceSlugs()).toEqual(['mail', 'docs', 'lost'])
    expect(['mail', 'docs', 'lost'].map(slug => agent.isSourceServerActive(slug))).toEqual([true, false, false])
  })

  it('are all inactive after a failure, which disconnects the pool', async () => {
    const fail = async () => {
      throw new Error('no network')
    }
    // Disconnecting fails as well, and `setSourceServers` must still resolve instead of passing
    // either error on.
    const agent = createAgent({ mcpPool: createPool({ sync: fail, disconnectAll: vi.fn(fail) }) })
    // Without a list of intended slugs, the keys of the given servers are taken, here `mail`.
    await agent.setSourceServers({ mail: { type: 'http', url: 'http://mail' } }, {})
    expect([agent.getActiveSourceSlugs(), agent.isSourceServerActive('mail')]).toEqual([['mail'], false])
    expect(agent.config.mcpPool?.disconnectAll).toHaveBeenCalled()
  })
})

it('gives no title when its model fails', async () => {
  const agent = createAgent()
  // Models may add a label and quotation marks; both are stripped from the title.
  agent.completion = 'Title: "Dark Mode"'
  expect(await agent.generateTitle('Make it dark')).toBe('Dark Mode')
  // The rejected completion becomes null, so the caller has no error to handle.
  agent.completion = new Error('no credit')
  expect(await agent.regenerateTitle(['Make it dark'], 'Done')).toBeNull()
})

it('tells how to spawn a session, and spawns none without a prompt', async () => {
  // Only `listConfigs` is needed here, and its empty list is why the help shows no sources.
  configureSourceApplicationPort({ listConfigs: () => [] } as unknown as Parameters<
    typeof configureSourceApplicationPort
  >[0])
  // Being the only connection, it is reported as the default although nothing marks it so. Its
  // models, given as a string and as an object, both come out as plain ids.
  addLlmConnection({
    slug: 'main',
    name: 'Main',
    providerType: 'anthropic',
    authType: 'api_key',
    createdAt: 1,
    models: ['a', { id: 'b' }],
  })
  const agent = createAgent({ session: { id: 's3', permissionMode: 'ask' } })
  expect(await agent.preExecuteSpawnSession({ help: true })).toEqual({
    connections: [
      {
        slug: 'main',
        name: 'Main',
        isDefault: true,
        providerType: 'anthropic',
        models: ['a', 'b'],
        defaultModel: undefined,
      },
    ],
    sources: [],
    defaults: { defaultConnection: 'main', permissionMode: 'ask' },
  })
  // A blank prompt counts as none. This is checked before the callback, which is missing here too
  // but gives the other message in the next line.
  await expect(agent.preExecuteSpawnSession({ prompt: ' ' })).rejects.toThrow('prompt is required')
  await expect(agent.preExecuteSpawnSession({ prompt: 'Go' })).rejects.toThrow('not available')
  agent.onSpawnSession = async ({ prompt }) => ({ sessionId: 's4', name: prompt, status: 'started' })
  // The leading space survives: the prompt is checked for content but handed over untrimmed.
  expect(await agent.preExecuteSpawnSession({ prompt: ' Go' })).toMatchObject({ name: ' Go' })
})
