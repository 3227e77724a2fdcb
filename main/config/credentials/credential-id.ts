const LLM_CREDENTIAL_TYPES = ['llm_api_key', 'llm_oauth', 'llm_iam', 'llm_service_account'] as const

export const SOURCE_CREDENTIAL_TYPES = [
  'source_oauth',
  'source_bearer',
  'source_apikey',
  'source_basic',
  'source_config',
] as const

export const VALID_CREDENTIAL_TYPES = [
  // The single credentials of earlier versions.
  'anthropic_api_key',
  'claude_oauth',
  ...LLM_CREDENTIAL_TYPES,
  'workspace_oauth',
  ...SOURCE_CREDENTIAL_TYPES,
] as const

export type CredentialType = (typeof VALID_CREDENTIAL_TYPES)[number]
export type LlmCredentialType = (typeof LLM_CREDENTIAL_TYPES)[number]

/** Names one secret: its kind, and whom it belongs to. */
export interface CredentialId {
  type: CredentialType
  connectionSlug?: string
  workspaceId?: string
  sourceId?: string
}

/** One record for all kinds of credentials: `value` is always the main secret, the rest depends on the kind. */
export interface StoredCredential {
  value: string
  refreshToken?: string
  /** Milliseconds since the epoch. */
  expiresAt?: number
  idToken?: string
  tokenType?: string
  clientId?: string
  clientSecret?: string
  /** How the secret is sent to the token endpoint. */
  clientAuth?: 'client_secret_basic' | 'client_secret_post'
  /** Who issued the token, where a source names that itself. Refresh token and client secret go nowhere else. */
  tokenEndpoint?: string
  /** What the token is for, by its own name. */
  resource?: string
  /** Where a Claude token came from, such as "native" after a refresh. */
  source?: string
  awsAccessKeyId?: string
  awsRegion?: string
  awsSessionToken?: string
  gcpProjectId?: string
  gcpRegion?: string
  serviceAccountEmail?: string
}

const DELIMITER = '::'
const GLOBAL_SCOPE = 'global'

const isOneOf = (types: readonly string[], type: string): boolean => types.includes(type)

export const isValidCredentialType = (value: string): value is CredentialType => isOneOf(VALID_CREDENTIAL_TYPES, value)
export const isLlmCredential = (type: string): type is LlmCredentialType => isOneOf(LLM_CREDENTIAL_TYPES, type)
export const isSourceCredential = (type: string): boolean => isOneOf(SOURCE_CREDENTIAL_TYPES, type)

/** The name under which the credential file keeps the secret. */
export const credentialIdToAccount = (id: CredentialId): string => [id.type, ...scopeOf(id)].join(DELIMITER)

function scopeOf({ type, connectionSlug, workspaceId, sourceId }: CredentialId): string[] {
  if (isLlmCredential(type) && connectionSlug) return [connectionSlug]
  if (type === 'workspace_oauth' && workspaceId) return [workspaceId]
  if (isSourceCredential(type) && workspaceId && sourceId) return [workspaceId, sourceId]
  return [GLOBAL_SCOPE]
}

/** Nothing for a name that can't be read back, such as one whose scope holds the delimiter. */
export function accountToCredentialId(account: string): CredentialId | undefined {
  const [type = '', ...scope] = account.split(DELIMITER)
  const [owner, sourceId] = scope
  if (!isValidCredentialType(type)) return undefined
  if (isSourceCredential(type) && scope.length === 2) return { type, workspaceId: owner, sourceId }
  if (scope.length !== 1) return undefined
  if (isLlmCredential(type)) return { type, connectionSlug: owner }
  if (type === 'workspace_oauth') return { type, workspaceId: owner }
  return owner === GLOBAL_SCOPE ? { type } : undefined
}
