import { unescape as decodePart } from 'node:querystring'

export interface BasicAuthCredential {
  username: string
  password: string
}

/** Header names and their values, all sent with every request. */
export type MultiHeaderCredential = Record<string, string>

/** What an API is given to know the caller: a key or token, a name with its password, or several headers. */
export type ApiCredential = string | BasicAuthCredential | MultiHeaderCredential

/** Yields the token that is valid now, or fails with the reason why there is none. One that was refused is renewed. */
export type TokenGetter = (refused?: string) => Promise<string>

export const isBasicAuthCredential = (
  credential: ApiCredential | TokenGetter | null | undefined,
): credential is BasicAuthCredential =>
  typeof credential === 'object' && credential !== null && 'username' in credential && 'password' in credential

export const isMultiHeaderCredential = (
  credential: ApiCredential | TokenGetter | null | undefined,
): credential is MultiHeaderCredential =>
  typeof credential === 'object' && credential !== null && !isBasicAuthCredential(credential)

export const isTokenGetter = (credential: ApiCredential | TokenGetter | null | undefined): credential is TokenGetter =>
  typeof credential === 'function'

/** Where an API expects its credential. */
export interface ApiAuth {
  type: 'none' | 'bearer' | 'header' | 'query' | 'basic'
  /** The word before a bearer token; the empty text stands for none. */
  authScheme?: string
  headerName?: string
  queryParam?: string
}

export type ApiMethod = 'GET' | 'POST' | 'PUT' | 'DELETE' | 'PATCH'

export function buildUrl(
  baseUrl: string,
  path: string,
  method: ApiMethod,
  params?: Record<string, unknown>,
  auth?: ApiAuth,
  credential?: ApiCredential,
): string {
  const url = endpointUrl(baseUrl, path.startsWith('/') ? path : `/${path}`)
  const queries = credentialQueries(auth, credential)
  if (method === 'GET' && params) {
    const pairs = Object.entries(params)
      .filter(([, value]) => value !== null && value !== undefined)
      .map(([name, value]): [string, string] => [
        name,
        typeof value === 'object' ? JSON.stringify(value) : String(value),
      ])
    if (pairs.length > 0) queries.push(new URLSearchParams(pairs).toString())
  }
  return withQueries(url, queries).href
}

/** A place below a base address, which may have a query of its own. A "#" belongs to the name that it stands in. */
export function endpointUrl(baseUrl: string, path: string): URL {
  const url = new URL(baseUrl)
  const [, place = '', query = ''] = /^([^?]*)\??(.*)$/s.exec(path) ?? []
  if (place) url.pathname = `${url.pathname.replace(/\/$/, '')}/${place.replace(/^\//, '')}`
  url.hash = ''
  return withQueries(url, [query])
}

export function withQueries(address: URL, queries: readonly string[]): URL {
  const url = new URL(address)
  url.search = [url.search.slice(1), ...queries].filter(Boolean).join('&')
  return url
}

export const credentialQueries = (auth: ApiAuth | undefined, credential: ApiCredential | undefined): string[] =>
  auth?.type === 'query' && auth.queryParam && credential && typeof credential === 'string'
    ? [`${auth.queryParam}=${encodeURIComponent(credential)}`]
    : []

export const buildHeaders = (
  auth: ApiAuth | undefined,
  credential: ApiCredential,
  defaultHeaders: Record<string, string> = {},
): Record<string, string> =>
  layHeaders({ 'Content-Type': 'application/json' }, defaultHeaders, credentialHeaders(auth, credential))

export const buildAuthorizationHeader = (authScheme: string | undefined, token: string): string =>
  authScheme === '' ? token : `${authScheme ?? 'Bearer'} ${token}`

const basicHeader = ({ username, password }: BasicAuthCredential): Record<string, string> => ({
  Authorization: `Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`,
})

/** An address with a name and a password, which `fetch` refuses and quotes in its error, as others are: with a header. */
export function signedAddress(address: string): { url: string; headers: Record<string, string> } {
  const url = URL.canParse(address) ? new URL(address) : undefined
  if (!url?.username && !url?.password) return { url: address, headers: {} }
  const headers = basicHeader({ username: decodePart(url.username), password: decodePart(url.password) })
  url.username = ''
  url.password = ''
  return { url: url.href, headers }
}

/**
 * Later layers replace headers of earlier ones. "authorization" and "Authorization" are one header:
 * sent side by side, they would arrive as one useless value.
 */
export function layHeaders(...layers: Record<string, string>[]): Record<string, string> {
  const headers = new Map<string, [name: string, value: string]>()
  for (const [name, value] of layers.flatMap(layer => Object.entries(layer))) {
    headers.set(name.toLowerCase(), [name, value])
  }
  return Object.fromEntries(headers.values())
}

/** None for a credential of a kind that doesn't fit. */
export function credentialHeaders(auth: ApiAuth | undefined, credential: ApiCredential): Record<string, string> {
  const key = typeof credential === 'string' ? credential : ''
  switch (auth?.type) {
    case 'basic':
      return isBasicAuthCredential(credential) ? basicHeader(credential) : {}
    case 'header':
      if (isMultiHeaderCredential(credential)) return credential
      return key ? { [auth.headerName || 'x-api-key']: key } : {}
    case 'bearer':
      return key ? { Authorization: buildAuthorizationHeader(auth.authScheme, key) } : {}
    default:
      return {}
  }
}
