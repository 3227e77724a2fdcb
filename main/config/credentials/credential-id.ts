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
export function credentialIdToAccount({ type, connectionSlug, workspaceId, sourceId }: CredentialId): string {
  const scope = (() => {
    if (isLlmCredential(type) && connectionSlug) return [connectionSlug]
    if (type === 'workspace_oauth' && workspaceId) return [workspaceId]
    if (isSourceCredential(type) && workspaceId && sourceId) return [workspaceId, sourceId]
    return [GLOBAL_SCOPE]
  })()
  return [type, ...scope].join(DELIMITER)
}

/** Nothing for a name that can't be read back, such as one whose scope holds the delimiter. */
export function accountToCredentialId(account: string): CredentialId | undefined {
  const [type = '', first = '', second = '', ...rest] = account.split(DELIMITER)
  const partCount = account.split(DELIMITER).length
  if (!isValidCredentialType(type) || rest.length > 0) return undefined
  if (isLlmCredential(type) && partCount === 2) return { type, connectionSlug: first }
  if (type === 'workspace_oauth' && partCount === 2) return { type, workspaceId: first }
  if (isSourceCredential(type) && partCount === 3) return { type, workspaceId: first, sourceId: second }
  return partCount === 2 && first === GLOBAL_SCOPE ? { type } : undefined
}
