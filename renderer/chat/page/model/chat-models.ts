import type { ListedLlmConnections, LlmModelEntry } from '../../../../common/config/llm-connection'
import { uniqueStrings } from '../../../../common/unique-strings'

const DEFAULT_CHAT_MODEL = 'deepseek-v4-flash'

export interface OfferedModels {
  models: string[]
  /** The connection's own choice. */
  defaultModel?: string
}

/** The models of the default connection, and the one that the account is known to have. */
export function offerChatModels({ connections, defaultSlug }: ListedLlmConnections, firstModel = ''): OfferedModels {
  const connection = connections.find(({ slug }) => slug === defaultSlug) ?? connections[0]
  const ids = [...(connection?.models ?? []).map(normalizeModelEntry), firstModel]
  return { models: uniqueStrings(ids), defaultModel: connection?.defaultModel }
}

export const normalizeModelEntry = (entry: LlmModelEntry): string =>
  typeof entry === 'string' ? entry : entry.id || entry.name || ''

/** The model for those who have not chosen one; empty when none is offered. */
export function resolveDefaultChatModel({ models, defaultModel }: OfferedModels): string {
  if (models.includes(DEFAULT_CHAT_MODEL)) return DEFAULT_CHAT_MODEL
  return (defaultModel && models.includes(defaultModel) ? defaultModel : models[0]) ?? ''
}
