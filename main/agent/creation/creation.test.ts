/*
 * Exercises the path from a stored connection to a startable backend. Connections are put into a
 * temporary configuration, then resolved to a context and a model, checked for credentials, and
 * turned into a backend configuration. The agent program's files are created as empty files in the
 * same folder, because the path lookup asks only whether they exist. Model listing runs against a
 * small local HTTP server. Program settings and environment variables outlive a test, so hooks
 * reset them afterwards.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import type { LlmConnection } from '../../../common/config/llm-connection'
import { DEFAULT_MODEL } from '../../../common/model-catalogue'
import {
  programSettings,
  setExecutable,
  setInterceptorPath,
  setPathToClaudeCodeExecutable,
} from '../../config/agent-program/program-settings'
import { addLlmConnection } from '../../config/llm/llm-connections'
import { type ConfigurationOfTest, openConfiguration } from '../../config/testing'
import { fetchModels, validateStoredConnection } from './anthropic-driver'
import { prepareBackendConfig, requestForConnection } from './backend-config'
import { resolveBackendContext } from './backend-context'
import { applyAnthropicRuntimeBootstrap, initializeBackendHostRuntime } from './runtime-bootstrap'
import { resolveBackendRuntimePaths } from './runtime-paths'

// Hoisted code runs before the imports, so a module that reads the variable while it loads finds
// it already. A value that is set beforehand stays, because of `??=`.
vi.hoisted(() => {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
})

/**
 * Assigned anew before each test. Code that runs while tests are being collected finds it
 * undefined, which is why the helpers further down that need the folder are functions.
 */
let configuration: ConfigurationOfTest
beforeEach(() => {
  configuration = openConfiguration()
})
afterEach(() => {
  vi.unstubAllEnvs()
  configuration.close()
})

/**
 * The default model carries the slug, so a resolved model such as 'own-model' tells which
 * connection was chosen. The fields given come last and replace the defaults.
 */
const connection = (slug: string, fields: Partial<LlmConnection> = {}): LlmConnection => ({
  slug,
  name: slug,
  providerType: 'anthropic',
  authType: 'api_key',
  defaultModel: `${slug}-model`,
  createdAt: 1,
  ...fields,
})

describe("a session's connection", () => {
  it('is its own, else that of the workspace, else the default one, else none', () => {
    // With nothing stored, an unknown slug is no error: the connection is null, and both the key
    // and the model fall back to the defaults for Anthropic.
    expect(resolveBackendContext({ sessionConnectionSlug: 'gone' })).toMatchObject({
      connection: null,
      branchCompatibilityKey: 'claude-agent-sdk:anthropic',
      resolvedModel: DEFAULT_MODEL,
    })
    // The order matters: 'global' is added first and is the one that serves as the default below.
    for (const slug of ['global', 'workspace', 'own']) addLlmConnection(connection(slug))
    const modelFor = (sessionConnectionSlug?: string, workspaceDefaultConnectionSlug?: string) =>
      resolveBackendContext({ sessionConnectionSlug, workspaceDefaultConnectionSlug }).resolvedModel
    // One step of the fallback for each entry. The second has an unknown session slug and takes
    // the workspace's; in the third both slugs are unknown, so the default connection decides.
    expect([modelFor('own', 'workspace'), modelFor('gone', 'workspace'), modelFor('gone', 'gone')]).toEqual([
      'own-model',
      'workspace-model',
      'global-model',
    ])
  })

  it.each([
    ['anthropic_compatible', 'claude-agent-sdk:anthropic_compatible'],
    ['copilot', 'claude-agent-sdk:copilot'],
  ] as const)('of type %s has the key %s', (providerType, key) => {
    addLlmConnection(connection('own', { providerType }))
    // The managed model wins over the connection's own 'own-model'. The provider type changes only
    // the second half of the key, while the provider stays 'anthropic'.
    const context = resolveBackendContext({ sessionConnectionSlug: 'own', managedModel: 'any-model' })
    expect(context).toMatchObject({ branchCompatibilityKey: key, resolvedModel: 'any-model', provider: 'anthropic' })
  })

  it.each([
    ['pi', 'Pi backend has been removed.'],
    ['openai_compatible', 'openai_compatible requires a non-Pi OpenAI-compatible adapter.'],
  ] as const)('of type %s has no backend', (providerType, message) => {
    addLlmConnection(connection('own', { providerType }))
    // A string given to toThrow has to be only a part of the message, so the table can hold its
    // beginning.
    expect(() => resolveBackendContext({ sessionConnectionSlug: 'own' })).toThrow(message)
  })
})

