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
