import { getValidClaudeOAuthToken } from '../../agent/oauth/claude-oauth-token'
import { resetManagedAnthropicAuthEnvVars, resolveAuthEnvVars } from '../../config/agent-program/auth-env'
import { getCredentialManager } from '../../config/credentials/credential-manager'
import { getDefaultLlmConnection, getLlmConnection } from '../../config/llm/llm-connections'
import { sessionLog } from '../session-platform'

/**
 * Checks that a connection, or the default one, can sign in, and removes the keys of earlier ones from this process.
 * Each agent gets its own copy; apps, installers and tool servers must not inherit any.
 */
export async function reinitializeAuth(connectionSlug?: string): Promise<void> {
  const slug = connectionSlug ?? getDefaultLlmConnection()
  const connection = slug ? getLlmConnection(slug) : null
  // Such a connection lives on the variables that the program was started with.
  if (connection?.authType !== 'environment') resetManagedAnthropicAuthEnvVars()
  // Until somebody signs in there is none.
  if (!slug) return sessionLog.info('No LLM connection slug available for reinitializeAuth')
  if (!connection) return sessionLog.error(`No LLM connection found for slug: ${slug}`)
  sessionLog.info(`Reinitializing auth for connection: ${slug} (${connection.authType})`)
  try {
    const credentials = getCredentialManager()
    const { success, warning } = await resolveAuthEnvVars(connection, slug, credentials, getValidClaudeOAuthToken)
    if (success) sessionLog.info(`Auth resolved for connection: ${slug}`)
    else sessionLog.error(`Auth resolution failed for ${slug}: ${warning}`)
  } catch (error) {
    sessionLog.error('Failed to reinitialize auth:', error)
    throw error
  }
}
