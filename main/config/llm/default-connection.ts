import { isRunnableLlmConnection, type LlmConnection } from '../../../common/config/llm-connection'
import type { StoredConfig } from '../../../common/config/stored-config'

export const findDefaultableLlmConnection = (config: StoredConfig): LlmConnection | undefined =>
  config.llmConnections?.find(isRunnableLlmConnection)

export const hasDefaultableLlmConnection = (config: StoredConfig, slug: string | undefined): boolean =>
  Boolean(slug) &&
  (config.llmConnections?.some(connection => connection.slug === slug && isRunnableLlmConnection(connection)) ?? false)

/** The named default if it can run, else the first connection that can. */
export const defaultLlmConnectionOf = (config: StoredConfig): string | undefined =>
  hasDefaultableLlmConnection(config, config.defaultLlmConnection)
    ? config.defaultLlmConnection
    : findDefaultableLlmConnection(config)?.slug

/** Corrects the configuration's default connection and answers whether it changed. */
export function ensureDefaultLlmConnection(config: StoredConfig): boolean {
  const slug = defaultLlmConnectionOf(config)
  if (slug === config.defaultLlmConnection) return false
  if (slug) config.defaultLlmConnection = slug
  else delete config.defaultLlmConnection
  return true
}
