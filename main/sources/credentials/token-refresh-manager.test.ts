/*
 * Checks when a session renews the tokens of its sources, what it does when that fails, and what
 * is noted on the source. The tests create real sources in a temporary workspace, save a
 * credential with a chosen end, and tell a local server which refresh tokens to accept or what to
 * answer. `session` decides whether a token is due and holds off after a failure, while
 * `credentials` does the renewing and joins requests made at the same time. The last tests call
 * `credentials` directly, to see errors that a session would turn into a result.
 */
import { afterAll, afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { CreateSourceInput, LoadedSource } from '../../../common/sources/source-types'
import { createSource, loadSource, loadSourceConfig, markSourceAuthenticated } from '../../config/sources/sources'
import { openSourceWorkspace } from '../testing'
import { SourceCredentialManager } from './source-credential-manager'
import { createTokenGetter, TokenRefreshManager } from './token-refresh-manager'

/**
 * The server has to be up before the static imports are evaluated, hence the hoisting and the
 * dynamic import.
 */
const server = await vi.hoisted(async () => {
  const { startProviders } = await import('../oauth/testing')
  return startProviders()
})
afterAll(() => server.close())

const MINUTE = 60_000

let workspace: ReturnType<typeof openSourceWorkspace>
let credentials: SourceCredentialManager
let session: TokenRefreshManager
// A new session for each test also means that no waiting time after a failure is carried over from
// the one before.
beforeEach(() => {
  workspace = openSourceWorkspace()
  credentials = new SourceCredentialManager()
  session = new TokenRefreshManager(credentials)
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  server.reset()
  workspace.remove()
})

/**
 * Unless the input has its own name, the slug comes out as "notes", which `stateOf` and several
 * checks rely on. The source is loaded again after its creation, so that the tests work with what
 * was stored.
 */
async function add(input: Pick<CreateSourceInput, 'type'> & Partial<CreateSourceInput>): Promise<LoadedSource> {
  const { slug } = await createSource(workspace.root, { name: 'Notes', provider: 'notes', ...input })
  return loadSource(workspace.root, slug) as LoadedSource
}
const rest = (provider: string, api: Partial<NonNullable<CreateSourceInput['api']>> = {}) =>
  ({ provider, type: 'api', api: { baseUrl: `${server.url}/api`, authType: 'oauth', ...api } }) as const

const oauth = { authorizationUrl: server.url, tokenUrl: `${server.url}/token`, clientId: 'c', clientSecret: 'private' }
/**
 * The client id matters: for an MCP server with a refresh token but no client id, the refresh
 * gives up before it asks anyone.
 */
const expired = { value: 'old', refreshToken: 'first', clientId: 'their-client', expiresAt: 1 }

it.each([
  ['an MCP server', { type: 'mcp', mcp: { url: `${server.url}/mcp`, authType: 'oauth' } }, 'token'],
  ['Google', rest('google'), 'token'],
  ['Slack', rest('slack'), 'slack-token'],
  ['Microsoft', rest('microsoft'), 'token'],
  ['an API with its own token address', rest('notes', { oauth }), 'token'],
  ['an API that signs in as MCP servers do', rest('notes'), 'token'],
] as const)('asks %s once for all sessions, and can ask again later', async (_case, input, endpoint) => {
  const source = await add(input)
  await credentials.save(source, expired)
  server.accept('first')
  const other = new TokenRefreshManager(credentials)
  expect(await session.getSourcesNeedingRefresh([source])).toEqual([source])
  // Both calls start before either ends. The second finds the first one's promise under the same
  // scope and slug and waits for it, so one request serves both.
  const [mine, theirs] = await Promise.all([session.ensureFreshToken(source), other.ensureFreshToken(source)])
  expect(mine).toEqual({ success: true, token: expect.stringContaining('access-') })
  expect(theirs).toEqual(mine)
  expect(server.requestsTo(endpoint)).toHaveLength(1)
  expect(loadSourceConfig(workspace.root, 'notes')?.connectionStatus).toBe('connected')

  // The server has ended the first refresh token, so this works only with the one that came in its place.
  const renewed = await credentials.load(source)
  // The order of the spreads counts: `renewed` comes after `expired`, so its new refresh token
  // replaces "first", and the last field makes the token expired again. The call below also shows
  // that the finished refresh has left the map of pending ones.
  await credentials.save(source, { ...expired, ...renewed, expiresAt: 1 })
  expect(await session.ensureFreshToken(source)).toMatchObject({ success: true })
  expect(await session.getSourcesNeedingRefresh([source])).toEqual([])
})

const stateOf = () => {
  const { isAuthenticated, connectionStatus } = loadSourceConfig(workspace.root, 'notes') ?? expect.fail()
  return [isAuthenticated, connectionStatus]
}

// None of these faults says that the sign-in has ended, so the source must stay authenticated
// through all of them.
it.each(['silent', { status: 503, body: 'down' }, { status: 429, body: { error: 'slow_down' } }] as const)(
  'asks for no new sign-in over a login server that is %j, and uses the old token while it lives',
  async fault => {
    const source = await add({ type: 'mcp', mcp: { url: `${server.url}/mcp`, authType: 'oauth' } })
    markSourceAuthenticated(workspace.root, 'notes')
    server.accept('first')
    server.answerWith({ token: fault })
    // One minute is left: within the margin of five, so a refresh is tried, but not yet expired,
    // so the old token can still be given out when the try fails.
    await credentials.save(source, { ...expired, expiresAt: Date.now() + MINUTE })
    expect(await session.ensureFreshToken(source)).toEqual({ success: true, token: 'old' })
    expect(stateOf()).toEqual([true, 'connected'])

    // Now the token is past its end and there is nothing to fall back on. The state becomes
    // "failed" and not "needs_auth", as a later try may work.
    await credentials.save(source, expired)
    expect((await session.refreshSources([source])).failed).toHaveLength(1)
    expect(stateOf()).toEqual([true, 'failed'])

    server.reset()
    // The earlier session would still be holding off after its failure, so a new one makes the
    // next try.
    const next = new TokenRefreshManager(new SourceCredentialManager())
    expect(await next.ensureFreshToken(source)).toMatchObject({ success: true })
    expect(stateOf()).toEqual([true, 'connected'])
  },
)

it('asks for a new sign-in when the old one has ended, and leaves the source alone for a while', async () => {
  const ended = await add(rest('google'))
  // This one has an end but nothing to renew it with. Such a token is not due even when expired,
  // so it is listed as refreshed and causes no request.
  const typed = await add({ ...rest('notes', { authType: 'bearer' }), name: 'Typed' })
  await credentials.save(ended, expired)
  await credentials.save(typed, { value: 'typed', expiresAt: 1 })
  const { refreshed, failed } = await session.refreshSources([ended, typed])
  expect(refreshed).toEqual([typed])
  // The server was not told to accept "first", so the refusal ends the sign-in. The credential
  // manager notes that on the source and returns null, which the session reports as this reason.
  expect(failed).toEqual([{ source: ended, reason: 'Refresh returned null' }])
  expect(stateOf()).toEqual([false, 'needs_auth'])

  // During the wait the source is in neither list. The getter has to give a token or fail, so it
  // throws instead, and the count below stays at one request.
  expect(await session.refreshSources([ended])).toEqual({ refreshed: [], failed: [] })
  await expect(createTokenGetter(session, ended)()).rejects.toThrow('Rate limited after recent failure')
  expect(server.requestsTo('token')).toHaveLength(1)

  server.accept('first')
  // The server would accept the token by now, but the session asks again only once the wait is
  // lifted, here by slug.
  session.clearCooldown('notes')
  expect(await createTokenGetter(session, ended)()).toContain('access-')
})

it('renews a token that the source refuses before its time', async () => {
  const source = await add(rest('google'))
  // With an hour left the clock gives no cause to renew, so only the refused token passed to the
  // getter can bring it about.
  await credentials.save(source, { ...expired, expiresAt: Date.now() + 60 * MINUTE })
  server.accept('first')
  const getToken = createTokenGetter(session, source)
  expect(await getToken()).toBe('old')
  // Passing the refused token means "not this one again". Once another token is stored, the same
  // argument gets that one and no further renewal.
  const renewed = await getToken('old')
  expect(renewed).toContain('access-')
  // Another call was refused with the old one, too.
  expect(await getToken('old')).toBe(renewed)
})

// The clock stands at 60,000 ms and the margin is 300,000. An end at 360,000 gives 60,000 >
// 60,000, which is false. One millisecond less gives 60,000 > 59,999, and the token is due. A
// token without an end is due when a refresh token is there, and one that nothing can renew is not
// due even after its end.
it.each([
  ['five minutes before its end', { refreshToken: 'r', expiresAt: 6 * MINUTE }, false],
  ['a moment later', { refreshToken: 'r', expiresAt: 6 * MINUTE - 1 }, true],
  ['without an end', { refreshToken: 'r' }, true],
  ['that nothing can renew', { expiresAt: 1 }, false],
])('a token %s: due is %s', async (_case, fields, isDue) => {
  // Only `Date` is faked, so timers that the code or the server may wait for keep running.
  vi.useFakeTimers({ toFake: ['Date'], now: MINUTE })
  const source = await add(rest('google'))
  await credentials.save(source, { value: 'token', ...fields })
  expect(await session.needsRefresh(source)).toBe(isDue)
  if (!isDue) expect(await session.ensureFreshToken(source)).toEqual({ success: true, token: 'token' })
})

it('renews a token through the API itself, with the private headers and body of the source', async () => {
  const renewEndpoint = {
    path: 'renew',
    headers: { 'X-Old': '<{{token}}>' },
    body: { tokens: [['{{token}}'], 1], keep: null },
    tokenField: 'key',
    fallbackTtlSecs: 3600,
  }
  const source = await add(rest('notes', { authType: 'bearer', defaultHeaders: { 'X-App': 'app' }, renewEndpoint }))
  // As a plain replacement text, "$&" would stand for the matched placeholder and give
  // "a{{token}}b". The checks below want the token unchanged in the headers and in the nested
  // body.
  await credentials.save(source, { value: 'a$&b' })
  // A lifetime of 0 is not taken as one, so the fallback of 3600 seconds sets the end. That is why
  // the source is not due at the end of the test.
  server.answerWith({ renew: { body: { key: 'new', expires_in: 0 } } })

  expect(await session.ensureFreshToken(source)).toEqual({ success: true, token: 'new' })
  const [request] = server.requestsTo('renew')
  expect(request?.headers).toMatchObject({ authorization: 'Bearer a$&b', 'x-old': '<a$&b>', 'x-app': 'app' })
  expect(JSON.parse(request?.body ?? '')).toEqual({ tokens: [['a$&b'], 1], keep: null })
  expect(await session.getSourcesNeedingRefresh([source])).toEqual([])
})

/**
 * The credential saved with this source has a refresh token as well. The reasons expected below
 * come from the renew endpoint, so that goes first.
 */
const renewing = rest('notes', { renewEndpoint: { path: 'renew' } })
it.each([
  [{ token: { status: 500, body: 'down' } }, rest('notes', { oauth }), 'Token refresh failed (500): down'],
  [{ token: { body: { error: 'busy', error_description: 'Later' } } }, rest('slack'), 'Later (busy)'],
  [{ renew: { body: {} } }, renewing, 'Renew response missing "access_token" field'],
] as const)('fails with the reason when a later try may do better: %j', async (answers, input, reason) => {
  const source = await add(input)
  await credentials.save(source, expired)
  server.answerWith(answers)
  await expect(credentials.refresh(source)).rejects.toThrow(reason)
  // Errors other than an ended sign-in are thrown on before anything is written to the source.
  expect(loadSourceConfig(workspace.root, 'notes')?.connectionError).toBeUndefined()
})

// Here the answer ends the sign-in, so the refresh gives null instead of failing, and the reason
// is kept on the source behind a general prefix. That is why the check looks for a part of the
// text.
it.each([
  [{ token: { status: 401, body: { error: 'invalid_client' } } }, rest('notes'), 'invalid_client'],
  [{ renew: { status: 403, body: 'no' } }, renewing, 'Renew endpoint returned 403: no'],
] as const)('notes on the source why its sign-in has ended: %j', async (answers, input, reason) => {
  const source = await add(input)
  await credentials.save(source, expired)
  server.answerWith(answers)
  expect(await credentials.refresh(source)).toBeNull()
  expect(loadSourceConfig(workspace.root, 'notes')?.connectionError).toContain(reason)
  // A credential is saved only after a successful renewal, so the old one is still stored.
  expect((await credentials.load(source))?.value).toBe('old')
})

it('reads a token answer of form fields', async () => {
  const source = await add(rest('notes', { oauth }))
  await credentials.save(source, expired)
  // In form fields the lifetime arrives as the text "3600" and has to be turned into a number to
  // count.
  server.answerWith({ token: { type: 'text/plain', body: 'access_token=plain&expires_in=3600' } })
  expect(await credentials.refresh(source)).toBe('plain')
  // An hour from the answer, less a minute of leeway for the time the test takes.
  expect((await credentials.load(source))?.expiresAt).toBeGreaterThan(Date.now() + 59 * MINUTE)
  expect(server.requestsTo('token')[0]?.fields.client_secret).toBe('private')
})
