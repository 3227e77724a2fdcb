import { createHash, randomBytes } from 'node:crypto'

/** Where an authorization was asked for. Its success page links back to that session. */
export interface OAuthSessionContext {
  sessionId?: string
  deeplinkScheme?: string
}

export interface OAuthCallbacks {
  /** Each step on the way. */
  onStatus(text: string): void
  onError(text: string): void
}

/** A secret for the token request and its digest, which the authorization page is opened with. */
export function generatePKCE(): { verifier: string; challenge: string } {
  const verifier = randomBytes(32).toString('base64url')
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') }
}

export const generateState = (): string => randomBytes(16).toString('hex')

export function buildOAuthDeeplinkUrl(context?: OAuthSessionContext): string | undefined {
  if (!context?.sessionId || !context.deeplinkScheme) return undefined
  return `${context.deeplinkScheme}://allSessions/session/${context.sessionId}`
}

/** Adds the parameters in their order; one that the address already has is replaced. */
export function withQuery(address: string, parameters: Record<string, string>): string {
  const url = new URL(address)
  for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value)
  return url.href
}
