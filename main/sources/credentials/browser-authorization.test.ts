/*
 * Takes sources through whole sign-ins and renewals, with a local server in the part of the
 * providers and an installed browser that keeps the pages it was shown. A test arranges what the
 * server demands or answers, calls the manager, and then looks at the result, the stored
 * credential and the requests that the server has received. The server is shared by all tests and
 * reset after each; workspace, browser and manager are made anew.
 */
import { createServer, type Server } from 'node:http'
import { afterAll, afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { CreateSourceInput, LoadedSource } from '../../../common/sources/source-types'
import { createSource, loadSource, loadSourceConfig } from '../../config/sources/sources'
import { DrellisOAuth } from '../oauth/mcp-oauth'
import { installBrowser } from '../oauth/testing'
import { openSourceWorkspace } from '../testing'
import { SourceCredentialManager } from './source-credential-manager'

/**
 * Hoisted code runs before the static imports, so the providers listen before the OAuth modules
 * are loaded. For the same reason the helper has to be imported in here.
 */
const server = await vi.hoisted(async () => {
  const { startProviders } = await import('../oauth/testing')
  return startProviders()
})
afterAll(() => server.close())

/**
 * The ports 8914 to 8924, the same range that the error text below names.
 */
const MCP_PORTS = Array.from({ length: 11 }, (_, index) => 8914 + index)

let workspace: ReturnType<typeof openSourceWorkspace>
let browser: ReturnType<typeof installBrowser>
let manager: SourceCredentialManager
beforeEach(() => {
  workspace = openSourceWorkspace()
  browser = installBrowser()
  manager = new SourceCredentialManager()
})
// Tests read the first request to an endpoint, or expect none at all, so nothing may be left over
// from the test before.
afterEach(() => {
  server.reset()
  workspace.remove()
})

/**
 * The input may replace the provider and the type. The name stays 'Notes' unless a test changes
 * it, which gives the slug 'notes' by which the tests read the configuration back.
 */
async function add(input: Partial<CreateSourceInput>): Promise<LoadedSource> {
  const { slug } = await createSource(workspace.root, { name: 'Notes', provider: 'notes', type: 'mcp', ...input })
  return loadSource(workspace.root, slug) as LoadedSource
}
const mcp = { mcp: { url: `${server.url}/mcp`, authType: 'oauth' } } as const
/**
 * The base URL belongs to none of the providers, so no service can be inferred from it. A test has
 * to name the service or the scopes, except for Slack, which has a default.
 */
const rest = (provider: string, api: Partial<NonNullable<CreateSourceInput['api']>> = {}) =>
  ({ provider, type: 'api', api: { baseUrl: 'https://api.example.com', authType: 'bearer', ...api } }) as const

/** How many ports this process listens on. With no callback server left, that is the authorization server's only. */
const listeningServers = (): number =>
  process.getActiveResourcesInfo().filter(resource => resource === 'TCPServerWrap').length

/** A closed server lets go of its port a moment later. */
const onlyServer = () => vi.waitFor(() => expect(listeningServers()).toBe(1))

describe('an MCP server', () => {
  it('is discovered, registered with and authorized', async () => {
    const source = await add(mcp)
    expect(await manager.authenticate(source)).toEqual({ success: true })
    expect(await manager.load(source)).toMatchObject({
      value: expect.stringContaining('access-'),
      refreshToken: expect.stringContaining('refresh-'),
      clientId: 'registered-client',
      tokenType: 'Bearer',
    })
    expect(loadSourceConfig(workspace.root, 'notes')).toMatchObject({
      isAuthenticated: true,
      connectionStatus: 'connected',
    })
    const [registration] = server.requestsTo('register')
    const [authorization] = server.requestsTo('authorize')
    // The callback port is chosen at run time, so the address that was registered must be the very
    // one that the browser is sent with.
    expect(JSON.parse(registration?.body ?? '').redirect_uris).toEqual([authorization?.fields.redirect_uri])
    expect(authorization?.fields.prompt).toBe('login')
    expect(browser.pages[0]).toContain('Authorization successful')
  })

  it.each([
    ['a scope', { scope: 'notes' }],
    ['its own name for what the token is for', { resource: `${server.url}/` }],
    ['the secret that it has issued, as a header', { clientAuth: 'client_secret_basic' }],
    ['the secret that it has issued, as a field', { clientAuth: 'client_secret_post' }],
  ] as const)('gets %s, at the sign-in and at the renewal', async (_case, demands) => {
    server.demand(demands)
    const source = await add(mcp)
    expect(await manager.authenticate(source)).toEqual({ success: true })
    // Whatever the source names by then, its secrets go to the server that they came from.
    const elsewhere = { authorization_endpoint: `${server.url}/authorize`, token_endpoint: `${server.url}/renew` }
    // Discovery would now lead to `/renew`. The renewal must stay with the token endpoint that was
    // stored at the sign-in.
    server.answerWith({ metadata: { body: elsewhere } })
    expect(await manager.refresh(source)).toContain('access-')
    expect(server.requestsTo('renew')).toEqual([])
  })

  it('is asked once more who renews an older token', async () => {
    const source = await add(mcp)
    server.accept('older')
    // Saved without a token endpoint, so the renewal has to discover it, and stores what it found
    // along with the new token.
    await manager.save(source, { value: 'old', refreshToken: 'older', clientId: 'registered-client' })
    expect(await manager.refresh(source)).toContain('access-')
    expect(await manager.load(source)).toMatchObject({ tokenEndpoint: `${server.url}/token` })
  })

  it('may issue a token that neither ends nor can be renewed, and name its kind in an odd way', async () => {
    // Both odd values have the wrong type, and no lifetime is given. The sign-in must still
    // succeed, and the token then has no end.
    server.answerWith({ token: { body: { access_token: 'lasting', refresh_token: false, token_type: 1 } } })
    const source = await add(mcp)
    expect(await manager.authenticate(source)).toEqual({ success: true })
    expect(await manager.load(source)).toMatchObject({ value: 'lasting', expiresAt: undefined })
  })

  // The provider's own flow is for sources of type `api`; here the type is `mcp`, which decides.
  it('is asked itself, also when its source names a provider with a flow of its own', async () => {
    const source = await add({ ...mcp, provider: 'slack' })
    expect(await manager.authenticate(source)).toEqual({ success: true })
    expect(server.requestsTo('slack-token')).toEqual([])
  })

  it.each([
    ['a refusal', () => server.comeBackWith({ error: '<b>no</b>' }), 'OAuth error: <b>no</b>'],
    [
      'a refusal with its reason',
      () => server.comeBackWith({ error: 'access_denied', error_description: 'Ask Ada' }),
      'OAuth error: Ask Ada (access_denied)',
    ],
    ['no code', () => server.comeBackWith({ code: '' }), 'No authorization code'],
    [
      'a refused registration',
      () => server.answerWith({ register: { status: 400, body: 'closed' } }),
      'Failed to register OAuth client: closed',
    ],
    [
      'a refused code',
      () => server.answerWith({ token: { status: 400, body: 'expired' } }),
      'Failed to exchange code for tokens: expired',
    ],
    [
      'no metadata',
      () => server.answerWith({ metadata: { status: 404, body: '' } }),
      `No OAuth metadata found for ${server.url}/mcp`,
    ],
    [
      'an authorization page that is no web page',
      () =>
        server.answerWith({
          metadata: { body: { authorization_endpoint: 'file:///bin/sh', token_endpoint: 'https://x' } },
        }),
      'The authorization page could not be opened in the browser',
    ],
  ])('stores nothing and leaves no port open after %s', async (_case, arrange, error) => {
    const source = await add(mcp)
    // Arranged only now, so that adding the source is not affected and the failure falls into the
    // sign-in.
    arrange()
    expect(await manager.authenticate(source)).toEqual({ success: false, error })
    expect(await manager.load(source)).toBeNull()
    // Undefined and not false: a failed sign-in leaves the configuration as it was.
    expect(loadSourceConfig(workspace.root, 'notes')?.isAuthenticated).toBeUndefined()
    await onlyServer()
    // The result carries the server's words unchanged, but on the page shown in the browser they
    // must not appear as markup.
    expect(browser.pages.join()).not.toContain('<b>no</b>')
  })

  it('is not registered with while every callback port is taken', async () => {
    const source = await add(mcp)
    const others = await Promise.all(MCP_PORTS.map(occupy))
    try {
      const error = 'All OAuth callback ports (8914-8924) are in use. Please restart the application.'
      expect(await manager.authenticate(source)).toEqual({ success: false, error })
      // The callback address is part of the registration, so without a port there is nothing to
      // register yet.
      expect(server.requestsTo('register')).toEqual([])
    } finally {
      // This includes servers that never got their port; `close` without a callback does not throw
      // for them.
      for (const other of others) other.close()
    }
  })

  it('is waited for during five minutes, whatever else asks on the port', async () => {
    // Only these two are faked. The requests below go over real sockets, which need the rest of
    // the event loop as it is.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    try {
      const silent = { onStatus: () => {}, onError: () => {} }
      // Started directly, because in a whole sign-in the browser would come back and end the wait.
      const { port, code } = await new DrellisOAuth({ mcpUrl: server.url }, silent).startCallbackServer('state')
      // A browser may ask for an icon by itself. That gets a 404 and neither settles the code nor
      // closes the server.
      expect((await fetch(`http://localhost:${port}/favicon.ico`)).status).toBe(404)
      // The providers' server and the callback server.
      expect(listeningServers()).toBe(2)
      vi.advanceTimersByTime(5 * 60_000)
      await expect(code).rejects.toThrow('OAuth timeout - no callback received')
      await onlyServer()
    } finally {
      // In `finally`, since later tests would otherwise wait on timers that nobody advances.
      vi.useRealTimers()
    }
  })
})

