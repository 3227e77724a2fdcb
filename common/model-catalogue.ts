import type { LlmAuthType, LlmModelEntry, LlmProviderType } from './config/llm-connection'

interface CatalogueModel {
  name: string
  /** In tokens. A million marks a model that takes the "[1m]" suffix. */
  contextWindow: number
  /** Offered by new connections; the others are known because older settings name them. */
  isOffered: boolean
}

const MODELS: Readonly<Record<string, CatalogueModel>> = {
  'claude-opus-4-7': { name: 'Claude Opus 4.7', contextWindow: 1_000_000, isOffered: true },
  'claude-sonnet-4-6': { name: 'Claude Sonnet 4.6', contextWindow: 1_000_000, isOffered: true },
  'claude-opus-4-6': { name: 'Claude Opus 4.6', contextWindow: 1_000_000, isOffered: false },
  'claude-opus-4-5-20251101': { name: 'Claude Opus 4.5', contextWindow: 200_000, isOffered: false },
  'claude-sonnet-4-5-20250929': { name: 'Claude Sonnet 4.5', contextWindow: 200_000, isOffered: false },
}

/** The model of a session when neither the session nor its connection names one. */
export const DEFAULT_MODEL = 'claude-opus-4-7'

const findModel = (modelId: string): CatalogueModel | undefined =>
  Object.hasOwn(MODELS, modelId) ? MODELS[modelId] : undefined

/** Nothing for an unknown id: any provider may offer it. */
export const getModelProvider = (modelId: string): 'anthropic' | undefined =>
  findModel(modelId) ? 'anthropic' : undefined

export const getModelContextWindow = (modelId: string): number | undefined => findModel(modelId)?.contextWindow

/** Haiku and the generations before 4.6 take a budget for thinking only. Endpoints name them with and without a date. */
export const lacksAdaptiveThinking = (modelId: string): boolean =>
  /haiku|claude-3|(?:opus|sonnet)-4(?:[-.][015](?!\d)|-\d{8}|$)/i.test(modelId)

/** The models of a new connection. A compatible endpoint names its own. */
export function getDefaultModelsForConnection(providerType: LlmProviderType): LlmModelEntry[] {
  if (providerType !== 'anthropic') return []
  return Object.entries(MODELS).flatMap(([id, { name, isOffered }]) => (isOffered ? [{ id, name }] : []))
}

export const getDefaultModelForConnection = (providerType: LlmProviderType): string | undefined =>
  providerType === 'anthropic' ? DEFAULT_MODEL : undefined

const AUTH_TYPES: Partial<Record<LlmProviderType, readonly LlmAuthType[]>> = {
  anthropic: ['api_key', 'oauth', 'bearer_token', 'environment'],
  anthropic_compatible: ['api_key', 'api_key_with_endpoint', 'bearer_token', 'oauth', 'environment', 'none'],
}

/** Whether the provider takes this way of signing in. Providers that can't be run take none. */
export const isValidProviderAuthCombination = (providerType: LlmProviderType, authType: LlmAuthType): boolean =>
  AUTH_TYPES[providerType]?.includes(authType) ?? false
