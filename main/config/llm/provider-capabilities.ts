/*
 * Answers which features the connections of a provider type support. A fixed table holds the flags
 * for each listed type, and the lookup returns a new object from it in which a custom endpoint can
 * override the images flag alone.
 */
import type { LlmConnection, LlmProviderType } from '../../../common/config/llm-connection'

export interface LlmProviderCapabilities {
  toolCalling: boolean
  streaming: boolean
  thinking: boolean
  images: boolean
  structuredOutput: boolean
  /** Marks for the provider's prompt cache. */
  cacheControl: boolean
  serverSideWebSearch: boolean
}

/**
 * Table entries spread this first, so a flag that an entry doesn't name is off.
 */
const NONE: LlmProviderCapabilities = {
  toolCalling: false,
  streaming: false,
  thinking: false,
  images: false,
  structuredOutput: false,
  cacheControl: false,
  serverSideWebSearch: false,
}

const DEFAULT_LLM_PROVIDER_CAPABILITIES: Partial<Record<LlmProviderType, LlmProviderCapabilities>> = {
  anthropic: {
    ...NONE,
    toolCalling: true,
    streaming: true,
    thinking: true,
    images: true,
    structuredOutput: true,
    cacheControl: true,
  },
  anthropic_compatible: { ...NONE, toolCalling: true, streaming: true },
  openai_compatible: { ...NONE, streaming: true },
  local_openai_compatible: { ...NONE, streaming: true },
  pi: { ...NONE, toolCalling: true, streaming: true, thinking: true, images: true },
  pi_compat: { ...NONE, streaming: true },
}

/** What connections of this kind can do. A custom endpoint may say for itself whether it takes images. */
export function getLlmProviderCapabilities(
  providerType: LlmProviderType,
  customEndpoint?: LlmConnection['customEndpoint'],
): LlmProviderCapabilities {
  const capabilities = DEFAULT_LLM_PROVIDER_CAPABILITIES[providerType] ?? NONE
  // With ?? an explicit false counts as an answer: it turns images off for anthropic, as true
  // turns them on for anthropic_compatible. The spread leaves the shared table untouched.
  return { ...capabilities, images: customEndpoint?.supportsImages ?? capabilities.images }
}
