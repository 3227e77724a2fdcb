/*
 * Talks to an Anthropic endpoint for two purposes: listing its models and testing a stored
 * connection. The listing follows the pages of the models endpoint, then filters and reshapes the
 * entries, and it throws on any failure. The test picks the credential by the connection's auth
 * type and passes it on to a validation, with problems such as a missing key returned as a result.
 */
import { z } from 'zod'
import type { LlmConnection } from '../../../common/config/llm-connection'
import { DEFAULT_MODEL, getModelContextWindow } from '../../../common/model-catalogue'
import { type ConnectionTestResult, validateAnthropicConnection } from '../../config/agent-program/connection-test'
import type { CredentialManager } from '../../config/credentials/credential-manager'
import { inheritedCredentials } from '../backend/connection-environment'
import { endpointOf } from '../errors/diagnostics'
import { getValidClaudeOAuthToken } from '../oauth/claude-oauth-token'
import { requestProvider } from '../provider-request'

const PAGE_TIMEOUT_MS = 30_000

const modelPageSchema = z.object({
  data: z.array(z.object({ id: z.string(), display_name: z.string() })),
  has_more: z.boolean().optional(),
  last_id: z.string().nullish(),
})

export interface ProviderModel {
  id: string
  name: string
  shortName: string
  description: string
  provider: 'anthropic'
  contextWindow: number
}

/** The Claude models that the connection's endpoint offers, without those too old for agents. */
export async function fetchModels(
  { baseUrl }: Pick<LlmConnection, 'baseUrl'>,
  { apiKey, oauthAccessToken }: { apiKey?: string; oauthAccessToken?: string },
): Promise<{ models: ProviderModel[] }> {
  if (!apiKey && !oauthAccessToken) throw new Error('Anthropic credentials required to fetch models')
  // With both credentials present the API key wins and the OAuth token isn't sent.
  const headers = {
    'anthropic-version': '2023-06-01',
    ...(apiKey ? { 'x-api-key': apiKey } : { authorization: `Bearer ${oauthAccessToken}` }),
  }
  const entries: z.infer<typeof modelPageSchema>['data'] = []
  let lastId: string | null | undefined
  do {
    // The first page is asked for without `after_id`; later ones name the last entry already
    // received.
    const parameters = new URLSearchParams({ limit: '100', ...(lastId && { after_id: lastId }) })
    // Trailing slashes are cut so that a base URL ending in one doesn't lead to `//v1/models`.
    const url = `${endpointOf(baseUrl).replace(/\/+$/, '')}/v1/models?${parameters}`
    const reply = await requestProvider(url, { method: 'GET', headers, timeout: PAGE_TIMEOUT_MS })
    if (!reply.ok) throw new Error(`Anthropic /v1/models failed: ${reply.status} ${reply.statusText}`)
    // A body that isn't JSON or lacks the expected fields throws here, and the pages already
    // collected are dropped with it.
    const page = modelPageSchema.parse(JSON.parse(reply.body))
    entries.push(...page.data)
    // A page that ends where it began would be asked for without end.
    lastId = page.has_more && page.last_id !== lastId ? page.last_id : undefined
  } while (lastId)
  // Tested before the filter, so an endpoint that lists only other models yields an empty list and
  // no error.
  if (entries.length === 0) throw new Error('No models returned from Anthropic API')

  const models = entries
    .filter(({ id }) => id.startsWith('claude-') && !/^claude-(?:2|instant|1)/.test(id))
    .map(({ id, display_name }) => ({
      id,
      name: display_name,
      shortName: shortNameOf(id),
      description: '',
      provider: 'anthropic' as const,
      contextWindow: getModelContextWindow(id) ?? 200_000,
    }))
  return { models }
}

/** "Haiku" for claude-3-5-haiku-20241022. */
function shortNameOf(modelId: string): string {
  // The date has to go first, or the version in front of it wouldn't stand at the end:
  // claude-sonnet-4-20250514 becomes sonnet-4, then sonnet, then "Sonnet".
  const model = modelId
    .replace('claude-', '')
    .replace(/-\d{8}$/, '')
    .replace(/-latest$/, '')
  const variant = model
    .replace(/^[\d.-]+/, '')
    .replace(/-[\d.]+$/, '')
    .replace(/^-/, '')
  // An id of nothing but digits has no variant left, so the version itself is returned.
  return variant ? variant.charAt(0).toUpperCase() + variant.slice(1) : model
}

/** Whether a stored connection works. A bad credential or endpoint is an answer, not a failure. */
export async function validateStoredConnection(
  slug: string,
  connection: LlmConnection,
  credentials: Pick<CredentialManager, 'getLlmApiKey'>,
): Promise<ConnectionTestResult> {
  const { providerType, authType, baseUrl, defaultModel } = connection
  const failed = (error: string): ConnectionTestResult => ({ success: false, error })
  // A function, so the credential store is only read for the auth types that keep a key there.
  const storedKey = async () => (await credentials.getLlmApiKey(slug)) ?? undefined
  let key: { apiKey?: string; oauthToken?: string } = {}
  switch (authType) {
    case 'oauth': {
      // Leaves `key` empty, so OAuth for another provider ends in the general credentials error
      // below.
      if (providerType !== 'anthropic') break
      const { accessToken, migrationRequired } = await getValidClaudeOAuthToken(slug)
      // A valid token is enough here; no model request is made with it.
      if (accessToken) return { success: true }
      return failed(migrationRequired?.message ?? 'OAuth token expired. Please re-authenticate.')
    }
    case 'api_key':
    case 'api_key_with_endpoint':
      key = { apiKey: await storedKey() }
      break
    case 'bearer_token':
      // Kept in the same store as API keys but passed on as a token.
      key = { oauthToken: await storedKey() }
      break
    case 'environment':
      key = { apiKey: inheritedCredentials().ANTHROPIC_API_KEY }
      if (!key.apiKey) return failed('ANTHROPIC_API_KEY environment variable not set')
      break
    case 'none':
      // Local endpoints take any key, but the agent program wants one.
      key = { apiKey: 'ollama' }
  }
  // Catches a stored key that is missing or empty, and any auth type the switch doesn't handle.
  if (!key.apiKey && !key.oauthToken) return failed('Could not retrieve credentials')
  return validateAnthropicConnection({ ...key, model: defaultModel ?? DEFAULT_MODEL, baseUrl })
}
