/*
 * Runs one whole turn against real local servers: a cloud, a shop with a plain HTTP API, and an
 * authorization server that stays silent. The agent connects its sources through a real client
 * pool and calls one tool of each, so its answers show which connections worked. The point is that
 * one source whose token can't be renewed must not keep the others from the turn. The user is told
 * about it, and its stored status says so.
 */
import { rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { login, sendCode } from '../../../common/cloud/account'
import type { CreateSourceInput } from '../../../common/sources/source-types'
import type { McpServerConfig } from '../../../platform/agent-sdk/types'
import type { StoredCredential } from '../../config/credentials/credential-id'
import { createSource, loadSource, loadSourceConfig, markSourceAuthenticated } from '../../config/sources/sources'
import { OFFICIAL_CONNECTOR_SLUG, OfficialConnector } from '../../partners/facade/official-connector'
import { configureProductAccountProvider } from '../../sources/credentials/product-account'
import { getSourceCredentialManager } from '../../sources/credentials/source-credential-manager'
import { McpClientPool } from '../../sources/mcp/mcp-client-pool'
import { startAuthorizationServer } from '../../sources/oauth/testing'
import { openTurns, type TurnsOfTest } from '../testing/open-turns'
import { ScriptedBackend } from '../testing/scripted-backend'

// The program takes the cloud's address from the environment as it loads.
const { cloud, dataFolder } = await vi.hoisted(async () => {
  // Loaded in here because hoisted code runs before the imports at the top of the module.
  const { mkdtempSync } = await import('node:fs')
  const { tmpdir } = await import('node:os')
  const { startCloud } = await import('../../../platform/cloud/server')
  const dataFolder = mkdtempSync(`${tmpdir()}/korvane-cloud-`)
  // Port 0 lets the system pick a free port, so the address is known only once the cloud runs.
  const cloud = await startCloud({ port: 0, dataFolder })
  process.env.KORVANE_CLOUD_URL = cloud.url
  return { cloud, dataFolder }
})

/** Connects its sources for real, and calls one tool after the other in its first turn. */
class ConnectedBackend extends ScriptedBackend {
  readonly pool = new McpClientPool()
  readonly answers: string[] = []

  /**
   * Builds a script of a single turn with one step for each call. The steps touch the pool only
   * when they run, by which time the fields exist, and they keep the answers in the order of the
   * calls.
   */
  constructor(calls: [tool: string, input: Record<string, unknown>][]) {
    super([
      calls.map(([tool, input]) => async () => {
        this.answers.push((await this.pool.callTool(tool, input)).content)
      }),
    ])
  }

  /**
   * Passes both groups of servers to the pool, so connections are really made instead of just
   * being noted.
   */
  override async setSourceServers(...servers: [Record<string, McpServerConfig>, Record<string, McpServerConfig>]) {
    await this.pool.sync(...servers)
  }
}

/**
 * One call for each of the three sources; the expected answers further down follow this order.
 */
const agent = new ConnectedBackend([
  [`mcp__${OFFICIAL_CONNECTOR_SLUG}__brand_mentions`, { brand: '青禾茶饮' }],
  ['mcp__shop__api_shop', { path: 'orders', method: 'GET' }],
  ['mcp__notes__find', {}],
])
/**
 * Repeats the path and two request headers, so the answer itself proves that the key and the fixed
 * header arrived. Node gives header names in lower case.
 */
const shop = createServer(({ url, headers }, response) => {
  response.end(`${url} for ${headers['x-key']} of ${headers['x-app']}`)
})
let authorization: Awaited<ReturnType<typeof startAuthorizationServer>>
let turns: TurnsOfTest

beforeAll(async () => {
  authorization = await startAuthorizationServer()
  await new Promise<void>(resolve => shop.listen(0, '127.0.0.1', resolve))
  turns = openTurns(agent)
})
// The client pool lets go before its servers close. Connections to the shop that are still open
// are cut, as they would keep it from closing, and the cloud's folder is removed only after the
// cloud has stopped.
afterAll(async () => {
  vi.restoreAllMocks()
  await agent.pool.dispose()
  turns.close()
  authorization.close()
  shop.closeAllConnections()
  shop.close()
  await cloud.close()
  rmSync(dataFolder, { recursive: true })
})

/**
 * Goes the way of a real user: asks for a code, reads it from the cloud's inbox, and trades it for
 * a login token. The provider then hands out that token whenever the account is asked for.
 */
async function signIn() {
  const ask = (path: string, body: object) =>
    fetch(cloud.url + path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    })
  const phone = '13800138000'
  await ask(sendCode.path, { type: 1, phone })
  const messageCode = cloud.inbox.read()[0]?.code
  const answer = await ask(login.path, { loginType: 1, type: 1, phone, messageCode })
  const { result } = (await answer.json()) as { result: { token: string } }
  configureProductAccountProvider(() => ({ accountId: phone, loginToken: result.token }))
}

