import { z } from 'zod'
import { type ProviderTokens, postForm, readProviderTokens } from './token-request'

const fieldsSchema = z.record(z.string(), z.unknown())

/** For APIs whose own configuration names the token address. */
export async function refreshGenericOAuthToken(
  refreshToken: string,
  tokenUrl: string,
  clientId: string,
  clientSecret?: string,
): Promise<ProviderTokens> {
  const fields = {
    client_id: clientId,
    grant_type: 'refresh_token',
    refresh_token: refreshToken,
    ...(clientSecret && { client_secret: clientSecret }),
  }
  const answer = await postForm(tokenUrl, fields, { Accept: 'application/json' })
  const body = await answer.text()
  if (!answer.ok) throw new Error(`Token refresh failed (${answer.status}): ${body}`)
  const tokens = parseTokenResponse(body, answer.headers.get('Content-Type') ?? '')
  if (tokens.error) throw new Error(`OAuth refresh error: ${tokens.error} — ${tokens.error_description ?? ''}`)
  return readProviderTokens(tokens, 'Token refresh response missing access_token')
}

/** Older servers answer with form fields, and some send JSON under the name of plain text. */
export function parseTokenResponse(body: string, contentType: string): Record<string, unknown> {
  if (contentType.includes('application/json')) return fieldsSchema.parse(JSON.parse(body))
  try {
    return fieldsSchema.parse(JSON.parse(body))
  } catch {
    return Object.fromEntries(new URLSearchParams(body))
  }
}
