/*
 * Checks how a pool connects, keeps, replaces and ends tool sources, with real child processes and
 * HTTP servers in place of mocks. Each test gets a fresh workspace, remote server and pool, steers
 * the remote by setting its fields, and then calls sync, whose result lists the slugs that are not
 * connected. Local servers leave their process ids in a file, which shows how many were started
 * and which still live. The log array is shared by the tests, so they have to run one after
 * another.
 */
import { existsSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { z } from 'zod'
import { createToolServer, tool } from '../../../platform/agent-sdk'
import type { McpServerConfig, StdioServerConfig } from '../../../platform/agent-sdk/types'
import { loadSourceConfig, saveSourceConfig } from '../../config/sources/sources'
import { openSourceWorkspace } from '../testing'
import { McpClientPool } from './mcp-client-pool'
import { startRemoteServer } from './testing/remote-server'

/** After a minute a client stops waiting for a silent server by itself. */
const BEFORE_IT_GIVES_UP = { timeout: 50_000 }

let workspace: ReturnType<typeof openSourceWorkspace>
let remote: Awaited<ReturnType<typeof startRemoteServer>>
let pool: McpClientPool
let pidFile: string
const log: string[] = []

beforeEach(async () => {
  workspace = openSourceWorkspace()
  remote = await startRemoteServer()
  pidFile = join(workspace.folder, 'pids')
  log.length = 0
  pool = new McpClientPool({ debug: line => log.push(line), sessionPath: workspace.sessionPath })
})
// The pool goes first, while the remote still answers and the folder with the pid file still
// exists. Stubbed variables are undone here too, so a test that fails halfway leaves none to the
// next.
afterEach(async () => {
  vi.unstubAllEnvs()
  await pool.dispose()
  await remote.stop()
  workspace.remove()
})

const script = join(import.meta.dirname, 'testing/local-server.mjs')
/**
 * Further options end up in the arguments, so they also make the entry differ from a plain
 * local(), which the pool takes as a changed source.
 */
const local = (...options: string[]): StdioServerConfig => ({
  type: 'stdio',
  command: process.execPath,
  args: [script, pidFile, ...options],
})
const web = (headers?: Record<string, string>) => ({ type: 'http' as const, url: remote.url, headers })
const api = () =>
  createToolServer({
    name: 'api_shop',
    tools: [
      tool('api_shop', '', { path: z.string() }, ({ path }) => ({ content: [{ type: 'text', text: `GET ${path}` }] })),
    ],
  })

/**
 * There is no file until the first server has started, hence the empty list. The ids stand one to
 * a line in the order of the starts, so the length counts starts, not living processes.
 */
const startedServers = () => (existsSync(pidFile) ? readFileSync(pidFile, 'utf8').trim().split('\n').map(Number) : [])
const isRunning = (pid: number) => {
  try {
    // The state letter follows the bracket that closes the program's name: "42 (node) S 1" counts
    // as running, "42 (node) Z 1" does not, since a zombie has ended and only waits to be
    // collected. The entry of a process that is gone cannot be read, which gives false. This needs
    // the /proc of Linux.
    return /\) [^Z]/.test(readFileSync(`/proc/${pid}/stat`, 'utf8'))
  } catch {
    return false
  }
}

