import { z } from 'zod'
import { APP_VERSION } from '../../../common/app-constants'
import { errorText } from '../../../common/error-text'
import { getCredentialManager } from '../../config/credentials/credential-manager'
import { debug } from '../../logging/debug-logger'
import { requestProvider } from '../provider-request'

const setting = (name: string, fallback: string): string => process.env[name]?.trim() || fallback

/** The provider's sign-in. KORVANE_MODEL_OAUTH_URL and KORVANE_MODEL_OAUTH_CLIENT_ID lead to another one. */
export const CLAUDE_OAUTH_CONFIG = {
  get CLIENT_ID(): string {
    return setting('KORVANE_MODEL_OAUTH_CLIENT_ID', '2a8b832c-d95e-82b0-56bb-8165e9053d9d')
  },
  get TOKEN_URL(): string {
    const host = setting('KORVANE_MODEL_OAUTH_URL', 'https://platform.claude.com')
    return `${host.replace(/\/+$/, '')}/v1/oauth/token`
  },
}

export interface ClaudeTokenResult {
  accessToken: string | null
  /** The user has to sign in again, and is told so. */
  migrationRequired?: { reason: 'legacy_token'; message: string }
}

interface StoredTokens {
  accessToken: string
  refreshToken?: string
  expiresAt?: number
  source?: string
  /** The one sign-in of older versions, which all connections use while it exists. */
  isShared: boolean
}

type RefreshedTokens = Pick<StoredTokens, 'accessToken' | 'expiresAt'> & { refreshToken: string }

const EXPIRY_MARGIN_MS = 5 * 60_000
const REFRESH_TIMEOUT_MS = 30_000
const NO_TOKEN: ClaudeTokenResult = { accessToken: null }

/** A token counts as expired in its last five minutes, and never when it doesn't say when it ends. */
export const isTokenExpired = (expiresAt?: number): boolean =>
  expiresAt ? Date.now() + EXPIRY_MARGIN_MS >= expiresAt : false

/** By connection, or under "" for the shared sign-in. A refresh token is good for one request only. */
const refreshes = new Map<string, Promise<ClaudeTokenResult>>()

/** A token that the connection can use now. Refreshes it when needed, and never fails or asks the user. */
export async function getValidClaudeOAuthToken(connectionSlug: string): Promise<ClaudeTokenResult> {
  try {
    const tokens = await readTokens(connectionSlug)
    if (!tokens) return NO_TOKEN
    if (!isTokenExpired(tokens.expiresAt)) return { accessToken: tokens.accessToken }
    debug(`[auth] Claude OAuth token expired (was: ${dateOf(tokens.expiresAt, 'unknown')}), attempting refresh`)
    if (!tokens.refreshToken) {
      debug('[auth] No refresh token available, cannot refresh expired token')
      return NO_TOKEN
    }
    return await refreshOnce(tokens.isShared ? '' : connectionSlug, connectionSlug)
  } catch (error) {
    debug('[auth] Failed to read the Claude OAuth token:', errorText(error))
    return NO_TOKEN
  }
}

async function readTokens(connectionSlug: string): Promise<StoredTokens | undefined> {
  const credentials = getCredentialManager()
  const shared = await credentials.getClaudeOAuthCredentials()
  if (shared?.accessToken) return { ...shared, isShared: true }
  const own = await credentials.getLlmOAuth(connectionSlug)
  return own?.accessToken ? { ...own, isShared: false } : undefined
}

async function refreshOnce(owner: string, connectionSlug: string): Promise<ClaudeTokenResult> {
  const running = refreshes.get(owner)
  if (running) {
    debug('[auth] Token refresh already in progress, waiting...')
    await running.catch(() => undefined)
    const tokens = await readTokens(connectionSlug)
    const isValid = tokens && !isTokenExpired(tokens.expiresAt)
    debug(
      isValid
        ? `[auth] Got refreshed token from concurrent refresh (expires: ${dateOf(tokens.expiresAt, 'never')})`
        : '[auth] Concurrent refresh did not produce valid token',
    )
    return isValid ? { accessToken: tokens.accessToken } : NO_TOKEN
  }
  debug('[auth] Starting token refresh (holding mutex)')
  const refresh = performTokenRefresh(connectionSlug).finally(() => refreshes.delete(owner))
  refreshes.set(owner, refresh)
  return refresh
}

