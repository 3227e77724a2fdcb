/*
 * Runs the proxy tool servers end to end: a test agent program asks a scripted model, the model
 * calls tools, and the calls pass through a real client pool to servers on this machine. Each test
 * fills the pool with `sync` first and then either asks the program or calls the pool directly.
 * The program, workspace, pool and list of child processes are shared variables, renewed or
 * emptied around each test. The last group runs the protocol's reference server over stdio, HTTP
 * and SSE, and also kills it to see how the pool copes.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { startTestProgram, type TestProgram } from '../../../platform/agent-program/testing/test-program'
import { AbortError } from '../../../platform/agent-sdk'
import type { McpServerConfig, QueryOptions } from '../../../platform/agent-sdk/types'
import { McpClientPool } from '../../sources/mcp/mcp-client-pool'
import { freePort } from '../../sources/mcp/testing/free-port'
import { startRemoteServer } from '../../sources/mcp/testing/remote-server'
import { createApiServer } from '../../sources/servers/api-tool'
import { openSourceWorkspace } from '../../sources/testing'
import { createSourceProxyServers } from './source-proxy-servers'

let program: TestProgram
let workspace: ReturnType<typeof openSourceWorkspace>
let pool: McpClientPool
const children: ChildProcess[] = []
beforeEach(async () => {
  program = await startTestProgram()
  workspace = openSourceWorkspace()
  pool = new McpClientPool({ sessionPath: workspace.sessionPath })
})
afterEach(async () => {
  await pool.dispose()
  // `splice(0)` empties the list as it kills, so `children[0]` in the next test is that test's own
  // first process.
  for (const child of children.splice(0)) child.kill('SIGKILL')
  await program.close()
  workspace.remove()
  // Comes last so that a failed expectation can't keep the processes and the workspace from being
  // cleaned up.
  expect(program.model.refusals).toEqual([])
})

/**
 * The proxy servers are built from the pool at the moment of the call, so a test has to sync its
 * sources before it asks. Every tool use is allowed with its input unchanged.
 */
const ask = (options?: Partial<QueryOptions>) =>
  program.ask('Go.', {
    mcpServers: createSourceProxyServers(pool),
    canUseTool: async (_, updatedInput) => ({ behavior: 'allow', updatedInput }),
    ...options,
  })

it("offers a server's schema as it is, under legal names, and calls the server by its own", async () => {
  const remote = await startRemoteServer()
  // These two properties are expected to reach the model unaltered, including the type list and
  // the `$ref`.
  const kept = { limit: { type: ['integer', 'null'], maximum: 50, default: 10 }, where: { $ref: '#/$defs/where' } }
  const inputSchema = {
    type: 'object' as const,
    properties: { ...kept, 城市: { type: 'string', description: 'Where' } },
    required: ['城市'],
    $defs: { where: { type: 'object', properties: { $filter: { type: 'string' } } } },
    anyOf: [{ properties: { id: { type: 'string' } } }],
  }
  // `a.b` and `a_b` would fall together if the dot merely became an underscore, and 128 letters
  // are over the limit of 64 that is checked below. Five tools in the request show that none was
  // lost.
  remote.tools = ['查询', '删除', 'a.b', 'a_b', 'x'.repeat(128)].map(name => ({ name, inputSchema }))
  await pool.sync({ names: { type: 'http', url: remote.url } })
  // The reply is a function because the offered names are only known once the request arrives.
  // Index 1 is the tool that the server itself calls 删除.
  program.model.reply(
    ({ toolNames }) => ({ tools: [{ name: toolNames[1] ?? '', input: { param_2: '上海', where: { param_1: 'a' } } }] }),
    'Done.',
  )
  await ask()
  await remote.stop()
  const tools = program.model.requests[0]?.body.tools
  expect(tools).toHaveLength(5)
  expect(tools?.filter(({ name }) => name.length > 64)).toEqual([])
  // 城市 is offered as `param_2`, in `required` too, and its own name moves into the description.
  // `id` comes from the `anyOf` branch, which is itself gone from the top level.
  expect(tools?.[1]).toMatchObject({
    description: expect.stringContaining('删除'),
    input_schema: { properties: { ...kept, id: {}, param_2: { description: '城市: Where' } }, required: ['param_2'] },
  })
  expect(tools?.[1]?.input_schema).not.toHaveProperty('anyOf')
  // The server sees its own names again, also inside the nested object: `param_1` has become
  // `$filter`.
  expect(remote.lastCall).toMatchObject({ name: '删除', arguments: { 城市: '上海', where: { $filter: 'a' } } })
})

