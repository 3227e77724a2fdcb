/*
 * Trades the token that a source holds for a new one, by calling the renew address from the
 * source's own settings. The old token goes into the Authorization header and into the `{{token}}`
 * placeholders of the endpoint's headers and body. The answer's fields, under the names that the
 * settings give, become the new value and its end. A 401 or 403 is thrown as SignInEnded and other
 * failures as plain errors, so a caller can tell an ended sign-in from a passing fault.
 */
import { z } from 'zod'
import type { ApiSourceConfig, RenewEndpoint } from '../../../common/sources/source-types'
import { fetchInTime, SignInEnded } from '../oauth/token-request'

const TOKEN_PLACEHOLDER = '{{token}}'

/** Gets a new token from the API itself. Without a lifetime in the answer or the settings, `expiresAt` is absent. */
export async function renewThroughEndpoint(
  api: ApiSourceConfig,
  endpoint: RenewEndpoint,
  token: string,
): Promise<{ value: string; expiresAt?: number }> {
  const { path, method = 'POST', body, tokenField = 'access_token', expiresInField = 'expires_in' } = endpoint
  // Without a closing slash the last segment of the base would be lost: "renew" against "host/api"
  // would give "host/renew", not "host/api/renew".
  const url = path.startsWith('http') ? path : new URL(path, api.baseUrl.replace(/\/?$/, '/')).href
  const hasBody = body && method.toUpperCase() !== 'GET'
  const response = await fetchInTime(url, {
    method,
    headers: buildHeaders(api, substituteTokenInHeaders(endpoint.headers, token), token),
    ...(hasBody && { body: JSON.stringify(substituteTokenInBody(body, token)) }),
  })
  if (!response.ok) {
    const reason = `Renew endpoint returned ${response.status}: ${(await response.text()).slice(0, 200)}`
    // There is nothing but the token to renew it with.
    throw response.status === 401 || response.status === 403 ? new SignInEnded(reason) : new Error(reason)
  }
  // An answer that is JSON but no object becomes `{}`, and so ends in the error about the missing
  // field.
  const { data: answer = {} } = z.record(z.string(), z.unknown()).safeParse(await response.json())
  const value = answer[tokenField]
  if (typeof value !== 'string' || !value) throw new Error(`Renew response missing "${tokenField}" field`)
  const reported = answer[expiresInField]
  // A lifetime of zero, below zero or in text form counts as not told, so `expires_in: 0` with a
  // fallback of 3600 gives one hour.
  const lifetime = typeof reported === 'number' && reported > 0 ? reported : endpoint.fallbackTtlSecs
  return { value, ...(lifetime && { expiresAt: Date.now() + lifetime * 1000 }) }
}

function buildHeaders(
  { defaultHeaders = {}, authScheme = 'Bearer' }: ApiSourceConfig,
  own: Record<string, string>,
  token: string,
): Headers {
  const headers = new Headers({ 'Content-Type': 'application/json' })
  // `set` ignores case and replaces, so the endpoint's own headers win over the defaults of the
  // source.
  for (const [name, value] of [...Object.entries(defaultHeaders), ...Object.entries(own)]) headers.set(name, value)
  // Looks at the endpoint's own headers only: an Authorization among the defaults is replaced by
  // the current token.
  if (!new Headers(own).has('Authorization')) {
    headers.set('Authorization', authScheme ? `${authScheme} ${token}` : token)
  }
  return headers
}

export const substituteTokenInHeaders = (headers: Record<string, string> = {}, token: string): Record<string, string> =>
  Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [name, value.replaceAll(TOKEN_PLACEHOLDER, () => token)]),
  )

/** Reaches texts at any depth; everything else is copied as it is. */
export function substituteTokenInBody(body: Record<string, unknown>, token: string): Record<string, unknown> {
  const substitute = (value: unknown): unknown => {
    // A function, because "$&" and the like have a meaning in a replacement text.
    if (typeof value === 'string') return value.replaceAll(TOKEN_PLACEHOLDER, () => token)
    if (Array.isArray(value)) return value.map(substitute)
    if (typeof value !== 'object' || value === null) return value
    return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, substitute(entry)]))
  }
  return Object.fromEntries(Object.entries(body).map(([key, entry]) => [key, substitute(entry)]))
}