describe('sync', () => {
  it('connects local, remote and API sources, and reports each that fails with its kind', async () => {
    const denied = await startRemoteServer()
    const gone = await startRemoteServer()
    // One server lives and refuses, the other is stopped so that its address leads nowhere. The
    // two must come out as different kinds of failure, and neither may keep the sources after them
    // from connecting.
    denied.status = 401
    await gone.stop()
    const failed = await pool.sync(
      {
        denied: { type: 'http', url: denied.url },
        gone: { type: 'http', url: gone.url },
        files: local(),
        web: { ...web({ 'X-Key': 'k1' }), type: 'sse' },
      },
      { shop: api() },
    )
    await denied.stop()

    expect(failed).toEqual(['denied', 'gone'])
    expect(failed.map(slug => pool.getConnectionFailure(slug))).toEqual([
      'authentication_rejected',
      'connection_or_tool_discovery_failed',
    ])
    expect(pool.getConnectedSlugs()).toEqual(['files', 'web', 'shop'])
    expect(remote.lastHeaders['x-key']).toBe('k1')
    expect(await pool.callTool('mcp__web__find', {})).toEqual({ content: 'found', isError: false })
    expect(await pool.callTool('mcp__shop__api_shop', { path: '/a' })).toEqual({ content: 'GET /a', isError: false })
    expect(await pool.callTool('mcp__files__read__environment', { names: ['NONE'] })).toMatchObject({ content: '-' })
  })

  // Of the 200,000 characters, "first" takes a little over 150,000 and leaves less than 50,000.
  // "second" and "third" are too long for that, but the search goes on after them, so "small"
  // still gets in.
  it('offers no tool that would leave the model no room, and names it in the log', async () => {
    const description = 'a'.repeat(150_000)
    const inputSchema = { type: 'object' as const }
    remote.tools = ['first', 'second', 'third'].map(name => ({ name, inputSchema, description }))
    remote.tools.push({ name: 'small', inputSchema })
    await pool.sync({ web: web() })
    expect(pool.getTools('web').map(({ name }) => name)).toEqual(['first', 'small'])
    expect(log.at(-1)).toContain('second, third')
  })

  it('tells with each source why it failed, without its secrets, until it works', BEFORE_IT_GIVES_UP, async () => {
    vi.stubEnv('DRELLIS_LOCAL_MCP_ENABLED', 'true')
    const { root } = workspace
    const recording = new McpClientPool({ workspaceRootPath: root })
    const shell = (script: string): StdioServerConfig => ({ type: 'stdio', command: 'sh', args: ['-c', script] })
    const gone = await startRemoteServer()
    await gone.stop()
    remote.status = 401
    // In "crashing" the line with "Error:" wins over the earlier "at start", and the value of KEY
    // is blanked out because it stands in the entry's env. "quiet" writes nothing, so the fixed
    // text for no reason takes the place of a quote. "missing" fails at the spawn itself, before
    // there is any output.
    const faults: Record<string, [entry: McpServerConfig, fault: string]> = {
      missing: [{ type: 'stdio', command: 'no-such-program' }, '找不到程序“no-such-program”，请检查命令，或先安装它'],
      crashing: [
        { ...shell('echo "at start" >&2; echo "Error: bad key $KEY" >&2; exit 1'), env: { KEY: 'sk-12345' } },
        '程序已退出：Error: bad key ***',
      ],
      quiet: [shell('exit 3'), '程序已退出：没有说明原因'],
      denied: [web({ Authorization: 'Bearer wrong' }), '服务器不接受当前的访问凭据'],
      gone: [{ type: 'http', url: gone.url }, '连不上服务器，请检查地址和网络'],
    }
    // The sources must exist on disk before the sync, since the outcome is read back from their
    // saved settings. What gets connected are the entries in faults, not the address saved here.
    for (const slug of Object.keys(faults)) {
      const mcp = { url: remote.url, authType: 'none' } as const
      saveSourceConfig(root, { id: slug, slug, name: slug, enabled: true, provider: 'own', type: 'mcp', mcp })
    }
    const stateOf = (slug: string) => {
      const { connectionStatus, connectionError } = loadSourceConfig(root, slug) ?? expect.fail()
      return [connectionStatus, connectionError]
    }
    await recording.sync(Object.fromEntries(Object.entries(faults).map(([slug, [entry]]) => [slug, entry])))
    for (const [slug, [, fault]] of Object.entries(faults)) expect(stateOf(slug)).toEqual(['failed', fault])

    await recording.dispose()

    // A new conversation knows by that what not to wait for.
    const next = new McpClientPool({ workspaceRootPath: root })
    remote.status = undefined
    let answer = () => {}
    remote.after = new Promise<void>(resolve => {
      answer = resolve
    })
    const unwatched = new McpClientPool({ workspaceRootPath: root, isUnwatched: () => true })
    const late = unwatched.sync({ denied: web() })
    // The remote holds its answer until answer() is called on the next line, so this result can
    // only come from a pool that did not wait for it. The unwatched pool began earlier with the
    // same source and does wait, which is why it ends with no failures.
    expect(await next.sync({ denied: web() })).toEqual(['denied'])
    answer()
    expect(await late).toEqual([])
    await unwatched.dispose()
    await expect.poll(() => stateOf('denied')).toEqual(['connected', undefined])
    await next.dispose()
  })

  it('keeps what is unchanged, with its new tools, and reconnects what changed', async () => {
    await pool.sync({ files: local(), web: web() })
    remote.tools = ['search', 'read', 'list'].map(name => ({ name, inputSchema: { type: 'object' } }))
    remote.pageSize = 1
    await pool.sync({ files: local(), web: web() })
    // Still one start after two syncs: an equal entry keeps its process, although local() builds a
    // new object each time. The tools are listed anew all the same, so "find" is unknown
    // afterwards.
    expect(startedServers()).toHaveLength(1)
    expect(pool.getTools('web').map(({ name }) => name)).toEqual(['search', 'read', 'list'])
    expect((await pool.callTool('mcp__web__find', {})).content).toBe('Unknown MCP proxy tool: mcp__web__find')

    await pool.sync({ files: local('other'), web: web() })
    // A missing id becomes 0, which has no entry in /proc and counts as not running, so a second
    // server that never started fails the check. The old process must already be gone when sync
    // resolves.
    const [first = 0, second = 0] = startedServers()
    expect([first, second].map(isRunning)).toEqual([false, true])
    await pool.sync({})
    expect(pool.getConnectedSlugs()).toEqual([])
    expect(isRunning(second)).toBe(false)
  })

  it('gives up a source whose tools can no longer be listed', async () => {
    await pool.sync({ web: web() })
    remote.tools = undefined
    // The server still runs and only its list fails, so an open connection is not enough to keep a
    // source.
    expect(await pool.sync({ web: web() })).toEqual(['web'])
    expect(pool.isConnected('web')).toBe(false)
    await pool.sync({ web: web() })
    // It goes on in the background where a busy machine takes long.
    await vi.waitFor(() =>
      expect(log.at(-1)).toContain('MCP connection failed health check: MCP error -32603: out of order'),
    )
  })

  it('starts a local server that has died again, within the same change', async () => {
    await pool.sync({ files: local() })
    // Without an id, NaN makes process.kill throw. A 0 would send the signal to the test's own
    // process group. Nothing waits between the kill and the sync, so the pool must cope whether or
    // not it has noticed the death yet.
    process.kill(startedServers()[0] ?? Number.NaN, 'SIGKILL')
    expect(await pool.sync({ files: local() })).toEqual([])
    expect(startedServers().map(isRunning)).toEqual([false, true])
  })

  it('does not wait for a source that failed last time, and takes it when it comes', BEFORE_IT_GIVES_UP, async () => {
    remote.status = 503
    await pool.sync({ web: web() })
    let answer = () => {}
    remote.status = undefined
    remote.after = new Promise<void>(resolve => {
      answer = resolve
    })
    // The web answer is still held back here, so the sync returns without it. Once it comes, "web"
    // stands before "files" although it connected later: the slugs keep the order of the entries.
    expect(await pool.sync({ web: web(), files: local() })).toEqual(['web'])
    answer()
    await expect.poll(() => pool.getConnectedSlugs()).toEqual(['web', 'files'])
  })

  it(
    'gives all silent servers together a few seconds where somebody waits, and a later change none',
    BEFORE_IT_GIVES_UP,
    async () => {
      const silent: StdioServerConfig = { type: 'stdio', command: 'sleep', args: ['600'] }
      const hung = await startRemoteServer()
      hung.after = new Promise(() => {})
      let answer = () => {}
      remote.after = new Promise<void>(resolve => {
        answer = resolve
      })
      const unwatched = new McpClientPool({ isUnwatched: () => true })
      // Starts before the watched sync and gets its answer only after that one has given up on its
      // silent servers. That it still succeeds shows that a pool nobody watches waits longer.
      const late = unwatched.sync({ web: web() })
      const servers = {
        a: silent,
        hung: { type: 'http' as const, url: hung.url },
        files: local(),
        b: silent,
        c: silent,
      }
      const started = performance.now()
      expect(await pool.sync(servers)).toEqual(['a', 'hung', 'b', 'c'])
      const first = performance.now() - started
      answer()
      expect(await late).toEqual([])
      await unwatched.dispose()
      // Four servers stay silent, so waits one after another would add up, while a shared one
      // stays below the limit. The second sync has to take less than half the time of the first,
      // as these sources have already failed once.
      expect(first).toBeLessThan(15_000)
      expect(await pool.sync(servers)).toEqual(['a', 'hung', 'b', 'c'])
      expect(performance.now() - started - first).toBeLessThan(first / 2)
      expect(pool.getConnectedSlugs()).toEqual(['files'])
      await hung.stop()
    },
  )

  it('breaks off servers whose answers have no end', async () => {
    const endless = createServer((_request, response) => {
      response.writeHead(200, { 'content-type': 'application/json' })
      // Each piece is sent when the one before has been written, until a write fails because the
      // client has hung up. With a limit of 8,388,608 bytes, eight pieces make 8,000,000 and pass,
      // and the ninth goes over. "yes" is stopped by another rule: its lines are no messages, and
      // more than 10,000 within a second end the program.
      const more = () => response.write('x'.repeat(1_000_000), error => error ?? more())
      more()
    })
    await new Promise<void>(done => endless.listen(0, '127.0.0.1', done))
    const url = `http://127.0.0.1:${(endless.address() as AddressInfo).port}`
    expect(await pool.sync({ web: { type: 'http', url }, noise: { type: 'stdio', command: 'yes' } })).toHaveLength(2)
    await expect.poll(() => log.filter(line => /too long|Connection closed/.test(line))).toHaveLength(2)
    endless.close()
  })

  it('takes each tool by itself, however loosely the server describes it', async () => {
    const loose = [
      { name: 'bare' },
      { name: 'empty', inputSchema: {}, description: 7, annotations: 'none' },
      { name: 'choice', inputSchema: { anyOf: [{ properties: { id: { type: 'string' } } }] } },
      { name: 'nullable', inputSchema: { type: ['object', 'null'], properties: { a: {} }, required: 'a' } },
      { name: 'job', inputSchema: { type: 'object' }, execution: { taskSupport: 'required' } },
      { inputSchema: { type: 'object' } },
      null,
    ]
    // The cast is needed because the list breaks the declared type on purpose. The entry without a
    // name, the null and the tool that requires task support are dropped, while the other four get
    // an input schema of type "object". None of this makes the source fail.
    remote.tools = loose as typeof remote.tools
    expect(await pool.sync({ web: web() })).toEqual([])
    expect(pool.getTools('web').map(({ name, inputSchema }) => [name, inputSchema.type])).toEqual(
      ['bare', 'empty', 'choice', 'nullable'].map(name => [name, 'object']),
    )
  })

  it('has a refused token renewed once, and connects and calls with the new one', async () => {
    // Each renewal takes the next token: "second" for the first sync, "third" for the call after
    // the change. After that the list is empty, and another renewal would give "Bearer undefined",
    // which the server refuses as well.
    const tokens = ['second', 'third']
    const renewing = new McpClientPool({
      renewEntry: async () => web({ Authorization: `Bearer ${tokens.shift()}` }),
    })
    remote.token = 'second'
    expect(await renewing.sync({ web: web({ Authorization: 'Bearer first' }) })).toEqual([])
    // A call that still runs goes on.
    const { result } = remote
    let finish = (_: Record<string, unknown>) => {}
    remote.result = new Promise(resolve => {
      finish = resolve
    })
    const long = renewing.callTool('mcp__web__find', {})
    // The long call must have reached the server before result and token change, or it would get
    // the new result or be refused itself. It has to end on the old connection with "late", while
    // the second call is already served with the new token.
    await expect.poll(() => remote.calls).toBe(1)
    remote.result = result
    remote.token = 'third'
    expect(await renewing.callTool('mcp__web__find', {})).toMatchObject({ content: 'found' })
    finish({ content: [{ type: 'text', text: 'late' }] })
    expect(await long).toEqual({ content: 'late', isError: false })
    expect(await renewing.sync({ web: web({ Authorization: 'Bearer third' }) })).toEqual([])
    remote.token = 'none'
    expect(await renewing.sync({ web: web({ Authorization: 'Bearer third' }) })).toEqual(['web'])
    expect(renewing.getConnectionFailure('web')).toBe('authentication_rejected')
    await renewing.dispose()
  })

  it('leaves out local servers where they are not allowed', async () => {
    vi.stubEnv('DRELLIS_LOCAL_MCP_ENABLED', 'false')
    const restricted = new McpClientPool({ workspaceRootPath: workspace.root })
    // A source that is not allowed is no failure: it is missing from the result, has no failure
    // kind, and its program is never started.
    expect(await restricted.sync({ files: local() })).toEqual([])
    expect([restricted.isConnected('files'), restricted.getConnectionFailure('files')]).toEqual([false, undefined])
    expect(startedServers()).toEqual([])
  })
})

