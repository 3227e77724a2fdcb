import { isCompatProvider, isPiProvider, type LlmConnection } from '../../../common/config/llm-connection'
import { changeStoredConfig, loadOrCreateStoredConfig, loadStoredConfig, saveConfig } from '../stored-config'
import { defaultLlmConnectionOf, ensureDefaultLlmConnection, hasDefaultableLlmConnection } from './default-connection'

export const getLlmConnections = (): LlmConnection[] => loadStoredConfig()?.llmConnections ?? []

export const getLlmConnection = (slug: string): LlmConnection | null =>
  getLlmConnections().find(connection => connection.slug === slug) ?? null

/** The slug of the connection that sessions use when nothing else is said. */
export function getDefaultLlmConnection(): string | null {
  const config = loadStoredConfig()
  return (config && defaultLlmConnectionOf(config)) ?? null
}

/** False for a slug that names no connection the agent backend can run. */
export function setDefaultLlmConnection(slug: string): boolean {
  const config = loadStoredConfig()
  if (!config || !hasDefaultableLlmConnection(config, slug)) return false
  saveConfig({ ...config, defaultLlmConnection: slug })
  return true
}

/** False when the slug is taken. */
export function addLlmConnection(connection: LlmConnection): boolean {
  const config = loadOrCreateStoredConfig()
  const connections = config.llmConnections ?? []
  if (connections.some(({ slug }) => slug === connection.slug)) return false
  config.llmConnections = [...connections, { ...connection, createdAt: connection.createdAt || Date.now() }]
  ensureDefaultLlmConnection(config)
  saveConfig(config)
  return true
}

export type LlmConnectionUpdate = Partial<Omit<LlmConnection, 'slug'>>

/** Replaces what the update gives; an empty `baseUrl` removes the endpoint. False when there is no such connection. */
export function updateLlmConnection(slug: string, updates: LlmConnectionUpdate): boolean {
  if (!getLlmConnection(slug)) return false
  return changeStoredConfig(config => {
    config.llmConnections = config.llmConnections?.map(connection =>
      connection.slug === slug ? mergeConnection(connection, updates) : connection,
    )
  })
}

/** Keeps the known fields only, and those of one kind of provider only while the provider is of that kind. */
function mergeConnection(old: LlmConnection, updates: LlmConnectionUpdate): LlmConnection {
  const given: LlmConnectionUpdate = Object.fromEntries(
    Object.entries(updates).filter(([, value]) => value !== undefined),
  )
  const merged = { ...old, ...given }
  return {
    slug: old.slug,
    name: merged.name,
    providerType: merged.providerType,
    type: merged.type,
    authType: merged.authType,
    baseUrl: merged.baseUrl || undefined,
    models: merged.models,
    defaultModel: merged.defaultModel,
    modelSelectionMode: merged.modelSelectionMode,
    piAuthProvider: isPiProvider(merged.providerType) ? merged.piAuthProvider : undefined,
    customEndpoint: isCompatProvider(merged.providerType) ? merged.customEndpoint : undefined,
    managed: merged.managed,
    source: merged.source,
    editable: merged.editable,
    status: merged.status,
    statusReason: merged.statusReason,
    createdAt: merged.createdAt,
    lastUsedAt: merged.lastUsedAt,
  }
}
