import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { LlmConnection } from '../../../common/config/llm-connection'
import { setNetworkProxySettings } from '../network-proxy'
import { saveConfig } from '../stored-config'
import { type ConfigurationOfTest, openConfiguration } from '../testing'
import { resetManagedAnthropicAuthEnvVars, resolveAuthEnvVars } from './auth-env'
import { setAgentShellRuntime } from './program-settings'
import { buildClaudeSubprocessEnv, getAgentShellRuntimeEnvironment } from './subprocess-env'

const anthropic = { providerType: 'anthropic' } as const
const compatible = { providerType: 'anthropic_compatible', baseUrl: 'http://gate' } as const

afterEach(() => {
  setAgentShellRuntime(undefined)
  vi.unstubAllEnvs()
})

describe('the variables of a connection', () => {
  const resolve = (connection: Partial<LlmConnection>, key: string | null = null) =>
    resolveAuthEnvVars(
      { slug: 'main', name: 'Main', providerType: 'anthropic', authType: 'api_key', createdAt: 1, ...connection },
      'main',
      { getLlmApiKey: async () => key, getLlmOAuth: async () => (key ? { accessToken: `own-${key}` } : null) },
      async () => ({ accessToken: key && `claude-${key}` }),
    )

  it.each<{ connection: Partial<LlmConnection>; key?: string; envVars: Record<string, string>; warning?: string }>([
    { connection: { ...anthropic, authType: 'api_key' }, key: 'k', envVars: { ANTHROPIC_API_KEY: 'k' } },
    {
      connection: { ...compatible, authType: 'api_key_with_endpoint' },
      key: 'k',
      envVars: { ANTHROPIC_BASE_URL: 'http://gate', ANTHROPIC_API_KEY: 'k', ANTHROPIC_AUTH_TOKEN: 'k' },
    },
    {
      connection: { ...compatible, authType: 'bearer_token' },
      key: 'k',
      envVars: { ANTHROPIC_BASE_URL: 'http://gate', ANTHROPIC_AUTH_TOKEN: 'k' },
    },
    {
      connection: { ...compatible, authType: 'api_key' },
      envVars: { ANTHROPIC_BASE_URL: 'http://gate', ANTHROPIC_API_KEY: 'not-needed' },
    },
    { connection: { ...anthropic, authType: 'oauth' }, key: 'k', envVars: { CLAUDE_CODE_OAUTH_TOKEN: 'claude-k' } },
    {
      connection: { ...compatible, authType: 'oauth' },
      key: 'k',
      envVars: { ANTHROPIC_BASE_URL: 'http://gate', CLAUDE_CODE_OAUTH_TOKEN: 'own-k' },
    },
    { connection: { ...anthropic, authType: 'api_key' }, envVars: {}, warning: 'No API key found for: main' },
    { connection: { ...anthropic, authType: 'oauth' }, envVars: {}, warning: 'Failed to get OAuth token for: main' },
    { connection: { providerType: 'openai_compatible' }, key: 'k', envVars: {} },
  ])('are $envVars for $connection with the key $key', async ({ connection, key, envVars, warning }) => {
    expect(await resolve(connection, key)).toEqual({ envVars, success: !warning, ...(warning && { warning }) })
  })

  it('take the endpoint of this process, which is cleared before another connection', async () => {
    vi.stubEnv('ANTHROPIC_BASE_URL', 'http://own')
    const pending = resolve(anthropic, 'k')
    resetManagedAnthropicAuthEnvVars()
    expect((await pending).envVars.ANTHROPIC_BASE_URL).toBe('http://own')
    expect((await resolve(anthropic, 'k')).envVars).not.toHaveProperty('ANTHROPIC_BASE_URL')
  })
})

describe('the environment of the agent program', () => {
  let configuration: ConfigurationOfTest
  beforeEach(() => {
    configuration = openConfiguration()
    vi.stubEnv('KORVANE_CLAUDE_HOME', configuration.folder)
    saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null })
  })
  afterEach(() => configuration.close())

  it('inherits no managed variable and lets overrides change only what is theirs', () => {
    vi.stubEnv('ANTHROPIC_API_KEY', 'inherited')
    vi.stubEnv('DRELLIS_OBSERVABILITY_TRACE_ID', 'inherited')
    vi.stubEnv('LANGUAGE', 'de')
    setNetworkProxySettings({ enabled: true, httpProxy: 'http://p:1', httpsProxy: 'http://p:2' })
    const environment = buildClaudeSubprocessEnv({
      HTTP_PROXY: 'http://other',
      ANTHROPIC_AUTH_TOKEN: 'given',
      CLAUDE_CONFIG_DIR: '/elsewhere',
      LANGFUSE_SECRET_KEY: 'secret',
      CLAUDE_CODE_USE_BEDROCK: '1',
    })
    expect(environment).toMatchObject({
      LANGUAGE: 'de',
      ANTHROPIC_AUTH_TOKEN: 'given',
      HTTP_PROXY: 'http://other',
      https_proxy: 'http://p:2',
      CLAUDE_CONFIG_DIR: configuration.folder,
      CLAUDE_CODE_ATTRIBUTION_HEADER: '0',
    })
    for (const name of ['ANTHROPIC_API_KEY', 'DRELLIS_OBSERVABILITY_TRACE_ID', 'LANGFUSE_SECRET_KEY']) {
      expect(environment).not.toHaveProperty(name)
    }
    expect(environment).not.toHaveProperty('CLAUDE_CODE_USE_BEDROCK')
  })

  it('has one search path, which the shipped tools lead', () => {
    vi.stubEnv('PATH', undefined)
    const toolchainBinPaths = ['C:\\Git\\bin', 'C:\\Git\\usr\\bin']
    const bash = 'C:\\Git\\bin\\bash.exe'
    setAgentShellRuntime({ status: 'ok', platform: 'win32', executablePath: bash, toolchainBinPaths })
    const environment = buildClaudeSubprocessEnv({ Path: 'c:\\git\\BIN\\; ;C:\\Windows' })
    expect(environment).toMatchObject({
      PATH: 'C:\\Git\\bin;C:\\Git\\usr\\bin;C:\\Windows',
      CLAUDE_CODE_GIT_BASH_PATH: bash,
    })
    expect(environment).not.toHaveProperty('Path')
  })
})

it('leaves the shell as inherited when none was found', () => {
  setAgentShellRuntime({ status: 'missing', platform: 'linux', executablePath: null, toolchainBinPaths: ['/tools'] })
  expect(getAgentShellRuntimeEnvironment({ PATH: '/bin' })).toEqual({})
  setAgentShellRuntime({ status: 'ok', platform: 'linux', executablePath: '/bin/bash', toolchainBinPaths: ['/tools'] })
  expect(getAgentShellRuntimeEnvironment({ PATH: '/bin:/tools/' })).toEqual({ PATH: '/tools:/bin', SHELL: '/bin/bash' })
})