it('ends the request of an API source at a stop', async () => {
  const api = createServer().listen(0, '127.0.0.1')
  await once(api, 'listening')
  const baseUrl = `http://127.0.0.1:${(api.address() as AddressInfo).port}`
  await pool.sync({}, { shop: createApiServer({ name: 'shop', baseUrl, documentation: '' }, '') })
  program.model.reply({ tools: [{ name: 'mcp__shop__api_shop', input: { path: '/', method: 'GET' } }] })
  const abortController = new AbortController()
  // The expectation is attached before the abort, so the rejection has a handler when it comes.
  // Awaiting it here would hang, as nothing has been stopped yet.
  const stopped = expect(ask({ abortController })).rejects.toThrow(AbortError)
  // The server never answers, which keeps the request open until the stop. The second argument of
  // the event is the response, whose closing shows that the connection was really ended.
  const [, response] = await once(api, 'request')
  abortController.abort('user_stop')
  await Promise.all([once(response, 'close'), stopped])
  api.close()
})

describe("the protocol's reference server", () => {
  const script = join(
    import.meta.dirname,
    '../../../node_modules/@modelcontextprotocol/server-everything/dist/index.js',
  )

  // For stdio it only describes the command and starts nothing itself. For the other two it spawns
  // the server and returns once the port answers; `usedPort` brings a server back at an earlier
  // address.
  async function start(type: 'stdio' | 'http' | 'sse', usedPort?: number): Promise<McpServerConfig> {
    if (type === 'stdio') return { type, command: process.execPath, args: [script, 'stdio'] }
    const port = usedPort ?? (await freePort())
    const child = spawn(process.execPath, [script, type === 'sse' ? 'sse' : 'streamableHttp'], {
      env: { PORT: String(port) },
      stdio: 'ignore',
    })
    children.push(child)
    const origin = `http://127.0.0.1:${port}`
    // `fetch` rejects while nobody listens and resolves with any status, so even a 404 counts as
    // ready.
    await expect.poll(() => fetch(origin)).toBeDefined()
    return { type, url: `${origin}/${type === 'sse' ? 'sse' : 'mcp'}` }
  }

  // Arguments by tool name; a tool that isn't listed is called with an empty object.
  const INPUTS: Record<string, Record<string, unknown>> = {
    echo: { message: '你好' },
    'get-annotated-message': { messageType: 'success', includeImage: true },
    'get-structured-content': { location: 'Chicago' },
    'get-sum': { a: 1, b: 2 },
    'gzip-file-as-resource': { data: 'data:text/plain,hello', outputType: 'resource' },
    'trigger-long-running-operation': { duration: 0.1, steps: 1 },
  }

  it.each(['stdio', 'http', 'sse'] as const)('answers with every tool over %s', async type => {
    expect(await pool.sync({ all: await start(type) })).toEqual([])
    const tools = pool.getTools('all').filter(({ execution }) => execution?.taskSupport !== 'required')
    // Without this an empty tool list would pass, since the comparison of results below would set
    // two empty lists side by side.
    expect(tools.length).toBeGreaterThanOrEqual(12)
    program.model.reply(
      { tools: tools.map(({ name }) => ({ name: `mcp__all__${name}`, input: INPUTS[name] ?? {} })) },
      'Done.',
    )
    await ask()
    // The second request carries the results of the tools that the first reply called.
    const request = program.model.requests[1]
    // Gives `false` for a success and the content for an error, so a failing test prints what the
    // tool said.
    expect(request?.toolResults.map(({ is_error, content }) => is_error && content)).toEqual(tools.map(() => false))
    // One of the tools tells the environment, which has no place in a test's report.
    const told = request?.lastText.replace(/^ +".*\n/gm, '')
    for (const part of [
      /Echo: 你好/,
      /\[Image saved: /,
      /\[Link: .*demo:\/\//,
      /\[Resource: demo:.*\n\w/,
      /\[Resource saved: /,
    ]) {
      expect(told).toMatch(part)
    }
  })

  it.each(['http', 'sse'] as const)('is found again after its restart, within the turn, over %s', async type => {
    const server = await start(type)
    expect(await pool.sync({ all: server })).toEqual([])
    const [child] = children
    child?.kill('SIGKILL')
    // The old process must be gone before the new one can take its port.
    if (child) await once(child, 'exit')
    await start(type, 'url' in server ? Number(new URL(server.url).port) : undefined)
    // Both calls start before either is awaited, so they meet the lost connection together. There
    // is no second `sync`.
    const calls = ['a', 'b'].map(message => pool.callTool('mcp__all__echo', { message }))
    expect(await Promise.all(calls)).toMatchObject([{ content: 'Echo: a' }, { content: 'Echo: b' }])
  })

  it.each(['http', 'sse'] as const)('fails the open call when it dies, over %s', async type => {
    expect(await pool.sync({ all: await start(type) })).toEqual([])
    const call = pool.callTool('mcp__all__trigger-long-running-operation', { duration: 600, steps: 6_000 })
    // Once this later call has been answered, the long one is taken to be under way when the
    // process is killed.
    await pool.callTool('mcp__all__echo', { message: 'The call before this one has begun' })
    children[0]?.kill('SIGKILL')
    // The open call has to resolve with an error result; a rejection would fail the test.
    expect(await call).toMatchObject({ isError: true })
  })
})
