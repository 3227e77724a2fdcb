/*
 * Checks in the real process environment when a provider key survives a change of connection,
 * using a temporary configuration with one connection that signs in from the environment.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { addLlmConnection } from '../../config/llm/llm-connections'
import { saveConfig } from '../../config/stored-config'
import { type ConfigurationOfTest, openConfiguration } from '../../config/testing'
import { reinitializeAuth } from './provider-auth'

let configuration: ConfigurationOfTest

beforeEach(() => {
  configuration = openConfiguration()
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null })
  const fields = { name: 'Own', providerType: 'anthropic', createdAt: 1 } as const
  addLlmConnection({ ...fields, slug: 'own', authType: 'environment' })
  vi.stubEnv('ANTHROPIC_API_KEY', 'key')
})
afterEach(() => {
  // Puts back the value from before the stub, even after the key was deleted.
  vi.unstubAllEnvs()
  configuration.close()
})

it('removes the key of an earlier connection, unless the program was started with it for this one', async () => {
  await reinitializeAuth('own')
  expect(process.env.ANTHROPIC_API_KEY).toBe('key')
  // No connection has this slug, so its type cannot be `environment` and the key goes.
  await reinitializeAuth('gone')
  expect(process.env.ANTHROPIC_API_KEY).toBeUndefined()
})
