import { errorText } from '../../../common/error-text'
import type { LoadedSource } from '../../../common/sources/source-types'
import { markSourceAuthenticated } from '../../config/sources/sources'
import { OUT_OF_REACH_FAULT } from '../mcp/connection-fault'
import { recordConnection } from '../mcp/record-connection'
import type { TokenGetter } from '../servers/api-request'
import { hasRenewEndpoint, isRefreshableSource, isTokenExchangeSource } from '../source-kinds'
import { SourceOutOfReach } from './out-of-reach'
import type { SourceCredentialManager } from './source-credential-manager'

const DEFAULT_COOLDOWN_MS = 5 * 60_000

export type RefreshResult =
  | { success: true; token: string }
  /** `rateLimited`: not even tried, because the last try failed a moment ago. */
  | { success: false; reason: string; rateLimited?: true }

/** Keeps the tokens of one session's sources fresh, and leaves a source alone for a while after a failure. */
export class TokenRefreshManager {
  readonly #cooldownMs: number
  readonly #log: (text: string) => void
  /** Slugs with the time of their last failure. */
  readonly #failedAttempts = new Map<string, number>()

  constructor(
    private readonly credManager: SourceCredentialManager,
    { cooldownMs = DEFAULT_COOLDOWN_MS, log = () => {} }: { cooldownMs?: number; log?: (text: string) => void } = {},
  ) {
    this.#cooldownMs = cooldownMs
    this.#log = log
  }

  isInCooldown(slug: string): boolean {
    const failedAt = this.#failedAttempts.get(slug)
    return failedAt !== undefined && Date.now() - failedAt < this.#cooldownMs
  }

  recordFailure(slug: string): void {
    this.#failedAttempts.set(slug, Date.now())
  }

  /** Lets the source be tried again at once, as after the user has signed in to it. */
  clearCooldown(slug: string): void {
    this.#failedAttempts.delete(slug)
  }

  async needsRefresh(source: LoadedSource): Promise<boolean> {
    const credential = await this.credManager.load(source)
    if (!credential) return isTokenExchangeSource(source)
    if (!credential.refreshToken && !renewsWithoutRefreshToken(source)) return false
    return !credential.expiresAt || this.credManager.needsRefresh(credential)
  }

  /** Fails only when the credential store does. */
  async ensureFreshToken(source: LoadedSource): Promise<RefreshResult> {
    const { slug } = source.config
    if (this.isInCooldown(slug)) {
      this.#log(`[TokenRefresh] Skipping ${slug} - in cooldown after recent failure`)
      return { success: false, reason: 'Rate limited after recent failure', rateLimited: true }
    }
    const credential = await this.credManager.load(source)
    if (credential) {
      const isFixed = !credential.refreshToken && !renewsWithoutRefreshToken(source)
      const isFresh = credential.expiresAt && !this.credManager.needsRefresh(credential)
      if (isFixed || isFresh) return { success: true, token: credential.value }
    }

    this.#log(`[TokenRefresh] Refreshing token for ${slug}`)
    try {
      const token = await this.credManager.refresh(source)
      if (token === null) {
        this.#log(`[TokenRefresh] Refresh returned null for ${slug}`)
        return this.#fail(source, 'Refresh returned null', 'Token refresh failed')
      }
      this.#log(`[TokenRefresh] Successfully refreshed token for ${slug}`)
      this.clearCooldown(slug)
      markSourceAuthenticated(source.workspaceRootPath, slug)
      source.config.isAuthenticated = true
      source.config.connectionStatus = 'connected'
      delete source.config.connectionError
      return { success: true, token }
    } catch (error) {
      this.#log(`[TokenRefresh] Failed for ${slug}: ${errorText(error)}`)
      if (error instanceof SourceOutOfReach) {
        // The network may be back in a moment, so nothing waits and nobody has to sign in.
        recordConnection(source.workspaceRootPath, slug, OUT_OF_REACH_FAULT)
        return { success: false, reason: error.message }
      }
      return this.#fail(source, errorText(error), `Refresh error: ${errorText(error)}`)
    }
  }

  /** Those whose token is due, in the given order. */
  async getSourcesNeedingRefresh(sources: readonly LoadedSource[]): Promise<LoadedSource[]> {
    const candidates = sources.filter(source => {
      if (!isRefreshableSource(source)) return false
      const isWaiting = this.isInCooldown(source.config.slug)
      if (isWaiting) this.#log(`[TokenRefresh] Skipping ${source.config.slug} - in cooldown`)
      return !isWaiting
    })
    const isDue = await Promise.all(candidates.map(source => this.needsRefresh(source)))
    return candidates.filter((_, index) => isDue[index])
  }

  /** A source that still waits after a failure is in neither list. */
  async refreshSources(
    sources: readonly LoadedSource[],
  ): Promise<{ refreshed: LoadedSource[]; failed: { source: LoadedSource; reason: string }[] }> {
    const results = await Promise.all(
      sources.map(async source => ({ source, result: await this.ensureFreshToken(source) })),
    )
    return {
      refreshed: results.filter(({ result }) => result.success).map(({ source }) => source),
      failed: results.flatMap(({ source, result }) =>
        result.success || result.rateLimited ? [] : [{ source, reason: result.reason || 'Unknown error' }],
      ),
    }
  }

  #fail(source: LoadedSource, reason: string, message: string): RefreshResult {
    this.credManager.markSourceNeedsReauth(source, message)
    source.config.isAuthenticated = false
    source.config.connectionStatus = 'needs_auth'
    this.recordFailure(source.config.slug)
    return { success: false, reason }
  }
}

const renewsWithoutRefreshToken = (source: LoadedSource): boolean =>
  hasRenewEndpoint(source) || isTokenExchangeSource(source)

/** What an API source's tools call before each request. */
export const createTokenGetter =
  (manager: TokenRefreshManager, source: LoadedSource): TokenGetter =>
  async () => {
    const result = await manager.ensureFreshToken(source)
    if (result.success && result.token) return result.token
    throw new Error((!result.success && result.reason) || `No token for ${source.config.slug}`)
  }
