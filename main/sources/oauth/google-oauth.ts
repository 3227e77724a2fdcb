/*
 * Signs a user in to Google and renews the tokens later. `startGoogleOAuth` picks the client,
 * makes a PKCE pair and hands `runProviderFlow` the steps that are particular to Google; the code
 * that comes back is exchanged for tokens, and the access token is used to look up the email
 * address. The result carries the client along, because a later refresh needs the same one.
 * Sign-in and refresh both choose their client through `googleClient`.
 */
import { z } from 'zod'
import type { GoogleService } from '../../../common/sources/source-types'
import { environmentWithSecrets } from '../../../platform/own-secrets'
import { GOOGLE_ENDPOINTS } from '../../config/endpoints'
import { generatePKCE, type OAuthSessionContext, withQuery } from './oauth-basics'
import { type ProviderOAuthResult, runProviderFlow } from './provider-flow'
import { fetchInTime, type ProviderTokens, postForm, readProviderTokens, readTokenFields } from './token-request'

/**
 * Read once, when the module loads; a variable set later isn't seen here.
 */
const { GOOGLE_OAUTH_CLIENT_ID = '', GOOGLE_OAUTH_CLIENT_SECRET = '' } = environmentWithSecrets()

const EMAIL_SCOPE = 'userinfo.email'

/** Without the prefix that all of them share. */
const GOOGLE_SERVICE_SCOPES: Record<GoogleService, readonly string[]> = {
  gmail: ['gmail.modify', 'gmail.compose', EMAIL_SCOPE],
  calendar: ['calendar', EMAIL_SCOPE],
  drive: ['drive', EMAIL_SCOPE],
  docs: ['documents', EMAIL_SCOPE],
  sheets: ['spreadsheets', EMAIL_SCOPE],
  youtube: ['youtube.readonly', 'youtube.force-ssl', EMAIL_SCOPE],
  searchconsole: ['webmasters.readonly', EMAIL_SCOPE],
}

export interface GoogleOAuthOptions {
  /**
   * Gmail's scopes are used when neither this nor `scopes` is given.
   */
  service?: GoogleService
  /**
   * Full names, sent as they stand. A list that isn't empty replaces the scopes of the service.
   */
  scopes?: readonly string[]
  clientId?: string
  clientSecret?: string
  sessionContext?: OAuthSessionContext
}

interface GoogleIdentity {
  email?: string
  /** The client that was used. Only it can renew the token. */
  clientId: string
  clientSecret: string
}

export const isGoogleOAuthConfigured = (clientId?: string, clientSecret?: string): boolean =>
  googleClient(clientId, clientSecret) !== null

export async function startGoogleOAuth(options: GoogleOAuthOptions): Promise<ProviderOAuthResult<GoogleIdentity>> {
  const client = googleClient(options.clientId, options.clientSecret)
  // Missing credentials come back as a failed result here, whereas `refreshGoogleToken` throws for
  // the same lack.
  if (!client) {
    const error =
      'Google OAuth not configured. Provide clientId and clientSecret in source config, ' +
      'or set GOOGLE_OAUTH_CLIENT_ID and GOOGLE_OAUTH_CLIENT_SECRET environment variables.'
    return { success: false, error }
  }
  // The verifier stays in this closure until the exchange, and the browser gets only the challenge
  // derived from it. Google compares the two before it gives out tokens, so both must come from
  // the same call.
  const { verifier, challenge } = generatePKCE()
  return runProviderFlow({
    provider: 'Google',
    sessionContext: options.sessionContext,
    redirectUri: serverUrl => `${serverUrl}/callback`,
    // Google issues a refresh token only for `offline` access, and on a repeated sign-in only when
    // consent is asked for again. Without these two parameters the access could not be renewed
    // later.
    authorizationUrl: (redirectUri, state) =>
      withQuery(GOOGLE_ENDPOINTS.authorization, {
        client_id: client.clientId,
        redirect_uri: redirectUri,
        response_type: 'code',
        scope: getGoogleScopes(options).join(' '),
        state,
        code_challenge: challenge,
        code_challenge_method: 'S256',
        access_type: 'offline',
        prompt: 'consent',
      }),
    // `verif` matches both "verified" and "verification". A user who merely declines gets no
    // special explanation.
    explainRefusal: (error, description) =>
      error === 'access_denied' && description.toLowerCase().includes('verif') ? APP_BLOCKED : undefined,
    async exchangeCode(code, redirectUri) {
      // Google refuses the exchange unless the redirect address equals the one in the
      // authorization request.
      const answer = await postForm(GOOGLE_ENDPOINTS.token, {
        client_id: client.clientId,
        client_secret: client.clientSecret,
        code,
        code_verifier: verifier,
        grant_type: 'authorization_code',
        redirect_uri: redirectUri,
      })
      const tokens = readProviderTokens(await readTokenFields('Token exchange failed', answer))
      // The look-up is awaited before anything is returned, so its failure fails the exchange as a
      // whole.
      return { ...tokens, email: await lookUpEmail(tokens.accessToken), ...client }
    },
  })
}

