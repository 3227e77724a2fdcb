/*
 * Renews an access token at a token address that the caller supplies: posts the refresh token as a
 * form and reads the answer into provider tokens.
 */
import { type ProviderTokens, postForm, readProviderTokens, readTokenFields } from './token-request'

/** For APIs whose own configuration names the token address. */
export async function refreshGenericOAuthToken(
  refreshToken: string,
  tokenUrl: string,
  clientId: string,
  clientSecret?: string,
): Promise<ProviderTokens> {
  // Without a secret the field is left out altogether, as for public clients.
  const fields = {
    client_id: clientId,
    grant_type: 'refresh_token',
    refresh_token: refreshToken,
    ...(clientSecret && { client_secret: clientSecret }),
  }
  const answer = await postForm(tokenUrl, fields, { Accept: 'application/json' })
  return readProviderTokens(await readTokenFields(`Token refresh failed (${answer.status})`, answer))
}