describe('the processes of local servers', () => {
  it('are started once by overlapping changes and all end with the pool, even behind a script', async () => {
    const behindScript: StdioServerConfig = {
      type: 'stdio',
      command: 'sh',
      args: ['-c', `"${process.execPath}" "${script}" "${pidFile}" stay; true`],
    }
    await Promise.all([pool.sync({ a: behindScript }), pool.sync({ a: behindScript, b: local() })])
    expect(startedServers().map(isRunning)).toEqual([true, true])
    await pool.dispose()
    expect(startedServers().map(isRunning)).toEqual([false, false])
    // A pool that has been disposed of reports nothing and starts nothing: the file still holds
    // the two ids from before.
    expect(await pool.sync({ a: behindScript })).toEqual([])
    expect(startedServers()).toHaveLength(2)
  })

  it('do not hold up the end of the pool while they are silent', BEFORE_IT_GIVES_UP, async () => {
    const silent: StdioServerConfig = {
      type: 'stdio',
      command: 'sh',
      args: ['-c', `echo $$ > "${pidFile}"; sleep 600`],
    }
    const connecting = pool.sync({ silent, b: local() })
    // Disposing earlier could come before there are any processes to end. The sync under way must
    // still resolve, with both slugs as not connected, rather than hang on the silent one.
    await vi.waitFor(() => expect(startedServers()).toHaveLength(2))
    await pool.dispose()
    expect(await connecting).toEqual(['silent', 'b'])
    expect(startedServers().map(isRunning)).toEqual([false, false])
  })

  it("see the application's environment without its keys, and their own settings", async () => {
    vi.stubEnv('OPENAI_API_KEY', 'secret')
    vi.stubEnv('GH_TOKEN', 'secret')
    vi.stubEnv('SOME_SETTING', 'on')
    // The stubs have to be in place by now, because the environment is put together when the
    // process starts. The source's own env is laid over what was withheld, so GH_TOKEN arrives as
    // "own", while OPENAI_API_KEY is unset and shows as "-".
    await pool.sync({ files: { ...local(), env: { GH_TOKEN: 'own' } } })
    const names = ['OPENAI_API_KEY', 'GH_TOKEN', 'SOME_SETTING']
    expect((await pool.callTool('mcp__files__read__environment', { names })).content).toBe('-\nown\non')
  })
})

