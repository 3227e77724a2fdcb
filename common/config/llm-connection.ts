export type LlmProviderType =
  | 'anthropic'
  | 'anthropic_compatible'
  | 'openai_compatible'
  | 'local_openai_compatible'
  | 'openai'
  | 'openai_compat'
  | 'pi'
  | 'pi_compat'
  | 'copilot'
  // Read from older configurations and migrated at start-up.
  | 'anthropic_compat'
  | 'bedrock'
  | 'vertex'

export type LlmAuthType =
  | 'api_key'
  | 'api_key_with_endpoint'
  | 'oauth'
  | 'iam_credentials'
  | 'bearer_token'
  | 'service_account_file'
  | 'environment'
  | 'none'

/** How a backend signs in with credentials that the program keeps. */
export type BackendAuthType = Exclude<LlmAuthType, 'environment' | 'none'>

export type LlmModelEntry = string | { id: string; name?: string; [key: string]: unknown }

/** One way of reaching a language model. Its secrets live in the credential store, under its slug. */
export interface LlmConnection {
  slug: string
  name: string
  providerType: LlmProviderType
  authType: LlmAuthType
  type?: string
  baseUrl?: string
  models?: LlmModelEntry[]
  defaultModel?: string
  modelSelectionMode?: 'automaticallySyncedFromProvider' | 'userDefined3Tier'
  piAuthProvider?: string
  customEndpoint?: { api: 'openai-completions' | 'anthropic-messages'; supportsImages?: boolean }
  managed?: boolean
  source?: 'user' | 'server' | 'legacy'
  editable?: boolean
  status?: string
  statusReason?: string
  createdAt: number
  lastUsedAt?: number
}

export const isAnthropicProvider = (providerType: string): boolean =>
  providerType === 'anthropic' || providerType === 'anthropic_compatible'

export const isPiProvider = (providerType: string): boolean => providerType === 'pi' || providerType === 'pi_compat'

export const isCompatProvider = (providerType: string): boolean =>
  providerType === 'anthropic_compatible' ||
  providerType === 'openai_compatible' ||
  providerType === 'local_openai_compatible'

/** Whether the agent backend can run this connection. */
export const isRunnableLlmConnection = (connection: Pick<LlmConnection, 'providerType'>): boolean =>
  isAnthropicProvider(connection.providerType)

export interface ListedLlmConnection extends LlmConnection {
  isDefault: boolean
  /** Whether its credentials are there, as far as it needs any. */
  isAuthenticated: boolean
}

export interface ListedLlmConnections {
  connections: ListedLlmConnection[]
  defaultSlug: string | null
}

/** Whether the signed-in account brings a language model of its own. */
export interface ProvisionedLlmResult {
  configured: boolean
  /** Why not. */
  reason?: string
  modelCount: number
  firstModel?: string
}