describe('the agent program', () => {
  // The first is the program, the second its interceptor. Both lie under 'dist', the place that
  // the lookup tries first.
  const files = ['dist/scripts/claude-agent-cli.mjs', 'dist/packages/shared/src/unified-network-interceptor.mjs']
  const host = () => ({ appRootPath: configuration.folder, isPackaged: true, nodeRuntimePath: '/opt/node' })
  // Creates an empty file with its folders below the application root and returns the path under
  // which the lookup should find it.
  const provide = (file = '') => {
    const path = join(configuration.folder, file)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, '')
    return path
  }
  // Resolves the paths again on each call, so files provided between two calls are noticed.
  const bootstrap = () => applyAnthropicRuntimeBootstrap(host(), resolveBackendRuntimePaths(host()))
  // The setters write into settings shared by the whole module. Without this, a program path from
  // one test would still be there when a later one expects it to be undefined.
  afterEach(() => {
    for (const unset of [setPathToClaudeCodeExecutable, setInterceptorPath, setExecutable]) unset(undefined)
  })

  it('is found with what belongs to it, or its absence is told', () => {
    // The checks run in the order shell, program, interceptor, and the first failure throws. This
    // message therefore also shows that the shell was found.
    expect(bootstrap).toThrow('内置模型运行组件缺失，应用包可能已损坏。')
    const programPath = provide(files[0])
    // With the program in place, the next check in line is the one that fails.
    expect(bootstrap).toThrow('Network interceptor not found.')
    const interceptorPath = provide(files[1])
    bootstrap()
    // The runtime path is set after the last check, so in strict mode it arrives only when nothing
    // was missing.
    expect(programSettings).toMatchObject({ programPath, interceptorPath, runtimePath: '/opt/node' })
  })

  it('may be incomplete at the start of the application', () => {
    // No file has been provided. The lenient run skips the missing pieces without throwing and
    // still records the shell and the runtime path.
    initializeBackendHostRuntime(host())
    expect(programSettings).toMatchObject({ runtimePath: '/opt/node', shell: { status: 'ok' } })
    expect(programSettings.programPath).toBeUndefined()
  })

  it('is not started without a shell', () => {
    // Keeps the resolved shell's other fields and changes only its status, so the test does not
    // depend on whether the machine has a shell.
    const agentShellRuntime = { ...resolveBackendRuntimePaths(host()).agentShellRuntime, status: 'missing' as const }
    const start = () => applyAnthropicRuntimeBootstrap(host(), { agentShellRuntime, claudeCliPath: '/program' })
    expect(start).toThrow('Bash runtime missing.')
    // A program path was passed in, yet it is not recorded, because the shell check throws before
    // the setter is reached.
    expect(programSettings.programPath).toBeUndefined()
  })
})

