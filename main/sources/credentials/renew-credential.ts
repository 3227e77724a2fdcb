/*
 * Gets a new token for a stored credential and merges it into the old one, without storing the
 * result. A source with a renewal endpoint of its own is asked there; for the others the type and
 * then the provider decide who gets the refresh token.
 */
import type { LoadedSource } from '../../../common/sources/source-types'
import type { StoredCredential } from '../../config/credentials/credential-id'
import { refreshGenericOAuthToken } from '../oauth/generic-oauth'
import { refreshGoogleToken } from '../oauth/google-oauth'
import { DrellisOAuth, type OAuthTokens } from '../oauth/mcp-oauth'
import { refreshMicrosoftToken } from '../oauth/microsoft-oauth'
import type { OAuthClient } from '../oauth/oauth-client'
import { refreshSlackToken } from '../oauth/slack-oauth'
import type { ProviderTokens } from '../oauth/token-request'
import { renewThroughEndpoint } from './renew-endpoint'

/**
 * The credential with a new token, from whoever issued the old one. Null when the source names nobody to ask.
 * The source brings its private configuration along.
 */
export async function renewCredential(
  { config }: LoadedSource,
  credential: StoredCredential,
): Promise<StoredCredential | null> {
  const { api } = config
  // Comes before the search for a refresh token, because this way needs only the current token.
  if (config.type === 'api' && api?.renewEndpoint?.path) {
    return { ...credential, ...(await renewThroughEndpoint(api, api.renewEndpoint, credential.value)) }
  }
  const tokens = await requestTokens(config, credential)
  if (!tokens) return null
  // Some servers end the old refresh token with each new one, others never send another.
  const { accessToken: value, refreshToken = credential.refreshToken, ...others } = tokens
  // The order matters: the answer replaces old fields such as the expiry, while those it does not
  // mention, such as the client, stay for the next renewal.
  return { ...credential, ...others, value, refreshToken }
}

async function requestTokens(
  { type, provider, api, mcp }: LoadedSource['config'],
  credential: StoredCredential,
): Promise<ProviderTokens | OAuthTokens | null> {
  const { refreshToken, clientId, clientSecret, clientAuth } = credential
  if (!refreshToken) return null
  const client = clientId && { clientId, clientSecret, clientAuth }
  if (type === 'mcp') {
    // Decided by type before any provider is looked at, as at the sign-in. Without a URL or a
    // client id the answer is null.
    return mcp?.url && client ? refreshMcpToken(mcp.url, refreshToken, client, credential) : null
  }
  if (provider === 'google') return refreshGoogleToken(refreshToken, clientId, clientSecret)
  if (provider === 'slack') return refreshSlackToken(refreshToken, clientId)
  if (provider === 'microsoft') return refreshMicrosoftToken(refreshToken)
  if (api?.authType !== 'oauth') return null
  const { oauth, baseUrl } = api
  if (oauth?.tokenUrl) {
    // The client in the credential goes before the configured one, for the id as for the secret.
    const secret = clientSecret ?? oauth.clientSecret
    return refreshGenericOAuthToken(refreshToken, oauth.tokenUrl, clientId ?? oauth.clientId, secret)
  }
  // An API that signs in the way MCP servers do.
  return baseUrl && client ? refreshMcpToken(baseUrl, refreshToken, client, credential) : null
}

/**
 * The whole credential goes along as `issuer`, since it may name the token endpoint from the
 * sign-in.
 */
function refreshMcpToken(
  mcpUrl: string,
  refreshToken: string,
  client: OAuthClient,
  issuer: StoredCredential,
): Promise<OAuthTokens> {
  const silent = { onStatus: () => {}, onError: () => {} }
  return new DrellisOAuth({ mcpUrl }, silent).refreshAccessToken(refreshToken, client, issuer)
}
