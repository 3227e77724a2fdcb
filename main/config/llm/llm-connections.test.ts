/*
 * Exercises the stored list of model connections and the migrations that run at a start, against a
 * configuration opened anew for each test. Most migration tests write an older or damaged
 * configuration, run the start steps and read the result back through the same functions the
 * program uses. Credentials and workspace defaults are checked along with the list, because the
 * steps change them too. Some tests start twice, since a migration has to leave its own result
 * alone.
 */
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { LlmConnection } from '../../../common/config/llm-connection'
import type { StoredConfig } from '../../../common/config/stored-config'
import { getCredentialManager } from '../credentials/credential-manager'
import { getProxyEnvVars } from '../network-proxy'
import { loadStoredConfig, saveConfig } from '../stored-config'
import { type ConfigurationOfTest, openConfiguration } from '../testing'
import { createWorkspaceAtPath, loadWorkspaceConfig } from '../workspace-config'
import {
  addLlmConnection,
  getDefaultLlmConnection,
  getLlmConnection,
  getLlmConnections,
  setDefaultLlmConnection,
  updateLlmConnection,
} from './llm-connections'
import {
  migrateLegacyCredentials,
  migrateLegacyLlmConnectionsConfig,
  migrateOrphanedDefaultConnections,
} from './llm-migrations'

let configuration: ConfigurationOfTest

beforeEach(() => {
  configuration = openConfiguration()
  vi.stubEnv('KORVANE_SECURITY_HOME', configuration.folder)
})
afterEach(() => {
  vi.unstubAllEnvs()
  configuration.close()
})

const anthropic: LlmConnection = {
  slug: 'main',
  name: 'Main',
  providerType: 'anthropic',
  authType: 'api_key',
  createdAt: 1,
}

/**
 * Builds on an empty configuration, so a test names only the settings it is about; anything it
 * gives, workspaces included, replaces the empty value.
 */
const store = (config: Partial<StoredConfig>) =>
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null, ...config })

/**
 * The order matters: the first step settles which connections exist, the second judges the
 * workspaces' defaults against them, and the third moves credentials to the slugs that the first
 * step gives to connections made from older settings.
 */
async function start(): Promise<void> {
  migrateLegacyLlmConnectionsConfig()
  migrateOrphanedDefaultConnections()
  await migrateLegacyCredentials()
}

describe('the list of connections', () => {
  it('starts with the first connection as default and refuses a slug twice', () => {
    expect(getDefaultLlmConnection()).toBeNull()
    // A creation time of 0 counts as missing and is replaced by the current time, which is checked
    // below.
    expect(addLlmConnection({ ...anthropic, createdAt: 0 })).toBe(true)
    expect(addLlmConnection({ ...anthropic, name: 'Twin' })).toBe(false)
    expect(getLlmConnections()).toMatchObject([{ name: 'Main' }])
    expect(getLlmConnection('main')?.createdAt).toBeGreaterThan(0)
    expect(getDefaultLlmConnection()).toBe('main')

    // The connection is stored, but its provider can't be run, so it is refused as the default and
    // the previous one stays.
    addLlmConnection({ ...anthropic, slug: 'old', providerType: 'copilot' })
    expect(setDefaultLlmConnection('old')).toBe(false)
    expect(getDefaultLlmConnection()).toBe('main')
  })

  it('updates only what is given and drops the fields of another kind of provider', () => {
    const endpoint = { api: 'anthropic-messages', supportsImages: true } as const
    addLlmConnection({
      ...anthropic,
      providerType: 'anthropic_compatible',
      baseUrl: 'http://a',
      customEndpoint: endpoint,
    })

    // An undefined value counts as not given, so it neither clears a field nor disturbs the
    // endpoint.
    expect(updateLlmConnection('main', { name: 'New', defaultModel: undefined })).toBe(true)
    expect(getLlmConnection('main')).toMatchObject({ name: 'New', baseUrl: 'http://a', customEndpoint: endpoint })

    // The custom endpoint goes because the new provider is not of the compatible kind, and the
    // empty address removes `baseUrl`. Slug and creation time stay.
    updateLlmConnection('main', { providerType: 'anthropic', baseUrl: '' })
    expect(getLlmConnection('main')).toEqual({ ...anthropic, name: 'New' })
    expect(updateLlmConnection('other', { name: 'New' })).toBe(false)
  })
})

