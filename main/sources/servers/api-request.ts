export interface BasicAuthCredential {
  username: string
  password: string
}

/** Header names and their values, all sent with every request. */
export type MultiHeaderCredential = Record<string, string>

/** What an API is given to know the caller: a key or token, a name with its password, or several headers. */
export type ApiCredential = string | BasicAuthCredential | MultiHeaderCredential

/** Yields the token that is valid now, or fails with the reason why there is none. */
export type TokenGetter = () => Promise<string>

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
  const url = baseUrl.replace(/\/$/, '') + (path.startsWith('/') ? path : `/${path}`)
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
  return withQueries(url, queries)
}

export const withQueries = (url: string, queries: readonly string[]): string =>
  queries.reduce((whole, query) => `${whole}${whole.includes('?') ? '&' : '?'}${query}`, url)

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
    case 'basic': {
      if (!isBasicAuthCredential(credential)) return {}
      const pair = Buffer.from(`${credential.username}:${credential.password}`).toString('base64')
      return { Authorization: `Basic ${pair}` }
    }
    case 'header':
      if (isMultiHeaderCredential(credential)) return credential
      return key ? { [auth.headerName || 'x-api-key']: key } : {}
    case 'bearer':
      return key ? { Authorization: buildAuthorizationHeader(auth.authScheme, key) } : {}
    default:
      return {}
  }
}