describe('a provider of REST APIs', () => {
  it('Google signs in with the client of the source, which the renewal needs too', async () => {
    const own = { googleOAuthClientId: 'own-client', googleOAuthClientSecret: 'own-secret' }
    // With scopes of its own the source needs no service. The flow adds the scope for the email
    // address, from which the account in the result comes.
    const source = await add(rest('google', { ...own, googleScopes: ['custom'] }))
    expect(await manager.authenticate(source)).toEqual({ success: true, email: 'ada@example.com' })
    expect(await manager.load(source)).toMatchObject({ clientId: 'own-client', clientSecret: 'own-secret' })
    const scope = `custom ${server.url}/auth/userinfo.email`
    expect(server.requestsTo('authorize')[0]?.fields).toMatchObject({ scope, access_type: 'offline' })
    expect(server.requestsTo('token')[0]?.fields.client_secret).toBe('own-secret')
  })

  it('Slack sends the browser back by way of the relay', async () => {
    const source = await add(rest('slack'))
    expect(await manager.authenticate(source)).toEqual({ success: true, email: 'Crew' })
    const fields = server.requestsTo('authorize')[0]?.fields
    // Neither scopes nor a service are given and the URL tells nothing, so the service is 'full',
    // with its 17 scopes.
    expect(fields?.user_scope?.split(',')).toHaveLength(17)
    // The redirect goes to the relay, and the local port travels in the query so that the relay
    // can find the way back.
    expect(fields?.redirect_uri).toMatch(/\/auth\/slack\/callback\?port=\d+$/)
    const client = Buffer.from('our-client:our-secret').toString('base64')
    expect(server.requestsTo('slack-token')[0]?.headers.authorization).toBe(`Basic ${client}`)
  })

  it('Microsoft finds the scopes by the service', async () => {
    const source = await add(rest('microsoft', { microsoftService: 'onedrive' }))
    expect(await manager.authenticate(source)).toEqual({ success: true, email: 'ada@example.com' })
    const scope = `${server.url}/Files.ReadWrite ${server.url}/User.Read offline_access`
    expect(server.requestsTo('authorize')[0]?.fields.scope).toBe(scope)
  })

  it.each([
    [
      'google',
      () => server.comeBackWith({ error: 'access_denied', error_description: 'App not Verified' }),
      'Google has blocked this app',
    ],
    ['google', () => server.answerWith({ profile: { status: 500, body: '' } }), 'Failed to get user info'],
    ['google', () => server.answerWith({ token: { body: {} } }), 'Token response missing access_token'],
    [
      'slack',
      () => server.answerWith({ token: { body: { ok: false, error: 'bad' } } }),
      'Slack token exchange failed: bad',
    ],
    ['slack', () => server.answerWith({ token: { body: { ok: true } } }), 'No user access token received'],
    ['microsoft', () => server.comeBackWith({ error: 'denied', error_description: 'Not today' }), 'Not today'],
  ])('%s stores nothing after a failure (%#)', async (provider, arrange, error) => {
    // Both services are named for every provider, and each reads only its own. So the sign-in gets
    // past the choice of a service and fails where the case wants it to.
    const source = await add(rest(provider, { googleService: 'gmail', microsoftService: 'outlook' }))
    arrange()
    const result = await manager.authenticate(source)
    expect(result).toMatchObject({ success: false, error: expect.stringContaining(error) })
    expect(await manager.load(source)).toBeNull()
    await onlyServer()
  })
})

it.each([
  [rest('google'), "Cannot determine Google service for source 'notes'"],
  [rest('microsoft'), "Cannot determine Microsoft service for source 'notes'"],
  [rest('other', { authType: 'oauth' }), 'Source missing api.oauth config block'],
  [rest('other'), 'Source notes does not use OAuth authentication'],
])('tells why a source cannot sign in through the browser (%#)', async (input, error) => {
  expect(await manager.authenticate(await add(input))).toMatchObject({ error: expect.stringContaining(error) })
  // All of these are settled from the configuration alone, before a browser is opened.
  expect(browser.pages).toEqual([])
})

/**
 * Resolves in either case, since the port is taken both when this server gets it and when another
 * program has it.
 */
const occupy = (port: number): Promise<Server> =>
  new Promise(resolve => {
    const other = createServer()
    // Somebody else on this machine may hold it already.
    other.on('error', () => resolve(other))
    other.listen(port, 'localhost', () => resolve(other))
  })
