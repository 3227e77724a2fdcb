import {
  isRunnableLlmConnection,
  type LlmConnection,
  type LlmProviderType,
} from '../../../common/config/llm-connection'
import type { StoredConfig } from '../../../common/config/stored-config'
import { getDefaultModelForConnection, getDefaultModelsForConnection } from '../../../common/model-catalogue'
import { debug } from '../../logging/debug-logger'
import { textOrNull } from '../../store/stored-values'
import type { CredentialId } from '../credentials/credential-id'
import { getCredentialManager } from '../credentials/credential-manager'
import { loadStoredConfig, saveConfig } from '../stored-config'
import { ensureDefaultLlmConnection, hasDefaultableLlmConnection } from './default-connection'
import { modelEntryId, renameConnectionModels, renameWorkspaceModels } from './model-renames'
import { ANTHROPIC_API_SLUG, CLAUDE_MAX_SLUG, isAnthropicModel, readOlderConnection } from './older-connection'
import { changeWorkspaceConfigs } from './workspace-defaults'

/** Settings that connections have taken the place of. */
const OLDER_KEYS = ['authType', 'anthropicBaseUrl', 'customModel', 'model', 'modelDefaults', 'openaiVariant'] as const

const RETIRED_PROVIDERS: ReadonlySet<LlmProviderType> = new Set<LlmProviderType>([
  'openai',
  'openai_compat',
  'openai_compatible',
  'local_openai_compatible',
  'copilot',
  'pi',
  'pi_compat',
  'bedrock',
  'vertex',
])

/** First step of a start: brings the connections and model ids of earlier versions up to date. */
export function migrateLegacyLlmConnectionsConfig(): void {
  const config = loadStoredConfig()
  if (!config) return
  const before = JSON.stringify(config)

  const stored = config.llmConnections ?? [readOlderConnection(config)].filter(connection => connection !== undefined)
  const connections = stored.filter(({ providerType }) => !RETIRED_PROVIDERS.has(providerType)).map(updateProviderType)
  config.llmConnections = connections
  ensureDefaultLlmConnection(config)

  // The chosen model comes after the back-fill, which replaces unlisted models, and may itself have been renamed.
  for (const connection of connections.filter(isRunnableLlmConnection)) backfillModels(connection)
  const chosenModel = olderChosenModel(config)
  const target = findAnthropicConnection(config, connections)
  if (chosenModel && target) target.defaultModel = chosenModel
  for (const connection of connections) renameConnectionModels(connection)
  renameWorkspaceModels(config.workspaces)

  for (const key of OLDER_KEYS) delete config[key]
  if (JSON.stringify(config) !== before) saveConfig(config)
}

function updateProviderType(connection: LlmConnection): LlmConnection {
  if (connection.providerType !== 'anthropic_compat') return connection
  const { piAuthProvider: _retired, ...rest } = connection
  return { ...rest, providerType: 'anthropic_compatible', customEndpoint: { api: 'anthropic-messages' } }
}

function backfillModels(connection: LlmConnection): void {
  const offered = getDefaultModelsForConnection(connection.providerType)
  if (offered.length > 0 && !connection.models?.length) connection.models = offered
  connection.defaultModel ||= getDefaultModelForConnection(connection.providerType)
  const listed = connection.models?.map(modelEntryId) ?? []
  if (connection.defaultModel && listed[0] && !listed.includes(connection.defaultModel)) {
    connection.defaultModel = listed[0]
  }
}

/** The model that was once chosen for all sessions, or for all of this provider. */
function olderChosenModel({ model, modelDefaults }: StoredConfig): string | null {
  const ofProvider: unknown =
    typeof modelDefaults === 'object' && modelDefaults ? Reflect.get(modelDefaults, 'anthropic') : undefined
  return [textOrNull(model), textOrNull(ofProvider)].find(id => id !== null && isAnthropicModel(id)) ?? null
}

function findAnthropicConnection(config: StoredConfig, connections: LlmConnection[]): LlmConnection | undefined {
  const candidates = connections.filter(connection => connection.providerType === 'anthropic')
  return candidates.find(connection => connection.slug === config.defaultLlmConnection) ?? candidates[0]
}

/** Second step of a start: no default may name a connection that is gone or can't be run. */
export function migrateOrphanedDefaultConnections(): void {
  const config = loadStoredConfig()
  if (!config) return
  const isChanged = ensureDefaultLlmConnection(config)
  const failureText = 'Failed to clean up workspace default connection references:'
  changeWorkspaceConfigs(config.workspaces, failureText, ({ defaults }) => {
    const slug = defaults.defaultLlmConnection
    if (!slug || hasDefaultableLlmConnection(config, slug)) return false
    delete defaults.defaultLlmConnection
    return true
  })
  if (isChanged) saveConfig(config)
}

/** Third step of a start: the single credentials of earlier versions move to the connections made from their settings. */
export async function migrateLegacyCredentials(): Promise<void> {
  const credentials = getCredentialManager()
  const { accessToken, refreshToken, expiresAt } = (await credentials.getClaudeOAuthCredentials()) ?? {}
  if (accessToken && !(await credentials.getLlmOAuth(CLAUDE_MAX_SLUG))) {
    await credentials.setLlmOAuth(CLAUDE_MAX_SLUG, { accessToken, refreshToken, expiresAt })
    await deleteMovedCredential({ type: 'claude_oauth' })
  }
  const apiKey = await credentials.getApiKey()
  if (apiKey && !(await credentials.getLlmApiKey(ANTHROPIC_API_SLUG))) {
    await credentials.setLlmApiKey(ANTHROPIC_API_SLUG, apiKey)
    await deleteMovedCredential({ type: 'anthropic_api_key' })
  }
}

async function deleteMovedCredential(id: CredentialId): Promise<void> {
  try {
    await getCredentialManager().delete(id)
    debug(`[storage] Moved the legacy ${id.type} credential to its connection`)
  } catch (error) {
    // The copy is in place, and the next start leaves the old entry alone.
    debug(`[storage] Failed to delete legacy ${id.type}::global:`, error)
  }
}
