/*
 * Runs handleSourceTest against a temporary workspace and a small HTTP server on the loopback
 * address; the check of remote MCP servers is replaced by a mock. A test saves a source, adds a
 * credential where it needs one, runs the tool through test(), and compares the report and the
 * connection status that was written back. The workspace is new for each test, while the HTTP
 * server and the record of its last request are shared, so a test must read that record right
 * after its own run.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import type { ApiSourceConfig, FolderSourceConfig, McpSourceConfig } from '../../../common/sources/source-types'
import { loadSource, loadSourceConfig, saveSourceConfigSecure } from '../../config/sources/sources'
import { getSourceCredentialManager } from '../../sources/credentials/source-credential-manager'
import { openSourceWorkspace } from '../../sources/testing'
import { checkRemoteServer } from '../remote-server-check'
import { textOf, toolContextOfTest } from '../testing'
import { handleSourceTest } from './source-test'

// Vitest moves this call above the imports, so the code under test gets the mock too. It returns
// undefined until a test gives it a result.
vi.mock(import('../remote-server-check'), () => ({ checkRemoteServer: vi.fn() }))

/** Answers with the status that the path names. "Only GET" refuses everything else. */
const api = createServer(({ method, url = '', headers }, response) => {
  // Node hands over header names in lower case, which is why the rows below expect names such as
  // "x-api-key".
  lastRequest = { method, url, headers }
  // The status is read from the three characters after the slash, so "/404" gives 404 and
  // "/200?a=1" still gives 200.
  const status = url.startsWith('/only-get') ? (method === 'GET' ? 200 : 405) : Number(url.slice(1, 4))
  response.writeHead(status).end()
})
/**
 * The handler above assigns this only when a request arrives, which is after the declaration has
 * run.
 */
let lastRequest: { method?: string; url: string; headers: Record<string, unknown> }
let address: string

beforeAll(async () => {
  // Port 0 lets the system pick a free port, so the address is known only once the server listens.
  await new Promise<void>(resolve => api.listen(0, '127.0.0.1', resolve))
  address = `http://127.0.0.1:${(api.address() as AddressInfo).port}`
})
afterAll(() => {
  // Connections that a client keeps alive would otherwise hold up the closing of the server.
  api.closeAllConnections()
  api.close()
})

let workspace: ReturnType<typeof openSourceWorkspace>
beforeEach(() => {
  workspace = openSourceWorkspace()
})
afterEach(() => workspace.remove())

/**
 * The defaults include an icon and a tagline, so a test names just the fields that it is about.
 * The spread comes last so that it can replace them.
 */
const save = (config: Partial<FolderSourceConfig>) =>
  saveSourceConfigSecure(workspace.root, {
    id: 'shop_1',
    name: 'Shop',
    slug: 'shop',
    enabled: true,
    provider: 'shop',
    type: 'api',
    icon: '🚀',
    tagline: 'Orders',
    ...config,
  })
/**
 * A full URL is taken as it stands, which lets a test aim at a port where the server isn't
 * listening. A path is put behind the server's address, which is read at the time of the call
 * because beforeAll sets it.
 */
const apiSource = (path: string, fields: Partial<ApiSourceConfig> = {}, config: Partial<FolderSourceConfig> = {}) =>
  save({ api: { baseUrl: path.startsWith('http') ? path : address + path, authType: 'none', ...fields }, ...config })

/**
 * Save the source first: without it this does nothing, and the test would run without a
 * credential. The value is a plain key, or JSON where a user name or several headers belong to it.
 */
async function saveCredential(value: string, expiresAt?: number) {
  const source = loadSource(workspace.root, 'shop')
  if (source) await getSourceCredentialManager().save(source, { value, expiresAt })
}

/**
 * Status and error come from the saved config, not from the answer, so the tests also see whether
 * the result was stored. They are those of "shop" whichever slug is tested, and undefined when
 * that source doesn't exist.
 */
async function test(sourceSlug = 'shop') {
  const result = await handleSourceTest(toolContextOfTest({ workspacePath: workspace.root }), { sourceSlug })
  const { connectionStatus: status, connectionError: error } = loadSourceConfig(workspace.root, 'shop') ?? {}
  return { text: textOf(result), isError: result.isError, status, error }
}

