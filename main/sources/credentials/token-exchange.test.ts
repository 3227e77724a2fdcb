/*
 * Checks connectors that trade the login of the product account for a token, against a local token
 * server. The tests share the variable `account`, which the configured provider reads anew at each
 * call, so assigning to it in mid-test acts as a change of account. Tokens are filed under the
 * account and private configuration under the workspace, and most checks turn on that difference
 * or on the account changing during a request.
 */
import { afterAll, afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { LoadedSource } from '../../../common/sources/source-types'
import { createSource, loadSource, loadSourceConfig } from '../../config/sources/sources'
import { upsertWorkspace } from '../../store/workspace-rows'
import { TOKEN_EXCHANGE_PROVIDER } from '../source-kinds'
import { openSourceWorkspace } from '../testing'
import { configureProductAccountProvider, type ProductAccount } from './product-account'
import { SourceCredentialManager } from './source-credential-manager'
import { TokenRefreshManager } from './token-refresh-manager'

/**
 * Hoisted code runs before the static imports are evaluated, so the server is up when the modules
 * under test load. For the same reason its helper has to come from a dynamic import.
 */
const server = await vi.hoisted(async () => {
  const { startProviders } = await import('../oauth/testing')
  return startProviders()
})
afterAll(() => server.close())

/**
 * The spaces are there on purpose: the request must carry the login without them.
 */
const ada = { accountId: 'ada', loginToken: " ada's login " }
const bob = { accountId: 'bob', loginToken: "bob's login" }

let workspace: ReturnType<typeof openSourceWorkspace>
let manager: SourceCredentialManager
let account: ProductAccount | null
beforeEach(() => {
  workspace = openSourceWorkspace()
  manager = new SourceCredentialManager()
  account = ada
  configureProductAccountProvider(() => account)
})
afterEach(() => {
  server.reset()
  workspace.remove()
})

async function addConnector(root = workspace.root): Promise<LoadedSource> {
  const mcp = { url: `${server.url}/mcp`, authType: 'oauth', headers: { 'X-Key': 'own' } } as const
  const input = { name: 'Brand', provider: TOKEN_EXCHANGE_PROVIDER, type: 'mcp', mcp } as const
  const { slug } = await createSource(root, input)
  return loadSource(root, slug) as LoadedSource
}

it('connects with the login of the account, once for all its workspaces', async () => {
  const home = `${workspace.root}-home`
  workspace.database.transaction(connection =>
    upsertWorkspace(connection, { id: 'w2', name: 'Home', slug: 'home', rootPath: home, createdAt: 2 }),
  )
  const [atWork, atHome] = [await addConnector(), await addConnector(home)]
  expect(await manager.authenticate(atWork)).toEqual({ success: true })
  expect(server.requestsTo('token')[0]?.fields).toEqual({
    grant_type: 'urn:ietf:params:oauth:grant-type:token-exchange',
    client_id: 'tml-product',
    subject_token: "ada's login",
    subject_token_type: 'urn:tml:params:oauth:token-type:login-token',
    resource: `${server.url}/mcp`,
  })
  // Only the other workspace has signed in. Both sources have the same slug, and the token's scope
  // is the account, so one entry serves both.
  expect(await manager.inspectCredentialStatus(atHome)).toBe('present')

  // Deleting the connector in one workspace takes only what belongs to that workspace.
  await manager.deleteAll(atWork)
  // The private configuration is keyed by workspace, so it goes here and stays at home, while the
  // token is left in place.
  expect(await manager.loadPrivateConfig(atWork)).toBeNull()
  expect(await manager.loadPrivateConfig(atHome)).not.toBeNull()
  expect(await manager.authenticate(atHome)).toEqual({ success: true })
  // Still the one request from the start: the second sign-in found a valid token of the account
  // and used it again.
  expect(server.requestsTo('token')).toHaveLength(1)

  // Bob's scope has no entry. Ada's token stays stored but is not found while he is signed in.
  account = bob
  expect(await manager.getToken(atHome)).toBeNull()
})

it('never files a token under an account that signed in meanwhile', async () => {
  const source = await addConnector()
  const realFetch = fetch
  // Switches the account after the login was sent and before its answer is handled, the moment at
  // which a token could end up under the wrong account.
  vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) => {
    const answer = await realFetch(...request)
    account = bob
    return answer
  })
  try {
    const error = '产品账号已切换，请重新连接该连接器'
    expect(await manager.authenticate(source)).toEqual({ success: false, error })
    // The source is marked only after the check of the account, so a switch leaves it untouched.
    expect(loadSourceConfig(workspace.root, 'brand')?.isAuthenticated).toBeUndefined()
    expect(await manager.load(source)).toBeNull()
    account = ada
    // The token was saved under the scope read together with the login, so it is there once Ada is
    // back.
    expect(await manager.getToken(source)).toBe("data-service token for ada's login")
    // The stub switches to Bob again during this exchange. The token is saved for Ada, but the
    // caller gets null.
    expect(await manager.refresh(source)).toBeNull()
  } finally {
    vi.unstubAllGlobals()
  }
})

it('exchanges the login again in place of a refresh, once for all sessions', async () => {
  const source = await addConnector()
  // Two sessions over one credential manager: its map of pending refreshes is what joins their
  // requests.
  const sessions = [new TokenRefreshManager(manager), new TokenRefreshManager(manager)]
  const refreshAll = () => Promise.all(sessions.map(session => session.refreshSources([source])))
  expect(await sessions[0]?.getSourcesNeedingRefresh([source])).toEqual([source])
  // 120 seconds lie within the refresh margin of five minutes, so this token is due again at once.
  server.answerWith({ token: { body: { access_token: 'short', expires_in: 120 } } })
  await refreshAll()
  expect(await sessions[0]?.getSourcesNeedingRefresh([source])).toEqual([source])
  // A lifetime in text form is dropped and the default of 3600 seconds takes its place. Read as
  // 120, it would leave the source due.
  server.answerWith({ token: { body: { access_token: 'long', expires_in: '120' } } })
  await refreshAll()
  expect(await sessions[0]?.getSourcesNeedingRefresh([source])).toEqual([])
  expect(await manager.getToken(source)).toBe('long')
  expect(server.requestsTo('token')).toHaveLength(2)
})

// The first three rows fail for want of a usable account, before anything is sent. In the fourth,
// 300 characters of the server's answer are cut to 200, and in the last an empty token counts as a
// missing one.
it.each([
  [null, {}, '请先登录产品账号，再连接该连接器'],
  [{ accountId: '', loginToken: ' ' }, {}, '请先登录产品账号，再连接该连接器'],
  [{ accountId: ' ', loginToken: 'x' }, {}, '产品账号身份不可用，无法连接官方连接器'],
  [ada, { status: 401, body: 'x'.repeat(300) }, `令牌置换失败 (401): ${'x'.repeat(200)}`],
  [ada, { body: { access_token: '' } }, '令牌置换响应缺少 access_token'],
])('tells why the connector could not be connected (%#)', async (current, answer, error) => {
  account = current
  server.answerWith({ token: { body: '', ...answer } })
  expect(await manager.authenticate(await addConnector())).toEqual({ success: false, error })
})