async function addSource(input: CreateSourceInput, credential: StoredCredential) {
  const { rootPath } = turns.workspace
  const { slug } = await createSource(rootPath, input)
  // The credential is saved for the loaded source, so the source has to be created first. If it
  // can't be loaded, the test fails here and not later in the turn.
  await getSourceCredentialManager().save(loadSource(rootPath, slug) ?? expect.fail(), credential)
  markSourceAuthenticated(rootPath, slug)
}

it('gives a turn the sources that work, although the server that renews the token of another is silent', async () => {
  const { session, services, workspace } = turns
  await signIn()
  new OfficialConnector({ getWorkspaces: () => [] }).ensureOfficialConnectorSource(workspace.rootPath)

  // The cast is needed because address() can also give a string or null; for a listening TCP
  // server it gives an object with the port.
  const baseUrl = `http://127.0.0.1:${(shop.address() as AddressInfo).port}`
  // The credential goes into X-Key and X-App is the same for each request, which gives '/orders
  // for key 1 of till 7'.
  const api = { baseUrl, authType: 'header', headerName: 'X-Key', defaultHeaders: { 'X-App': 'till 7' } } as const
  await addSource({ name: 'Shop', provider: 'shop', type: 'api', api }, { value: 'key 1' })

  authorization.answerWith({ token: 'silent' })
  const mcp = { url: `${authorization.url}/mcp`, authType: 'oauth' } as const
  // The expiry lies far in the past, so the old token can't be used as it is and has to be renewed
  // at the silent server.
  const expired = { value: 'old', refreshToken: 'r', clientId: 'c', expiresAt: 1 }
  await addSource({ name: 'Notes', provider: 'notes', type: 'mcp', mcp }, expired)

  // The source that can't connect stands first, so the other two would suffer if the turn waited
  // for it without end.
  services.persistence.changeHeader(session, { enabledSourceSlugs: ['notes', OFFICIAL_CONNECTOR_SLUG, 'shop'] })
  await services.turnRunner.sendMessage(session.id, 'How is business?')

  // The call to the unconnected source also gets an answer, a text that says the tool is unknown,
  // so the script runs to its end.
  expect(agent.answers).toEqual([
    expect.stringContaining('204'),
    '/orders for key 1 of till 7',
    'Unknown MCP proxy tool: mcp__notes__find',
  ])
  // The notice stands second in the conversation and names the source that could not be reached.
  const [, notice] = session.messages
  expect(notice).toMatchObject({ role: 'info', content: expect.stringContaining('连不上“Notes”') })
  // Read from the stored configuration, which shows that the outcome of connecting outlasts the
  // turn.
  const statusOf = (slug: string) => loadSourceConfig(workspace.rootPath, slug)?.connectionStatus
  expect([OFFICIAL_CONNECTOR_SLUG, 'notes'].map(statusOf)).toEqual(['connected', 'failed'])
})