describe('the report', () => {
  it('covers a source that an agent set up in the workspace', async () => {
    const folder = join(workspace.root, '.ai/sources/shop')
    mkdirSync(folder, { recursive: true })
    // The type is missing here but present in the stored config, so the schema error can only come
    // from the file.
    writeFileSync(join(folder, 'config.json'), '{"slug":"shop","name":"Shop"}')
    // 49 words of four letters with a space each make 245 bytes, one word short of what avoids the
    // hint.
    writeFileSync(join(folder, 'guide.md'), 'word '.repeat(49))
    // The SVG is written first, yet the report must name the PNG.
    for (const format of ['svg', 'png']) writeFileSync(join(folder, `icon.${format}`), '')
    // 101 characters is the shortest tagline that gets the hint about length.
    await apiSource('/200', {}, { tagline: 'x'.repeat(101) })
    expect((await test()).text).toBe(`## Schema Validation
✗ Config schema invalid:
  - Missing required field: type

## Icon Status
✓ Icon file exists (PNG)

## Completeness Check
✓ guide.md exists (49 words, 245 bytes)
  ℹ Guide is short - consider adding more context
✓ Tagline: "${'x'.repeat(101)}"
  ℹ Tagline is long - consider shortening to < 100 chars
✓ Name: "Shop"

## Connection Test
✓ API endpoint reachable (${address}/200)

## Authentication
ℹ Source does not require authentication

_Config updated with test results._

---
**Result: ✗ Validation failed with errors**`)
  })

  it('covers one that only the store has', async () => {
    await apiSource('/200', {}, { slug: 'shop' })
    // Exactly 50 words, so the hint about a short guide must not appear.
    workspace.store.saveGuide(workspace.root, 'shop', 'word '.repeat(50))
    const { text, isError } = await test()
    expect(text).toMatch(/✓ Config schema valid\n\n.*\n✓ Emoji icon configured: 🚀\n\n.*\n✓ guide.md exists \(50 words/)
    expect(text).toMatch(/\*\*Result: ✓ Validation passed\*\*$/)
    expect(isError).toBe(false)
  })

  it('tells apart what is missing', async () => {
    expect((await test()).text).toBe("[ERROR] Source 'shop' not found in workspace.")
    expect((await test('My shop!')).text).toBe("[ERROR] Source 'My shop!' not found in workspace.")
    // A folder without a stored source is enough to change the message from "not found" to "failed
    // to load".
    mkdirSync(join(workspace.root, '.ai/sources/shop'), { recursive: true })
    expect((await test()).text).toBe("[ERROR] Failed to load source config for 'shop'.")
  })

  it.each([
    ['7', '✓ Emoji icon configured: 7'],
    ['https://a.test/i.png', 'ℹ Icon URL configured but download not available: https://a.test/i.png\n⚠ No icon'],
  ])('looks at the icon %s', async (icon, text) => {
    await apiSource('/200', {}, { icon })
    expect((await test()).text).toContain(`## Icon Status\n${text}`)
  })
})

describe('an API without credentials', () => {
  // Any answer that asks for a sign-in shows that the API is there, so 401 counts as connected,
  // while 404 and 500 count as disconnected. The last row aims at a port where no server is
  // expected, so that the request itself fails, which is an error.
  it.each([
    ['/200', 'connected', '✓ API endpoint reachable ('],
    ['/only-get', 'connected', '✓ API endpoint reachable ('],
    ['/401', 'connected', '⚠ API returned 401 (authentication required)\n  Authenticate the source'],
    ['/404', 'disconnected', '⚠ API returned 404 (endpoint not found)\n  Consider adding testEndpoint'],
    ['/500', 'disconnected', '⚠ API returned 500\n'],
    ['http://127.0.0.1:1', 'error', '✗ Cannot reach API endpoint (http://127.0.0.1:1)\n  Check if'],
  ])('is asked for an answer: %s', async (path, status, text) => {
    await apiSource(path)
    expect(await test()).toMatchObject({ status, text: expect.stringContaining(`## Connection Test\n${text}`) })
  })
})

describe('an API with credentials', () => {
  // HTTP basic authentication sends the user name and password joined by a colon, in Base64.
  const basic = Buffer.from('ada:pw').toString('base64')

  // Each row holds the API's fields, the saved credential and the part of the request that must
  // result. The credential replaces the default X-API-Key header "old", while the other default
  // header stays. In the query the key follows the parameters of the test path, and its "&"
  // becomes "%26", so that "k&y" remains one value.
  it.each<[Partial<ApiSourceConfig>, string, object]>([
    [{ authType: 'bearer' }, 'key', { headers: { authorization: 'Bearer key' } }],
    [{ authType: 'basic' }, '{"username":"ada","password":"pw"}', { headers: { authorization: `Basic ${basic}` } }],
    [
      { authType: 'header', defaultHeaders: { A: '1', 'X-API-Key': 'old' } },
      'key',
      { headers: { 'x-api-key': 'key', a: '1' } },
    ],
    [{ authType: 'header', headerNames: ['A', 'B'] }, '{"A":"1","B":""}', { headers: { a: '1' } }],
    [{ authType: 'query', testEndpoint: { method: 'POST', path: '?a=1' } }, 'k&y', { url: '/200?a=1&api_key=k%26y' }],
  ])('is asked with them: %j', async (fields, credential, request) => {
    await apiSource('/200', fields, { isAuthenticated: true })
    await saveCredential(credential)
    const { text, status } = await test()
    expect(text).toContain('✓ API connection successful (authenticated)\n  Status: 200')
    // Only the named parts are compared, so the request may carry further headers. Without a
    // testEndpoint it has to be a GET.
    expect(lastRequest).toMatchObject({ method: fields.testEndpoint?.method ?? 'GET', ...request })
    expect(status).toBe('connected')
  })

  it('fails when it refuses them', async () => {
    await apiSource('/403', { authType: 'bearer' }, { isAuthenticated: true })
    await saveCredential('key')
    // With a credential a refusal is an error for the whole tool, unlike the 401 above, where none
    // was set up.
    expect(await test()).toMatchObject({ isError: true, status: 'error', error: 'Auth failed: 403' })
  })

  it('never shows them', async () => {
    await apiSource('/200', { authType: 'bearer' }, { isAuthenticated: true })
    // A line break inside a header value is invalid, so the request can't be made, and the error
    // text of the runtime may quote the value.
    await saveCredential('secret\nkey\n')
    const { text, error } = await test()
    expect(text).toContain('✗ Connection failed: ')
    // Looks at the report and at the saved error, since either could carry the credential on.
    expect(text + error).not.toMatch(/secret|key/)
  })

  it('needs no new sign-in because the login server is out of order', async () => {
    // The token address answers 500, so the refresh fails for a reason that has nothing to do with
    // the credential.
    const oauth = { authorizationUrl: address, tokenUrl: `${address}/500`, clientId: 'c' }
    await apiSource('/200', { authType: 'oauth', oauth }, { isAuthenticated: true })
    const source = loadSource(workspace.root, 'shop')
    // An expiry time of 1 is long past, so the old token can't be used and a refresh has to be
    // tried.
    const expired = { value: 'old', refreshToken: 'r', expiresAt: 1 }
    if (source) await getSourceCredentialManager().save(source, expired)
    expect((await test()).text).toContain('⚠ Credential check failed; authentication is unknown')
    // The source stays signed in although the refresh failed, and the time of the test is noted
    // all the same.
    expect(loadSourceConfig(workspace.root, 'shop')).toMatchObject({
      isAuthenticated: true,
      lastTestedAt: expect.any(Number),
    })
  })
})

describe('an MCP server', () => {
  const mcpSource = (mcp: McpSourceConfig, config: Partial<FolderSourceConfig> = {}) =>
    save({ type: 'mcp', mcp, ...config })

  it('that is a program gets its secret variables', async () => {
    const program = join(import.meta.dirname, '../../sources/mcp/testing/local-server.mjs')
    // The file for its process id is named by a variable: without that the server doesn't start.
    const args = ['-c', `exec '${process.execPath}' '${program}' "$PID_FILE"`]
    const env = { PID_FILE: join(workspace.folder, 'pid') }
    await mcpSource({ transport: 'stdio', command: 'sh', args, env })
    const { text, status } = await test()
    expect(text).toContain('✓ MCP server started successfully\n  Tools available: 1\n  Tools: read__environment\n')
    expect(status).toBe('connected')
  })

  it('that is remote gets the headers of its source, and may ask for a sign-in', async () => {
    const mcp = { url: 'https://mcp.test', authType: 'oauth', headers: { A: '1' }, headerNames: ['B'] } as const
    // The constant keeps "oauth" as a literal type but also makes its list readonly, so a fresh
    // array takes the list's place.
    await mcpSource({ ...mcp, headerNames: ['B'] }, { isAuthenticated: true })
    // Header B exists only in the credential and A only in the config; the call expected below
    // needs both merged.
    await saveCredential('{"B":"2"}')
    vi.mocked(checkRemoteServer).mockResolvedValue({ success: false, errorType: 'needs-auth' })
    const { text, status } = await test()
    expect(checkRemoteServer).toHaveBeenCalledWith({ mcpUrl: 'https://mcp.test', mcpHeaders: { A: '1', B: '2' } })
    expect(text).toContain('⚠ MCP server requires authentication\n  Use source_oauth_trigger to authenticate')
    // A server that asks for a sign-in has answered, so it counts as connected.
    expect(status).toBe('connected')
  })
})