async function performTokenRefresh(connectionSlug: string): Promise<ClaudeTokenResult> {
  // Read again: another refresh may have ended since the caller looked, and its refresh token is spent.
  const tokens = await readTokens(connectionSlug)
  if (!tokens?.refreshToken) return NO_TOKEN
  if (!isTokenExpired(tokens.expiresAt)) return { accessToken: tokens.accessToken }
  try {
    const refreshed = await refreshClaudeToken(tokens.refreshToken)
    debug(`[auth] Successfully refreshed Claude OAuth token (expires: ${dateOf(refreshed.expiresAt, 'never')})`)
    const credentials = getCredentialManager()
    if (tokens.isShared) await credentials.setClaudeOAuthCredentials({ ...refreshed, source: 'native' })
    await credentials.setLlmOAuth(connectionSlug, refreshed)
    return { accessToken: refreshed.accessToken }
  } catch (error) {
    const message = errorText(error)
    debug('[auth] Failed to refresh Claude OAuth token:', message)
    return error instanceof TokenRefusal && error.isFinal ? forgetRejectedTokens(connectionSlug, tokens) : NO_TOKEN
  }
}

async function forgetRejectedTokens(
  connectionSlug: string,
  { isShared, source }: StoredTokens,
): Promise<ClaudeTokenResult> {
  debug('[auth] Token refresh failed - credentials will be cleared')
  const credentials = getCredentialManager()
  if (isShared) await credentials.setClaudeOAuthCredentials({ accessToken: '' })
  await credentials.deleteLlmCredentials(connectionSlug)
  if (source !== undefined && source !== 'cli') return NO_TOKEN
  debug('[auth] Token was from CLI or unknown source - migration required')
  return {
    accessToken: null,
    migrationRequired: {
      reason: 'legacy_token',
      message: 'Your Claude authentication needs to be refreshed. Please sign in again.',
    },
  }
}

const refreshReplySchema = z.object({
  access_token: z.string().min(1),
  refresh_token: z.string().nullish(),
  /** In seconds. */
  expires_in: z.number().nullish(),
})

async function refreshClaudeToken(refreshToken: string): Promise<RefreshedTokens> {
  const reply = await requestProvider(CLAUDE_OAUTH_CONFIG.TOKEN_URL, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      'User-Agent': `DrellisAgents/${APP_VERSION}`,
      Accept: 'application/json',
    },
    body: JSON.stringify({
      grant_type: 'refresh_token',
      refresh_token: refreshToken,
      client_id: CLAUDE_OAUTH_CONFIG.CLIENT_ID,
    }),
    timeout: REFRESH_TIMEOUT_MS,
  })
  if (!reply.ok) {
    const reason = reasonIn(reply.body) || `HTTP ${reply.status} ${reply.statusText}`
    throw new TokenRefusal(`Token refresh failed: ${reply.status} - ${reason}`, FINAL_REFUSAL.test(reply.body))
  }
  const { access_token, refresh_token, expires_in } = refreshReplySchema.parse(JSON.parse(reply.body))
  const expiresAt = expires_in ? Date.now() + expires_in * 1000 : undefined
  debug(
    `[claude-token] Refresh response - expires_in: ${expires_in ?? 'NOT PROVIDED'}, calculated expiresAt: ${dateOf(expiresAt, 'none')}`,
  )
  return { accessToken: access_token, refreshToken: refresh_token || refreshToken, expiresAt }
}

/** Looked for in the whole reply: a description often hides the error's own name. */
const FINAL_REFUSAL = /invalid_grant|Refresh token not found or invalid|invalid_refresh_token/

class TokenRefusal extends Error {
  constructor(
    message: string,
    /** The refresh token will never be accepted again. */
    readonly isFinal: boolean,
  ) {
    super(message)
  }
}

const refusalSchema = z.object({ error_description: z.string().optional(), error: z.string().optional() })

function reasonIn(body: string): string {
  try {
    const { error_description, error } = refusalSchema.parse(JSON.parse(body))
    return error_description || error || body
  } catch {
    return body
  }
}

const dateOf = (time: number | undefined, placeholder: string): string =>
  time ? new Date(time).toISOString() : placeholder