describe('the models of an endpoint', () => {
  // Answers the first request with the first page, the second with the second, whatever address is
  // asked for. Once the pages run out, the reply is a 401 with an empty object. What was asked is
  // kept for the test to compare.
  async function serve(pages: readonly object[]) {
    const requests: { url?: string; key: unknown; token: unknown }[] = []
    const server = createServer(({ url, headers }, response) => {
      // Has to be read before the push below: the number of earlier requests is the index of the
      // page.
      const page = pages[requests.length]
      requests.push({ url, key: headers['x-api-key'], token: headers.authorization })
      response.writeHead(page ? 200 : 401).end(JSON.stringify(page ?? {}))
    })
    // Port 0 lets the system pick a free one. The address is known only once the server listens,
    // hence the wait.
    await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
    // Registered here so that the server is closed even when an expectation fails.
    onTestFinished(() => void server.close())
    return { baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`, requests }
  }
  const model = (id: string) => ({ id, display_name: `The ${id}` })

  it('are read page by page, without the old ones', async () => {
    const { baseUrl, requests } = await serve([
      { data: [model('claude-3-5-haiku-20241022'), model('claude-2.1')], has_more: true, last_id: 'x' },
      { data: [model('claude-sonnet-4-5-20250929'), model('other')], has_more: true },
    ])
    // Both credentials are given on purpose: the requests recorded below carry the key and no
    // authorization header.
    const { models } = await fetchModels({ baseUrl }, { apiKey: 'key', oauthAccessToken: 'token' })
    // Arrays must match in length too, so this also proves that 'claude-2.1' and 'other' were left
    // out.
    expect(models).toMatchObject([
      { name: 'The claude-3-5-haiku-20241022', shortName: 'Haiku', contextWindow: 200_000 },
      { shortName: 'Sonnet-4' },
    ])
    // The first page's last_id becomes after_id. The second page claims to have more but names no
    // last_id, so the reading ends there instead of asking for the same page forever.
    expect(requests).toEqual([
      { url: '/v1/models?limit=100', key: 'key', token: undefined },
      { url: '/v1/models?limit=100&after_id=x', key: 'key', token: undefined },
    ])
  })

  it('are not given without all pages', async () => {
    // The page announces a successor that the server does not have, so the second request gets the
    // 401. The whole call then fails rather than returning the one model it had read.
    const { baseUrl } = await serve([{ data: [model('claude-a')], has_more: true, last_id: 'x' }])
    await expect(fetchModels({ baseUrl }, { oauthAccessToken: 'token' })).rejects.toThrow(
      'Anthropic /v1/models failed: 401 Unauthorized',
    )
    await expect(fetchModels({ baseUrl }, {})).rejects.toThrow('credentials required')
  })
})

it.each([
  [{ providerType: 'anthropic_compatible', authType: 'oauth' }, 'Could not retrieve credentials'],
  [{ authType: 'oauth' }, 'OAuth token expired. Please re-authenticate.'],
  [{ authType: 'environment' }, 'ANTHROPIC_API_KEY environment variable not set'],
  [{}, 'Could not retrieve credentials'],
] satisfies [Partial<LlmConnection>, string][])('says why the connection %j cannot work', async (fields, error) => {
  // Hides a key that the machine running the test may have, on which the 'environment' case would
  // otherwise depend.
  vi.stubEnv('ANTHROPIC_API_KEY', '')
  // A credential store that has no key for any slug.
  const credentials = { getLlmApiKey: async () => null }
  expect(await validateStoredConnection('c', connection('c', fields), credentials)).toEqual({ success: false, error })
})

describe('the configuration of a backend', () => {
  const workspace = () => ({ id: 'w', name: 'W', slug: 'w', rootPath: configuration.folder, createdAt: 1 })
  const hostRuntime = () => ({ appRootPath: configuration.folder, isPackaged: true, nodeRuntimePath: process.execPath })

  it('tells the agent program about the installation, unless the creator knows better', async () => {
    // Without 'dist' this time: the lookup's second place, directly below the application root.
    for (const file of ['scripts/claude-agent-cli.mjs', 'packages/shared/src/unified-network-interceptor.mjs']) {
      mkdirSync(dirname(join(configuration.folder, file)), { recursive: true })
      writeFileSync(join(configuration.folder, file), '')
    }
    vi.stubEnv('KORVANE_RUNTIME_HOME', configuration.folder)
    vi.stubEnv('DRELLIS_PYTHON', '/usr/bin/python3')
    addLlmConnection(connection('own'))
    // The installation supplies a value for this variable as well; the creator's '/other' has to
    // survive in the result below.
    const coreConfig = { workspace: workspace(), envOverrides: { DRELLIS_APP_ROOT: '/other' } }
    const config = prepareBackendConfig(requestForConnection('own', coreConfig, hostRuntime()))
    expect(config).toMatchObject({
      provider: 'anthropic',
      providerType: 'anthropic',
      connectionSlug: 'own',
      model: 'own-model',
      envOverrides: {
        DRELLIS_APP_ROOT: '/other',
        DRELLIS_IS_PACKAGED: '1',
        DRELLIS_INTERCEPTOR_RICH_TOOL_DESCRIPTIONS: '1',
        DRELLIS_INTERCEPTOR_EXTENDED_PROMPT_CACHE: '0',
        KORVANE_BUILTIN_SKILLS_DIR: join(configuration.folder, 'bundled-skills'),
        KORVANE_NODE_ENV: expect.any(String),
      },
    })
  })

  it('needs a connection that exists and can sign in', () => {
    // A function, since the same request is made twice: first with no connection stored, then with
    // one whose way to sign in does not suit the provider.
    const request = () => requestForConnection('own', { workspace: workspace() }, hostRuntime())
    expect(request).toThrow('LLM connection not found: own')
    addLlmConnection(connection('own', { authType: 'none' }))
    expect(request).toThrow("provider 'anthropic' does not support auth type 'none'")
  })
})
