/*
 * Checks that the test of a remote server uses the sign-in and model of the default connection.
 * Configuration and credentials are stored for real in a temporary folder, while the connection
 * attempt itself is replaced.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { LlmAuthType } from '../../common/config/llm-connection'
import { getCredentialManager } from '../config/credentials/credential-manager'
import { loadOrCreateStoredConfig, saveConfig } from '../config/stored-config'
import { type ConfigurationOfTest, openConfiguration } from '../config/testing'
import { validateMcpConnection } from '../sources/mcp/mcp-validation'
import { checkRemoteServer } from './remote-server-check'

// Reports success without any network, so a failure below comes from the steps before it.
vi.mock('../sources/mcp/mcp-validation', () => ({ validateMcpConnection: vi.fn(() => ({ success: true })) }))

let configuration: ConfigurationOfTest
beforeEach(() => {
  configuration = openConfiguration()
  vi.stubEnv('KORVANE_SECURITY_HOME', configuration.folder)
})
afterEach(() => {
  vi.unstubAllEnvs()
  configuration.close()
})

// Each row pairs a way of signing in with the one credential it must hand on. A bearer token
// travels in the same field as an API key.
it.each<[LlmAuthType, object]>([
  ['api_key', { claudeApiKey: 'key' }],
  ['bearer_token', { claudeApiKey: 'key' }],
  ['oauth', { claudeOAuthToken: 'token' }],
])('signs in like the default connection: %s', async (authType, credentials) => {
  const slug = `main-${authType}`
  const connection = { slug, name: 'Main', providerType: 'anthropic' as const, authType, createdAt: 1 }
  const server = { mcpUrl: 'https://example.org/mcp' }
  const save = (defaultModel?: string) =>
    saveConfig({
      ...loadOrCreateStoredConfig(),
      llmConnections: [{ ...connection, defaultModel }],
      defaultLlmConnection: slug,
    })

  // The steps build on each other: first nothing is stored, then credentials without a model, then
  // both.
  save()
  expect(await checkRemoteServer(server)).toMatchObject({ error: 'No Claude API key or OAuth token configured' })
  // Both kinds are stored, so the type of the connection has to decide between them.
  await getCredentialManager().setLlmApiKey(slug, 'key')
  await getCredentialManager().setLlmOAuth(slug, { accessToken: 'token' })
  expect(await checkRemoteServer(server)).toMatchObject({ error: expect.stringMatching(/^No model configured/) })
  save('model-1')
  expect(await checkRemoteServer(server)).toEqual({ success: true })
  // The comparison covers the whole argument, so passing on the other credential as well would
  // fail.
  expect(validateMcpConnection).toHaveBeenLastCalledWith({ ...server, ...credentials, model: 'model-1' })
})
