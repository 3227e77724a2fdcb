import { errorText } from '../../../common/error-text'
import type { LoadedSource } from '../../../common/sources/source-types'
import { endsWithin } from '../../../platform/ends-within'
import { markSourceAuthenticated } from '../../config/sources/sources'
import { recordConnection } from '../mcp/record-connection'
import type { TokenGetter } from '../servers/api-request'
import { hasRenewEndpoint, isRefreshableSource, isTokenExchangeSource } from '../source-kinds'
import type { SourceCredentialManager } from './source-credential-manager'

const DEFAULT_COOLDOWN_MS = 5 * 60_000
/** So long a turn or a call waits for a login server. The refresh itself goes on. */
const WAIT_MS = 4_000
/** The same for one that was too slow the last time. */
const SLOW_WAIT_MS = 500
const SIGN_IN_SERVER_FAULT = '登录服务器没有正常回应，稍后会自动再试'

export type RefreshResult =
  | { success: true; token: string }
  /** `rateLimited`: not even tried, because the last try failed a moment ago. */
  | { success: false; reason: string; rateLimited?: true }

/** Keeps the tokens of one session's sources fresh, and leaves a source alone for a while after a failure. */
export class TokenRefreshManager {
  readonly #cooldownMs: number
  readonly #log: (text: string) => void
  /** Slugs with the time at which their sign-in turned out to be over. */
  readonly #failedAttempts = new Map<string, number>()
  readonly #slow = new Set<string>()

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

  /**
   * Fails only when the credential store does. While the login server is away, the old token serves as long as it lives.
   * `refused` is a token that the source itself no longer takes, whatever its date says.
   */
  async ensureFreshToken(source: LoadedSource, refused?: string): Promise<RefreshResult> {
    const { slug } = source.config
    if (this.isInCooldown(slug)) {
      this.#log(`[TokenRefresh] Skipping ${slug} - in cooldown after recent failure`)
      return { success: false, reason: 'Rate limited after recent failure', rateLimited: true }
    }
    const credential = await this.credManager.load(source)
    const old = credential?.value === refused ? null : credential
    if (credential) {
      const isFixed = !credential.refreshToken && !renewsWithoutRefreshToken(source)
      const isFresh = old?.expiresAt && !this.credManager.needsRefresh(old)
      if (isFixed || isFresh) return { success: true, token: credential.value }
    }

    this.#log(`[TokenRefresh] Refreshing token for ${slug}`)
    try {
      const token = await this.#inTime(slug, this.#refresh(source))
      return token === null ? { success: false, reason: 'Refresh returned null' } : { success: true, token }
    } catch (error) {
      this.#log(`[TokenRefresh] Failed for ${slug}: ${errorText(error)}`)
      if (old && !this.credManager.isExpired(old)) return { success: true, token: old.value }
      recordConnection(source.workspaceRootPath, slug, SIGN_IN_SERVER_FAULT)
      return { success: false, reason: errorText(error) }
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

  /** Notes with the source how it ends, also when nobody waits for that any more. */
  async #refresh(source: LoadedSource): Promise<string | null> {
    const { workspaceRootPath, config } = source
    const token = await this.credManager.refresh(source)
    if (token === null) {
      this.#log(`[TokenRefresh] Refresh returned null for ${config.slug}`)
      this.credManager.markSourceNeedsReauth(source, 'Token refresh failed')
      this.recordFailure(config.slug)
    } else {
      this.#log(`[TokenRefresh] Successfully refreshed token for ${config.slug}`)
      this.clearCooldown(config.slug)
      markSourceAuthenticated(workspaceRootPath, config.slug)
      delete config.connectionError
    }
    config.isAuthenticated = token !== null
    config.connectionStatus = token === null ? 'needs_auth' : 'connected'
    return token
  }

  async #inTime<Answer>(slug: string, answer: Promise<Answer>): Promise<Answer> {
    const isInTime = await endsWithin(this.#slow.has(slug) ? SLOW_WAIT_MS : WAIT_MS, answer)
    if (isInTime) this.#slow.delete(slug)
    else this.#slow.add(slug)
    if (!isInTime) throw new Error('The login server did not answer in time')
    return answer
  }
}

const renewsWithoutRefreshToken = (source: LoadedSource): boolean =>
  hasRenewEndpoint(source) || isTokenExchangeSource(source)

/** What an API source's tools call before each request. */
export const createTokenGetter =
  (manager: TokenRefreshManager, source: LoadedSource): TokenGetter =>
  async refused => {
    const result = await manager.ensureFreshToken(source, refused)
    if (result.success && result.token) return result.token
    throw new Error((!result.success && result.reason) || `No token for ${source.config.slug}`)
  }
