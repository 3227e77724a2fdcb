/*
 * Checks the session tools from outside, through a real MCP client joined in memory to the server
 * that getSessionScopedTools returns. The tests share the session id s1, whose servers and
 * callbacks outlive a single test, so both are removed after each one. Callbacks are registered
 * after connecting, which shows that the tools look them up at call time.
 */
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest'
import type { UserInputRequest } from '../../../common/sessions/session-requests'
import { openConfiguration } from '../../config/testing'
import { mergeSessionScopedToolCallbacks, unregisterSessionScopedToolCallbacks } from './session-tool-callbacks'
import { cleanupSessionScopedTools, getSessionScopedTools, type SessionToolOptions } from './session-tool-server'

// Hoisted code runs before the imports are evaluated, so modules that read the variable while
// loading find it set. A value that is already there is kept.
vi.hoisted(() => {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
})

const configuration = openConfiguration()
beforeAll(() => {
  vi.stubEnv('KORVANE_RUNTIME_HOME', join(configuration.folder, 'runtime'))
  vi.stubEnv('KORVANE_CONTENT_HOME', join(configuration.folder, 'content'))
  vi.stubEnv('DRELLIS_FEATURE_DEVELOPER_FEEDBACK', 'off')
})
// A server left in the cache would be handed to the next test while still joined to an old client,
// and a leftover spawnSessionFn would spoil the test that expects none.
afterEach(() => {
  cleanupSessionScopedTools('s1')
  unregisterSessionScopedToolCallbacks('s1')
})
afterAll(() => configuration.close())

/** The server of one turn, as an MCP client sees it. */
async function connect(options?: SessionToolOptions): Promise<Client> {
  const { instance } = getSessionScopedTools('s1', configuration.folder, 'w1', {}, options)
  const [clientSide, serverSide] = InMemoryTransport.createLinkedPair()
  const client = new Client({ name: 'test', version: '1.0.0' })
  // Both ends connect at once because the client's connect waits for the server's reply to its
  // initialize request; awaited alone first, it wouldn't finish.
  await Promise.all([instance.connect(serverSide), client.connect(clientSide)])
  return client
}

// The default 26 include call_llm and spawn_session, which createTools leaves out for the two
// restricted profiles. The metadata mutators add two tools (28), and the file resource tools add
// three to the runtime profile (12).
it.each<[number, SessionToolOptions]>([
  [26, {}],
  [28, { includeSessionMetadataMutators: true }],
  [9, { visibilityProfile: 'runtime' }],
  [12, { visibilityProfile: 'runtime', includeFileResourceTools: true }],
  [2, { visibilityProfile: 'file-query' }],
])('offers %i tools for %o', async (count, options) => {
  const { tools } = await (await connect(options)).listTools()
  expect(tools).toHaveLength(count)
  const restricted = 'visibilityProfile' in options
  // createTools appends the backend tools after the registry's, so spawn_session is looked for
  // among the last two.
  expect(
    tools
      .slice(-2)
      .map(tool => tool.name)
      .includes('spawn_session'),
  ).toBe(!restricted)
  for (const { description, inputSchema } of tools) {
    expect(description).toBeTruthy()
    expect(inputSchema.type).toBe('object')
  }
})

it('tells how agents use apps only in turns that have apps', async () => {
  const describe = async (options: SessionToolOptions) =>
    (await (await connect(options)).listTools()).tools.find(({ name }) => name === 'runnable_agent_create')?.description
  expect(await describe({ hasApps: true })).toContain('app_catalog')
  expect(await describe({})).not.toContain('app_catalog')
})

it('asks the user through whatever was registered after the tools were made', async () => {
  const client = await connect()
  const asked: UserInputRequest[] = []
  mergeSessionScopedToolCallbacks('s1', {
    requestUserInputFn: async request => {
      asked.push(request)
      // The request was sent without ids, so the answer uses the default ones: q1 for the first
      // question and option_2 for Blue.
      return { requestId: request.requestId, answers: [{ questionId: 'q1', selectedOptionIds: ['option_2'] }] }
    },
  })
  const ask = (count: number) => {
    const options = [{ label: 'Red' }, { label: 'Blue', value: '#00f' }]
    const questions = Array.from({ length: count }, () => ({ question: 'Which colour?', options }))
    return client.callTool({ name: 'ask_user', arguments: { questions } })
  }
  // Five questions exceed the schema's maximum of four, so the call fails before the callback runs
  // and asked stays empty.
  expect(await ask(5)).toMatchObject({ isError: true })
  expect(asked).toEqual([])

  const answer = { selectedOptionIds: ['option_2'], selectedOptionLabels: ['Blue'], selectedOptionValues: ['#00f'] }
  expect(await ask(1)).toMatchObject({ structuredContent: { answers: [answer] } })
})

it('tells the model when a session cannot be started', async () => {
  const client = await connect()
  const spawn = () => client.callTool({ name: 'spawn_session', arguments: {} })
  const failure = (text: string) => ({ isError: true, content: [{ type: 'text', text: `Error: ${text}` }] })
  expect(await spawn()).toEqual(failure('spawn_session is not available in this context.'))
  // The same client now reaches the new callback, without its tools being made again.
  mergeSessionScopedToolCallbacks('s1', { spawnSessionFn: () => Promise.reject(new Error('prompt is required')) })
  expect(await spawn()).toEqual(failure('spawn_session failed: prompt is required'))
})
