import { isAnthropicProvider, type LlmConnection } from '../../../common/config/llm-connection'
import { log } from '../../logging/product-log'
import type { CredentialManager } from '../credentials/credential-manager'

const PROVIDER_VARIABLES = [
  'ANTHROPIC_BASE_URL',
  'ANTHROPIC_API_KEY',
  'ANTHROPIC_AUTH_TOKEN',
  'CLAUDE_CODE_OAUTH_TOKEN',
] as const

type ProviderVariables = Partial<Record<(typeof PROVIDER_VARIABLES)[number], string>>

export interface ResolvedAuthEnv {
  /** Also on failure: the endpoint may be known when the key is missing. */
  envVars: ProviderVariables
  success: boolean
  /** Why it failed. */
  warning?: string
}

/** Answers a valid Claude token for a connection, refreshed when needed. */
export type ClaudeTokenSource = (connectionSlug: string) => Promise<{ accessToken?: string | null }>

/** Removes from this process whatever `resolveAuthEnvVars` can set, so that no older key outlives its connection. */
export function resetManagedAnthropicAuthEnvVars(): void {
  for (const name of PROVIDER_VARIABLES) delete process.env[name]
}

/** The variables through which the agent program learns a connection's endpoint and credential. */
export async function resolveAuthEnvVars(
  connection: LlmConnection,
  slug: string,
  credentials: Pick<CredentialManager, 'getLlmApiKey' | 'getLlmOAuth'>,
  getValidClaudeToken: ClaudeTokenSource,
): Promise<ResolvedAuthEnv> {
  const { providerType, authType, baseUrl } = connection
  if (!isAnthropicProvider(providerType)) return { envVars: {}, success: true }

  // Read before the first await: callers change this variable right after the call.
  const endpoint = baseUrl || process.env.ANTHROPIC_BASE_URL
  const envVars: ProviderVariables = endpoint ? { ANTHROPIC_BASE_URL: endpoint } : {}
  const failed = (warning: string): ResolvedAuthEnv => ({ envVars, success: false, warning })

  switch (authType) {
    case 'environment':
      return { envVars, success: true }
    case 'api_key':
    case 'api_key_with_endpoint':
    case 'bearer_token': {
      const key = await credentials.getLlmApiKey(slug)
      if (!key && !baseUrl) return failed(`No API key found for: ${slug}`)
      if (!key) envVars.ANTHROPIC_API_KEY = 'not-needed'
      else Object.assign(envVars, keyVariables(key, connection))
      break
    }
    case 'oauth': {
      const isOwnProvider = providerType === 'anthropic'
      const tokens = await (isOwnProvider ? getValidClaudeToken(slug) : credentials.getLlmOAuth(slug))
      if (!tokens?.accessToken) {
        return failed(isOwnProvider ? `Failed to get OAuth token for: ${slug}` : `No OAuth token found for: ${slug}`)
      }
      envVars.CLAUDE_CODE_OAUTH_TOKEN = tokens.accessToken
      break
    }
  }
  logVariables(connection, slug, envVars)
  return { envVars, success: true }
}

/** Custom endpoints differ in the header they read the key from, so they get it in both. */
function keyVariables(key: string, { authType, baseUrl }: LlmConnection): ProviderVariables {
  if (authType === 'bearer_token') return { ANTHROPIC_AUTH_TOKEN: key }
  const isCustomEndpoint = authType === 'api_key_with_endpoint' || Boolean(baseUrl)
  return { ANTHROPIC_API_KEY: key, ...(isCustomEndpoint && { ANTHROPIC_AUTH_TOKEN: key }) }
}

function logVariables({ providerType, authType }: LlmConnection, slug: string, envVars: ProviderVariables): void {
  const key = envVars.ANTHROPIC_API_KEY
  log.info(
    `[auth] resolveAuthEnvVars slug=${slug} providerType=${providerType} authType=${authType}` +
      ` baseUrl=${envVars.ANTHROPIC_BASE_URL ?? '<official>'} keys=[${Object.keys(envVars).join(',')}]` +
      ` apiKey=${key ? `(set,len=${key.length})` : '<unset>'}` +
      ` authToken=${envVars.ANTHROPIC_AUTH_TOKEN ? '(set)' : '<unset>'}`,
  )
}
