import { errorText } from '../../../common/error-text'
import { createCallbackServer } from './callback-server'
import { buildOAuthDeeplinkUrl, generateState, type OAuthSessionContext } from './oauth-basics'
import { openUrl } from './open-url'
import type { ProviderTokens } from './token-request'

export type ProviderOAuthResult<Identity> =
  ({ success: true } & ProviderTokens & Identity) | { success: false; error: string }

interface ProviderFlow<Identity> {
  provider: 'Google' | 'Slack' | 'Microsoft'
  sessionContext?: OAuthSessionContext
  /** Where the provider sends the browser, given the callback server's address. */
  redirectUri(serverUrl: string): string
  authorizationUrl(redirectUri: string, state: string): string
  /** A better text than the provider's own for why it refused. */
  explainRefusal?(error: string, description: string): string | undefined
  exchangeCode(code: string, redirectUri: string): Promise<ProviderTokens & Identity>
}

/** Signs in at a provider in the user's browser. Never fails: the result tells what went wrong. */
export async function runProviderFlow<Identity>(flow: ProviderFlow<Identity>): Promise<ProviderOAuthResult<Identity>> {
  try {
    const state = generateState()
    const server = await createCallbackServer({ state, deeplinkUrl: buildOAuthDeeplinkUrl(flow.sessionContext) })
    try {
      const redirectUri = flow.redirectUri(server.url)
      await openUrl(flow.authorizationUrl(redirectUri, state))
      const { query } = await server.promise
      const { error, error_description: description = '' } = query
      if (error) throw new Error(flow.explainRefusal?.(error, description) ?? (description || error))
      if (!query.code) throw new Error('No authorization code received')
      return { success: true, ...(await flow.exchangeCode(query.code, redirectUri)) }
    } finally {
      server.close()
    }
  } catch (error) {
    return { success: false, error: errorText(error) || `Unknown error during ${flow.provider} OAuth` }
  }
}
