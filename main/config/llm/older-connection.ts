/*
 * Builds one connection record from the flat top-level settings of an older configuration.
 * authType and the presence of a base URL choose the kind, and the kind decides which models are
 * listed and whether the stored model may become the default. Nothing is saved here: the caller
 * gets the record, or undefined when authType is neither 'oauth_token' nor 'api_key'.
 */
import type { LlmConnection } from '../../../common/config/llm-connection'
import type { StoredConfig } from '../../../common/config/stored-config'
import { getDefaultModelsForConnection } from '../../../common/model-catalogue'
import { textOrNull } from '../../store/stored-values'
import { currentModelId } from './model-renames'

export const CLAUDE_MAX_SLUG = 'claude-max'
export const ANTHROPIC_API_SLUG = 'anthropic-api'

/** Older settings also held models of other makers, whose connections are gone. */
export const isAnthropicModel = (modelId: string): boolean => /claude|opus|sonnet|haiku/i.test(modelId)

/** Configurations from before there were connections describe a single one in their top-level settings. */
export function readOlderConnection(config: StoredConfig): LlmConnection | undefined {
  const baseUrl = textOrNull(config.anthropicBaseUrl)
  const model = textOrNull(config.customModel)
  const kind = connectionKind(config.authType, baseUrl !== null)
  if (!kind) return undefined
  // A compatible endpoint keeps any stored model id, and keeps it unrenamed. For the provider
  // itself 'gpt-4' is dropped, while 'claude-opus-4-5-20251101' comes out as 'claude-opus-4-7'.
  const isOwnModel = kind.providerType === 'anthropic_compatible' || (model !== null && isAnthropicModel(model))
  return {
    ...kind,
    ...(baseUrl && { baseUrl }),
    models: getDefaultModelsForConnection(kind.providerType),
    ...(model && isOwnModel && { defaultModel: kind.providerType === 'anthropic' ? currentModelId(model) : model }),
    createdAt: Date.now(),
  }
}

function connectionKind(authType: unknown, hasEndpoint: boolean): Omit<LlmConnection, 'createdAt'> | undefined {
  if (authType === 'oauth_token') {
    return { slug: CLAUDE_MAX_SLUG, name: 'Claude Max', providerType: 'anthropic', authType: 'oauth' }
  }
  if (authType !== 'api_key') return undefined
  if (!hasEndpoint) {
    return { slug: ANTHROPIC_API_SLUG, name: 'Anthropic (API Key)', providerType: 'anthropic', authType: 'api_key' }
  }
  // Shares its slug with the plain API key kind, so code that tells the two apart has to look at
  // providerType.
  return {
    slug: ANTHROPIC_API_SLUG,
    name: 'Custom Anthropic-Compatible',
    providerType: 'anthropic_compatible',
    authType: 'api_key_with_endpoint',
    customEndpoint: { api: 'anthropic-messages' },
  }
}
