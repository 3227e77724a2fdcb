import { getCredentialManager } from '../config/credentials/credential-manager'
import { getDefaultLlmConnection, getLlmConnection } from '../config/llm/llm-connections'
import type { McpValidationResult, RemoteServerToValidate } from '../sources/mcp/mcp-validation'
import { failureReason } from './tool-result'

type RemoteServer = Pick<RemoteServerToValidate, 'mcpUrl' | 'mcpTransport' | 'mcpHeaders' | 'mcpAccessToken'>

/** Checks a remote server with the default connection's credentials and model. Never fails. */
export async function checkRemoteServer(server: RemoteServer): Promise<McpValidationResult> {
  try {
    const slug = getDefaultLlmConnection()
    const connection = slug ? getLlmConnection(slug) : null
    const credentials = connection && (await readCredentials(connection.slug, connection.authType))
    if (!credentials) return { success: false, error: 'No Claude API key or OAuth token configured' }
    if (!connection.defaultModel) {
      return { success: false, error: 'No model configured for the current LLM connection' }
    }
    // Loaded only now: the MCP library would hold back the start.
    const { validateMcpConnection } = await import('../sources/mcp/mcp-validation')
    return await validateMcpConnection({ ...server, ...credentials, model: connection.defaultModel })
  } catch (error) {
    return { success: false, error: failureReason(error) }
  }
}

async function readCredentials(
  slug: string,
  authType: string,
): Promise<Pick<RemoteServerToValidate, 'claudeApiKey' | 'claudeOAuthToken'> | undefined> {
  if (authType === 'oauth') {
    const token = (await getCredentialManager().getLlmOAuth(slug))?.accessToken
    return token ? { claudeOAuthToken: token } : undefined
  }
  if (!['api_key', 'api_key_with_endpoint', 'bearer_token'].includes(authType)) return undefined
  const key = await getCredentialManager().getLlmApiKey(slug)
  return key ? { claudeApiKey: key } : undefined
}
