import type { BackendAuthType, LlmAuthType } from '../../../common/config/llm-connection'

export interface ProviderCapabilities {
  /** The session's sources reach the backend through an HTTP server of their own. */
  needsHttpPoolServer: boolean
  /** How a branch finds the provider's turn that it forks from. */
  branchTurnAnchorStrategy: 'claude-message-uuid' | 'provider-sidecar' | 'message-turn-id'
}

interface ProviderAdapter {
  /** Names the backend's implementation. */
  adapterId: string
  capabilities: ProviderCapabilities
}

const PROVIDER_REGISTRY = {
  anthropic: {
    adapterId: 'claude-agent-sdk',
    capabilities: { needsHttpPoolServer: false, branchTurnAnchorStrategy: 'claude-message-uuid' },
  },
} satisfies Record<string, ProviderAdapter>

export type AgentProvider = keyof typeof PROVIDER_REGISTRY

export const getProviderAdapter = (provider: AgentProvider): ProviderAdapter => PROVIDER_REGISTRY[provider]
export const getProviderCapabilities = (provider: AgentProvider): ProviderCapabilities =>
  getProviderAdapter(provider).capabilities

const PI_BACKEND_REMOVED_MESSAGE = 'Pi backend has been removed. Use an Anthropic or neutral compatible connection.'

/** For a connection from before there were provider types. */
export function connectionTypeToProvider(type?: string): AgentProvider {
  if (type === 'openai' || type === 'openai-compat') {
    throw new Error(`${type} legacy connection type must be migrated to openai_compatible before backend resolution.`)
  }
  return 'anthropic'
}

/** Nothing for a connection whose credentials lie outside of the program. */
export const connectionAuthTypeToBackendAuthType = (authType: LlmAuthType): BackendAuthType | undefined =>
  authType === 'environment' || authType === 'none' ? undefined : authType

/** The provider that runs connections of a type. Fails for types that had a backend once. */
export function providerTypeToAgentProvider(providerType: string): AgentProvider {
  switch (providerType) {
    case 'pi':
    case 'pi_compat':
      throw new Error(PI_BACKEND_REMOVED_MESSAGE)
    case 'openai_compatible':
    case 'local_openai_compatible':
      throw new Error(
        `${providerType} requires a non-Pi OpenAI-compatible adapter. Pi compat routing has been removed from the product path.`,
      )
    default:
      return 'anthropic'
  }
}