describe('a start on an older configuration', () => {
  it('makes a connection with the chosen model and its token, and a second start changes nothing', async () => {
    // The chosen model is put on the new connection before the renames run, so the dated Sonnet
    // 4.5 id ends up as "claude-sonnet-4-6".
    store({ authType: 'oauth_token', model: 'claude-sonnet-4-5-20250929' })
    await getCredentialManager().setClaudeOAuthCredentials({ accessToken: 'token', refreshToken: 'refresh' })
    await start()

    const afterFirst = loadStoredConfig()
    expect(afterFirst).not.toHaveProperty('authType')
    expect(afterFirst?.defaultLlmConnection).toBe('claude-max')
    expect(getLlmConnection('claude-max')?.defaultModel).toBe('claude-sonnet-4-6')
    expect(await getCredentialManager().getLlmOAuth('claude-max')).toMatchObject({ accessToken: 'token' })
    expect(await getCredentialManager().getClaudeOAuthCredentials()).toBeNull()

    // By now the older settings are deleted and the token has moved, so nothing is left to
    // migrate.
    await start()
    expect(loadStoredConfig()).toEqual(afterFirst)
  })

  it("leaves another maker's model out of the connection", async () => {
    // "gpt-5" is passed over as no Anthropic model, so the choice falls to the provider's own
    // default, "claude-opus-4-6", which the renames then turn into "claude-opus-4-7".
    store({
      authType: 'api_key',
      customModel: 'gpt-5',
      model: 'gpt-5',
      modelDefaults: { anthropic: 'claude-opus-4-6' },
    })
    await start()
    expect(getLlmConnection('anthropic-api')?.defaultModel).toBe('claude-opus-4-7')
    // With no usable older choice, the connection's own default must survive.
    store({ llmConnections: [{ ...anthropic, defaultModel: 'claude-sonnet-4-6' }], model: 'gpt-5' })
    await start()
    expect(getLlmConnection('main')?.defaultModel).toBe('claude-sonnet-4-6')
  })

  it("keeps a custom endpoint's own model", async () => {
    // The address makes this a compatible connection. A model chosen for Anthropic is only put on
    // connections of the plain "anthropic" provider, so "glm-5" stays, even after a second start.
    store({ authType: 'api_key', anthropicBaseUrl: 'http://localhost:1', customModel: 'glm-5' })
    await getCredentialManager().setApiKey('key')
    await start()
    await start()
    expect(getLlmConnections()).toMatchObject([
      {
        slug: 'anthropic-api',
        providerType: 'anthropic_compatible',
        baseUrl: 'http://localhost:1',
        defaultModel: 'glm-5',
      },
    ])
    // The single key of the older version is now found under the slug of the connection made from
    // its settings.
    expect(await getCredentialManager().getLlmApiKey('anthropic-api')).toBe('key')
  })
})

it.each<Record<string, unknown>>([
  { llmConnections: 'text', networkProxy: 7 },
  {
    llmConnections: [
      null,
      {},
      { slug: 'odd' },
      { ...anthropic, models: [null, { id: 'claude-opus-4-6', name: 7 }], baseUrl: 7 },
    ],
    spellCheck: 'yes',
  },
])('starts on a damaged configuration with what is left of it: %j', async damaged => {
  store(damaged)
  await start()
  // Of the four damaged entries only the last can be used, despite its broken models and address;
  // a list that is plain text counts as empty.
  expect(getLlmConnections().map(({ slug }) => slug)).toEqual(Array.isArray(damaged.llmConnections) ? ['main'] : [])
  expect(getProxyEnvVars()).toEqual({})
})

it('drops retired providers and moves every default away from them', async () => {
  const root = join(configuration.folder, 'notes')
  // The workspace has to exist before the configuration is written below, which carries the
  // workspace list over; the start reaches workspace defaults through that list.
  createWorkspaceAtPath(root, 'Notes', { defaultLlmConnection: 'rock', model: 'claude-opus-4-5-20251101' })
  store({
    workspaces: loadStoredConfig()?.workspaces,
    defaultLlmConnection: 'rock',
    llmConnections: [
      { ...anthropic, slug: 'rock', providerType: 'bedrock' },
      { ...anthropic, slug: 'proxy', providerType: 'anthropic_compat', piAuthProvider: 'x' },
      anthropic,
    ],
  })
  await start()
  // "rock" is dropped with its retired provider, so the default passes to the first connection
  // that can run, which is "proxy" and not "main".
  expect(getDefaultLlmConnection()).toBe('proxy')
  expect(getLlmConnections()).toEqual([
    {
      ...anthropic,
      slug: 'proxy',
      providerType: 'anthropic_compatible',
      customEndpoint: { api: 'anthropic-messages' },
    },
    expect.objectContaining({ slug: 'main', defaultModel: 'claude-opus-4-7' }),
  ])
  // The first step renames the workspace's model. The second deletes its default connection
  // instead of choosing another.
  const { defaults } = loadWorkspaceConfig(root) ?? {}
  expect(defaults?.model).toBe('claude-opus-4-7')
  expect(defaults).not.toHaveProperty('defaultLlmConnection')
})

/**
 * The version appears twice in the name to show that a rename changes only the first: "Sonnet 4.6
 * (4.5)".
 */
const sonnet45 = { id: 'claude-sonnet-4-5-20250929', name: 'Sonnet 4.5 (4.5)' }

// Two old Opus ids that get the same new id collapse into one entry. The default "gone" is not
// listed, so it becomes the first listed model, which is then renamed. A compatible endpoint keeps
// its ids, as they belong to its own server.
it.each<{ given: Partial<LlmConnection>; expected: Partial<LlmConnection> }>([
  {
    given: { models: ['claude-opus-4-5-20251101', 'claude-opus-4-6'], defaultModel: 'claude-opus-4-5-20251101' },
    expected: { models: ['claude-opus-4-7'], defaultModel: 'claude-opus-4-7' },
  },
  {
    given: { models: [sonnet45], defaultModel: 'gone' },
    expected: { models: [{ id: 'claude-sonnet-4-6', name: 'Sonnet 4.6 (4.5)' }], defaultModel: 'claude-sonnet-4-6' },
  },
  {
    given: { providerType: 'anthropic_compatible', models: [sonnet45] },
    expected: { models: [sonnet45] },
  },
])('brings the models $given.models up to date', async ({ given, expected }) => {
  store({ llmConnections: [{ ...anthropic, ...given }] })
  await start()
  expect(getLlmConnection('main')).toMatchObject(expected)
})
