import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getCredentialManager } from '../../config/credentials/credential-manager'
import { type ConfigurationOfTest, openConfiguration } from '../../config/testing'
import { getValidClaudeOAuthToken } from './claude-oauth-token'

const MINUTE = 60_000

let configuration: ConfigurationOfTest
let endpoint: Server
let requests: Record<string, string>[]
let reply: { status: number; body: object }
const credentials = getCredentialManager()

beforeEach(async () => {
  configuration = openConfiguration()
  vi.stubEnv('KORVANE_SECURITY_HOME', configuration.folder)
  requests = []
  reply = { status: 200, body: { access_token: 'new', expires_in: 3600 } }
  endpoint = createServer(async (request, response) => {
    const body = await request.setEncoding('utf8').reduce((text, chunk) => text + chunk, '')
    requests.push({ path: request.url ?? '', ...JSON.parse(body) })
    response.writeHead(reply.status).end(JSON.stringify(reply.body))
  })
  await new Promise<void>(resolve => endpoint.listen(0, '127.0.0.1', resolve))
  vi.stubEnv('KORVANE_MODEL_OAUTH_URL', `http://127.0.0.1:${(endpoint.address() as AddressInfo).port}`)
})
afterEach(() => {
  endpoint.close()
  vi.unstubAllEnvs()
  configuration.close()
})

const storeOwn = (expiresInMinutes: number, refreshToken: string | undefined = 'refresh') =>
  credentials.setLlmOAuth('max', {
    accessToken: 'old',
    refreshToken,
    expiresAt: Date.now() + expiresInMinutes * MINUTE,
  })

it("refreshes the connection's own token once for all who ask, in its last five minutes", async () => {
  await storeOwn(6)
  expect(await getValidClaudeOAuthToken('max')).toEqual({ accessToken: 'old' })
  expect(requests).toEqual([])

  await storeOwn(4)
  const results = await Promise.all([getValidClaudeOAuthToken('max'), getValidClaudeOAuthToken('max')])
  expect(results).toEqual([{ accessToken: 'new' }, { accessToken: 'new' }])
  expect(requests).toEqual([
    {
      path: '/v1/oauth/token',
      grant_type: 'refresh_token',
      refresh_token: 'refresh',
      client_id: '2a8b832c-d95e-82b0-56bb-8165e9053d9d',
    },
  ])
  const stored = await credentials.getLlmOAuth('max')
  expect(stored).toMatchObject({ accessToken: 'new', refreshToken: 'refresh' })
  expect(stored?.expiresAt).toBeGreaterThan(Date.now() + 59 * MINUTE)
})

it('prefers the shared sign-in of older versions and refreshes both copies', async () => {
  reply.body = { access_token: 'new', refresh_token: 'next' }
  await credentials.setClaudeOAuthCredentials({ accessToken: 'shared', refreshToken: 'r', expiresAt: 1 })
  expect(await getValidClaudeOAuthToken('max')).toEqual({ accessToken: 'new' })
  const expected = { accessToken: 'new', refreshToken: 'next', expiresAt: undefined }
  expect(await credentials.getClaudeOAuthCredentials()).toEqual({ ...expected, source: 'native' })
  expect(await credentials.getLlmOAuth('max')).toMatchObject(expected)
})

it('forgets tokens that the provider rejects for good, and only those', async () => {
  await storeOwn(-1)
  reply = { status: 503, body: { error: 'busy' } }
  expect(await getValidClaudeOAuthToken('max')).toEqual({ accessToken: null })
  expect(await credentials.getLlmOAuth('max')).toMatchObject({ accessToken: 'old' })

  reply = { status: 400, body: { error: 'invalid_grant', error_description: 'The token was revoked.' } }
  const [first, second] = await Promise.all([getValidClaudeOAuthToken('max'), getValidClaudeOAuthToken('max')])
  expect(first.migrationRequired?.message).toContain('Please sign in again.')
  expect(second).toEqual({ accessToken: null })
  expect(await credentials.getLlmOAuth('max')).toBeNull()
  expect(requests).toHaveLength(2)
})