describe('a tool result', () => {
  // 8 bytes and 92 more make the 100 that the last case expects as "100 B".
  const png = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.alloc(92)])
  const picture = { type: 'image', mimeType: 'image/png', data: png.toString('base64') }

  // Text that is no string is shown as JSON, and a result without content as the JSON of the whole
  // result. An overlong text gives way to a note, which in a failed result ends with a piece of
  // the text and three dots.
  it.each([
    { content: [{ type: 'text', text: { a: 1 } }, { type: 'text' }], text: /^\{\n {2}"a": 1\n\}$/ },
    { content: [], text: /^\{"_meta":\{\},"content":\[\]\}$/ },
    { content: [{ type: 'text', text: 'x'.repeat(60_001) }], text: /^\[Response too large .*saved to: \//s },
    {
      content: [{ type: 'text', text: 'x'.repeat(60_001) }],
      isError: true,
      text: /^\[Response too large .*x{2000}\.{3}$/s,
    },
    { content: [{ type: 'text', text: '' }], isError: true, text: /^The tool failed/ },
    { content: [{ type: 'text', text: '\u001b[31mX\u001b[0m' }], text: /X/ },
    {
      content: [{ type: 'image', mimeType: 'image/svg+xml', data: Buffer.from('<svg/>').toString('base64') }],
      text: /^\[Image saved: .*\.svg /,
    },
    { content: [{ type: 'text', text: 'One' }, picture], text: /^One\n\[Image saved: .*\.png \(100 B\)\]$/ },
  ])('becomes a text that the agent can read: $text', async ({ content, isError = false, text }) => {
    // JSON leaves out a key that is undefined. With false it would stay, and the case with empty
    // content would not match its exact text.
    remote.result = { content, isError: isError || undefined, _meta: {} }
    await pool.sync({ web: web() })
    const answer = await pool.callTool('mcp__web__find', {})
    expect(answer.content).toMatch(text)
    expect(answer.isError).toBe(isError)
    // Only the case with the PNG names such a path, so the others skip the comparison of the saved
    // bytes.
    const path = /saved: (.*\.png)/.exec(answer.content)?.[1]
    if (path) expect(readFileSync(path)).toEqual(png)
  })

  it('fails when its stream is lost, though the server lives', async () => {
    await pool.sync({ web: web() })
    remote.cutsCalls = true
    expect((await pool.callTool('mcp__web__find', {})).content).toContain('The connection to the server was lost')
  })

  it('is not asked for twice, whatever code the tool fails with', async () => {
    await pool.sync({ web: web() })
    const failure = Promise.reject(Object.assign(new Error('No such session'), { code: 404 }))
    // The promise is rejected before the server takes it up. Without a handler, Node would report
    // an unhandled rejection and the run would fail.
    failure.catch(() => {})
    remote.result = failure
    expect((await pool.callTool('mcp__web__find', {})).content).toContain('No such session')
    // A 404 can also mean a lost session, after which a message may be sent again. Here it comes
    // from the tool itself, which has already run, so there must be one call only.
    expect(remote.calls).toBe(1)
  })

  it('comes from a local server that chats meanwhile', async () => {
    await pool.sync({ files: local('chat') })
    expect(await pool.callTool('mcp__files__read__environment', { names: ['NONE'] })).toMatchObject({ content: '-' })
  })

  it('tells when the call failed', async () => {
    await pool.sync({ web: web() })
    remote.status = 500
    const { content, ...rest } = await pool.callTool('mcp__web__find', {})
    // The error does not reach the caller as an exception but as a result, which also names the
    // source.
    expect(content).toMatch(/^MCP tool "find" \(source: web\) failed: /)
    expect(rest).toEqual({ isError: true, sourceSlug: 'web' })
  })
})
