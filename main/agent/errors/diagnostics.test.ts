/*
 * Runs the diagnostics against a local endpoint whose status a test can choose, with the
 * connection test replaced by a mock. Connections and keys go into a temporary configuration
 * opened before each test. The tests check which error code wins and which lines are reported,
 * including the cases in which no check may blame anything.
 */
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { LlmConnection } from '../../../common/config/llm-connection'
import { getCredentialManager } from '../../config/credentials/credential-manager'
import { addLlmConnection } from '../../config/llm/llm-connections'
import { type ConfigurationOfTest, openConfiguration } from '../../config/testing'
import { runErrorDiagnostics } from './diagnostics'

// The connection test starts the agent program; here only its answer matters.
const { validateAnthropicConnection } = vi.hoisted(() => ({ validateAnthropicConnection: vi.fn() }))
vi.mock('../../config/agent-program/connection-test', () => ({ validateAnthropicConnection }))

let configuration: ConfigurationOfTest
let endpoint: Server
let baseUrl: string
/**
 * Read at each request, so a test can change it while the server is running.
 */
let endpointStatus: number

beforeEach(async () => {
  configuration = openConfiguration()
  vi.stubEnv('KORVANE_SECURITY_HOME', configuration.folder)
  vi.stubEnv('DRELLIS_CONFIG_DIR', configuration.folder)
  // Any status below 500 counts as reachable; 401 is what an endpoint may well say to a request
  // without credentials.
  endpointStatus = 401
  endpoint = createServer((_request, reply) => reply.writeHead(endpointStatus).end())
  await new Promise<void>(resolve => endpoint.listen(0, '127.0.0.1', resolve))
  baseUrl = `http://127.0.0.1:${(endpoint.address() as AddressInfo).port}`
})
afterEach(() => {
  // One test has closed it already. A second close without a callback does not throw.
  endpoint.close()
  vi.unstubAllEnvs()
  configuration.close()
})

const connection = (slug: string): LlmConnection => ({
  slug,
  name: slug,
  providerType: 'anthropic',
  authType: 'api_key',
  defaultModel: 'm',
  createdAt: 1,
})

it("examines the session's own connection", async () => {
  addLlmConnection(connection('default'))
  addLlmConnection(connection('own'))
  // Only 'own' gets a key; the last expectation of this test relies on 'default' having none.
  await getCredentialManager().setLlmApiKey('own', 'key-own')
  validateAnthropicConnection.mockResolvedValue({ success: false, code: 'invalid_api_key' })

  // The raw error has 250 characters, so the report should keep 200 and add three dots.
  const input = { authType: 'api_key', providerType: 'anthropic', baseUrl, rawError: 'x'.repeat(250) } as const
  const own = await runErrorDiagnostics({ ...input, connectionSlug: 'own' })
  expect(validateAnthropicConnection).toHaveBeenCalledWith({ model: 'm', apiKey: 'key-own' })
  expect(own).toMatchObject({ code: 'invalid_api_key' })
  expect(own.details).toEqual([
    '✓ API endpoint: Reachable (401)',
    '✗ API key: Refused (invalid_api_key)',
    `Raw error: ${'x'.repeat(200)}...`,
  ])
  // Without a slug the default connection is examined. It has neither a key nor a base URL of its
  // own, so the check ends before the mock is asked.
  expect(await runErrorDiagnostics(input)).toMatchObject({ code: 'invalid_credentials' })
})

it('says when the endpoint fails or nobody answers, and accuses nobody without a proof', async () => {
  endpointStatus = 503
  expect(await runErrorDiagnostics({ baseUrl, rawError: 'exit 1' })).toMatchObject({ code: 'service_unavailable' })
  // From here on nobody listens on the port, and the connection is refused.
  endpoint.close()
  const unreachable = await runErrorDiagnostics({ baseUrl, rawError: 'exit 1' })
  expect(unreachable).toMatchObject({ code: 'network_error' })

  // The endpoint is still closed, but for this provider type no check runs at all, so only the raw
  // error is reported.
  const other = await runErrorDiagnostics({ providerType: 'local_openai_compatible', baseUrl, rawError: 'exit 1' })
  expect(other).toEqual({ code: 'program_failed', details: ['Raw error: exit 1'] })
})