/** The client must be the one that the refresh token was issued to. */
export async function refreshGoogleToken(
  refreshToken: string,
  clientId?: string,
  clientSecret?: string,
): Promise<ProviderTokens> {
  const client = googleClient(clientId, clientSecret)
  if (!client) {
    throw new Error(
      'Google OAuth credentials not available for token refresh. ' +
        'Credentials must be stored with the token or set via environment variables.',
    )
  }
  const answer = await postForm(GOOGLE_ENDPOINTS.token, {
    client_id: client.clientId,
    client_secret: client.clientSecret,
    grant_type: 'refresh_token',
    refresh_token: refreshToken,
  })
  return readProviderTokens(await readTokenFields('Failed to refresh Google token', answer))
}

/**
 * Values passed in go before those of the environment; `null` unless both an id and a secret are
 * found.
 */
function googleClient(id?: string, secret?: string): { clientId: string; clientSecret: string } | null {
  const clientId = id || GOOGLE_OAUTH_CLIENT_ID
  const clientSecret = secret || GOOGLE_OAUTH_CLIENT_SECRET
  return clientId && clientSecret ? { clientId, clientSecret } : null
}

function getGoogleScopes({ service, scopes }: GoogleOAuthOptions): string[] {
  const withPrefix = (name: string) => GOOGLE_ENDPOINTS.scopePrefix + name
  // The email scope is added because `lookUpEmail` depends on it, and the set keeps it from being
  // sent twice when the list has it already.
  if (scopes?.length) return [...new Set([...scopes, withPrefix(EMAIL_SCOPE)])]
  // For `drive` this gives two scopes, `drive` and `userinfo.email`, each behind the prefix.
  return ((service && GOOGLE_SERVICE_SCOPES[service]) ?? GOOGLE_SERVICE_SCOPES.gmail).map(withPrefix)
}

async function lookUpEmail(accessToken: string): Promise<string | undefined> {
  const answer = await fetchInTime(GOOGLE_ENDPOINTS.userInfo, { headers: { Authorization: `Bearer ${accessToken}` } })
  if (!answer.ok) throw new Error('Failed to get user info')
  // An answer without an email is accepted and gives undefined; one of another type throws.
  return z.object({ email: z.string().optional() }).parse(await answer.json()).email
}

/**
 * Takes the place of Google's terse refusal and names the config keys that let users bring their
 * own client.
 */
const APP_BLOCKED = `Google has blocked this app (not yet verified).

To fix this, add your own Google OAuth credentials to the source config:
  "googleOAuthClientId": "...",
  "googleOAuthClientSecret": "..."

See: ${GOOGLE_ENDPOINTS.credentialsPage}`
