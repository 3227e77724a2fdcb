/*
 * Signs a user in at Microsoft for one service or a given set of scopes, and renews the tokens
 * later. The sign-in hands runProviderFlow the address, the code exchange and the profile lookup
 * as functions; that flow supplies the state, runs the callback server and opens the browser. A
 * renewal needs no browser and goes straight to the token endpoint.
 */
import { z } from 'zod'
import type { MicrosoftService } from '../../../common/sources/source-types'
import { MICROSOFT_ENDPOINTS } from '../../config/endpoints'
import { generatePKCE, type OAuthSessionContext, withQuery } from './oauth-basics'
import { type ProviderOAuthResult, runProviderFlow } from './provider-flow'
import { fetchInTime, type ProviderTokens, postForm, readProviderTokens, readTokenFields } from './token-request'

/**
 * Read once, when the module loads; setting the variable later has no effect.
 */
const { MICROSOFT_OAUTH_CLIENT_ID = '' } = process.env

const graphScope = (name: string): string => MICROSOFT_ENDPOINTS.scopePrefix + name

/** Every service needs the user's profile and a token that can be renewed. */
const COMMON_SCOPES = [graphScope('User.Read'), 'offline_access']

const MICROSOFT_SERVICE_SCOPES: Record<MicrosoftService, readonly string[]> = {
  outlook: [graphScope('Mail.ReadWrite'), graphScope('Mail.Send'), ...COMMON_SCOPES],
  'microsoft-calendar': [graphScope('Calendars.ReadWrite'), ...COMMON_SCOPES],
  onedrive: [graphScope('Files.ReadWrite'), ...COMMON_SCOPES],
  teams: [graphScope('Chat.ReadWrite'), graphScope('ChannelMessage.Send'), ...COMMON_SCOPES],
  sharepoint: [graphScope('Sites.ReadWrite.All'), ...COMMON_SCOPES],
}

/**
 * A non-empty scopes list takes precedence over service.
 */
export interface MicrosoftOAuthOptions {
  service?: MicrosoftService
  scopes?: readonly string[]
  sessionContext?: OAuthSessionContext
}

/**
 * Either field may be null or absent, for which lookUpEmail has its fallbacks.
 */
const profileSchema = z.object({ mail: z.string().nullish(), userPrincipalName: z.string().nullish() })

export async function startMicrosoftOAuth(
  options: MicrosoftOAuthOptions,
): Promise<ProviderOAuthResult<{ email: string }>> {
  // Returned and not thrown, in the same form that runProviderFlow gives its failures.
  if (!MICROSOFT_OAUTH_CLIENT_ID) {
    const error = 'Microsoft OAuth not configured. Set MICROSOFT_OAUTH_CLIENT_ID environment variable.'
    return { success: false, error }
  }
  // The verifier stays in this closure until exchangeCode sends it; only the challenge goes
  // through the browser.
  const { verifier, challenge } = generatePKCE()
  return runProviderFlow({
    provider: 'Microsoft',
    sessionContext: options.sessionContext,
    redirectUri: serverUrl => `${serverUrl}/callback`,
    authorizationUrl: (redirectUri, state) =>
      withQuery(MICROSOFT_ENDPOINTS.authorization, {
        client_id: MICROSOFT_OAUTH_CLIENT_ID,
        redirect_uri: redirectUri,
        response_type: 'code',
        scope: getMicrosoftScopes(options).join(' '),
        state,
        code_challenge: challenge,
        code_challenge_method: 'S256',
        response_mode: 'query',
        prompt: 'consent',
      }),
    // The profile lookup is part of the exchange: if it fails, runProviderFlow reports the whole
    // sign-in as failed, although tokens were issued.
    async exchangeCode(code, redirectUri) {
      const answer = await postForm(MICROSOFT_ENDPOINTS.token, {
        client_id: MICROSOFT_OAUTH_CLIENT_ID,
        code,
        code_verifier: verifier,
        grant_type: 'authorization_code',
        redirect_uri: redirectUri,
      })
      const tokens = readProviderTokens(await readTokenFields('Token exchange failed', answer))
      return { ...tokens, email: await lookUpEmail(tokens.accessToken) }
    },
  })
}

/** Microsoft issues a new refresh token each time; the old one ends with it. */
export async function refreshMicrosoftToken(refreshToken: string): Promise<ProviderTokens> {
  // No scope is named, which in OAuth asks for the scopes granted before.
  const answer = await postForm(MICROSOFT_ENDPOINTS.token, {
    client_id: MICROSOFT_OAUTH_CLIENT_ID,
    grant_type: 'refresh_token',
    refresh_token: refreshToken,
  })
  return readProviderTokens(await readTokenFields('Failed to refresh Microsoft token', answer))
}

function getMicrosoftScopes({ service, scopes }: MicrosoftOAuthOptions): readonly string[] {
  // The Set keeps the first of equal names: a list of just offline_access gives offline_access and
  // then User.Read with its prefix. An empty list falls through to the service.
  if (scopes?.length) return [...new Set([...scopes, ...COMMON_SCOPES])]
  // Without a service, the scopes of outlook apply.
  return (service && MICROSOFT_SERVICE_SCOPES[service]) ?? MICROSOFT_SERVICE_SCOPES.outlook
}

async function lookUpEmail(accessToken: string): Promise<string> {
  const answer = await fetchInTime(MICROSOFT_ENDPOINTS.profile, { headers: { Authorization: `Bearer ${accessToken}` } })
  if (!answer.ok) throw new Error('Failed to get user info from Microsoft Graph')
  const { mail, userPrincipalName } = profileSchema.parse(await answer.json())
  // Uses || and not ??, so that an empty mail also gives way to userPrincipalName.
  return mail || userPrincipalName || 'unknown'
}
