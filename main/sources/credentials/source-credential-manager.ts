import { z } from 'zod'
import { errorText } from '../../../common/error-text'
import type { CredentialStatus, LoadedSource } from '../../../common/sources/source-types'
import type { CredentialId, CredentialType, StoredCredential } from '../../config/credentials/credential-id'
import { getCredentialManager } from '../../config/credentials/credential-manager'
import { mergeSourceConfigSecrets, type SourcePrivateConfig } from '../../config/sources/source-secrets'
import { loadSourceConfig, markSourceAuthenticated, saveSourceConfig } from '../../config/sources/sources'
import { createLogger } from '../../logging/debug-logger'
import type { OAuthCallbacks, OAuthSessionContext } from '../oauth/oauth-basics'
import { SignInEnded } from '../oauth/token-request'
import type { ApiCredential } from '../servers/api-request'
import { isApiOAuthProvider, isTokenExchangeSource } from '../source-kinds'
import { authorizeInBrowser } from './browser-authorization'
import { getCurrentProductAccountCredentialScope } from './product-account'
import { renewCredential } from './renew-credential'
import type { AuthorizationResult } from './token-exchange'
import { authenticateTokenExchange, exchangeInsteadOfRefresh } from './token-exchange'

const REFRESH_MARGIN_MS = 5 * 60_000

const log = createLogger('SourceCredentialManager')

const DEBUG_CALLBACKS: OAuthCallbacks = {
  onStatus: text => log.debug(text),
  onError: text => log.debug(`Error: ${text}`),
}

const headerMapSchema = z.record(z.string(), z.coerce.string())
/** Some services take a key as the user's name, with no password. */
const basicSchema = z.object({ username: z.string().min(1), password: z.string() })

/** The way to every secret that sources sign in with, and to new ones from those who issue them. */
export class SourceCredentialManager {
  /** Some servers end a refresh token with its first use, so a second request at the same time would fail. */
  readonly #pendingRefreshes = new Map<string, Promise<string | null>>()

  /** The scope is that of a product account; without one the current account's counts. */
  save(source: LoadedSource, credential: StoredCredential, scope?: string): Promise<void> {
    return getCredentialManager().set(this.getCredentialId(source, scope), credential)
  }

  /** For a remote MCP server a token counts in either form, whatever the source's auth type says by now. */
  async load(source: LoadedSource, scope?: string): Promise<StoredCredential | null> {
    const { type, mcp, slug } = source.config
    if (type !== 'mcp' || mcp?.transport === 'stdio' || mcp?.authType === 'none') {
      return getCredentialManager().get(this.getCredentialId(source, scope))
    }
    const workspaceId = this.getCredentialWorkspaceId(source, scope)
    for (const tokenType of ['source_oauth', 'source_bearer'] as const) {
      const credential = await getCredentialManager().get({ type: tokenType, workspaceId, sourceId: slug })
      if (credential?.value) return credential
    }
    return null
  }

  async loadPrivateConfig(source: LoadedSource): Promise<SourcePrivateConfig | null> {
    const { workspaceId, config } = source
    const stored = await getCredentialManager().get({ type: 'source_config', workspaceId, sourceId: config.slug })
    if (!stored?.value) return null
    try {
      const secrets: unknown = JSON.parse(stored.value)
      // Only the saving of a source writes this entry.
      return typeof secrets === 'object' ? (secrets as SourcePrivateConfig | null) : null
    } catch {
      throw new Error(`Corrupt encrypted Source private configuration: ${config.slug}`)
    }
  }

  /** The source with its private configuration merged in. */
  async hydratePrivateConfig(source: LoadedSource): Promise<LoadedSource> {
    const secrets = await this.loadPrivateConfig(source)
    return secrets ? { ...source, config: mergeSourceConfigSecrets(source.config, secrets) } : source
  }

  /** The token of one of the maker's connectors stays: it belongs to the account and serves other workspaces. */
  async deleteAll(source: LoadedSource): Promise<void> {
    const tokens = ['source_oauth', 'source_bearer', 'source_apikey', 'source_basic'] as const
    const types: CredentialType[] = [...(isTokenExchangeSource(source) ? [] : tokens), 'source_config']
    for (const type of types) {
      await getCredentialManager().delete({ type, workspaceId: source.workspaceId, sourceId: source.config.slug })
    }
  }

  /** Looks at the store and the clock only; no server is asked. */
  async inspectCredentialStatus(source: LoadedSource): Promise<CredentialStatus> {
    const { type, mcp, api } = source.config
    const authType = mcp?.authType ?? api?.authType ?? 'none'
    if (type === 'local' || mcp?.transport === 'stdio' || authType === 'none') return 'not_required'
    try {
      const credential = await this.load(source)
      if (!credential?.value) return 'missing'
      return this.isExpired(credential) ? 'expired' : 'present'
    } catch {
      return 'unknown'
    }
  }

  async getToken(source: LoadedSource): Promise<string | null> {
    const credential = await this.load(source)
    return credential?.value && !this.isExpired(credential) ? credential.value : null
  }

  async getApiCredential(source: LoadedSource): Promise<ApiCredential | null> {
    const value = (await this.load(source))?.value
    if (!value) return null
    const { api, mcp } = source.config
    const headerNames = api?.headerNames ?? mcp?.headerNames ?? []
    if (headerNames.length > 0) {
      const { data: headers } = headerMapSchema.safeParse(parseJson(value))
      if (headers && headerNames.every(name => Object.hasOwn(headers, name))) return headers
    }
    return (api?.authType === 'basic' && basicSchema.safeParse(parseJson(value)).data) || value
  }

  getCredentialId(source: LoadedSource, scope?: string): CredentialId {
    const workspaceId = this.getCredentialWorkspaceId(source, scope)
    return { type: credentialType(source), workspaceId, sourceId: source.config.slug }
  }

  getCredentialWorkspaceId(source: LoadedSource, scope?: string): string {
    if (!isTokenExchangeSource(source)) return source.workspaceId
    return scope ?? getCurrentProductAccountCredentialScope()
  }

  isExpired({ expiresAt }: Pick<StoredCredential, 'expiresAt'>): boolean {
    return expiresAt !== undefined && Date.now() > expiresAt
  }

  needsRefresh({ expiresAt }: Pick<StoredCredential, 'expiresAt'>): boolean {
    return expiresAt !== undefined && Date.now() > expiresAt - REFRESH_MARGIN_MS
  }

  /** Never fails. */
  markSourceNeedsReauth({ workspaceRootPath, config: { slug } }: LoadedSource, message: string): void {
    try {
      const config = loadSourceConfig(workspaceRootPath, slug)
      if (!config) return
      const status = { isAuthenticated: false, connectionStatus: 'needs_auth', connectionError: message }
      saveSourceConfig(workspaceRootPath, { ...config, ...status })
    } catch (error) {
      log.debug(`Failed to mark ${slug} as needing re-auth:`, error)
    }
  }

  /** Never fails: the result tells what went wrong. */
  async authenticate(
    source: LoadedSource,
    callbacks: OAuthCallbacks = DEBUG_CALLBACKS,
    sessionContext?: OAuthSessionContext,
  ): Promise<AuthorizationResult> {
    if (isTokenExchangeSource(source)) return authenticateTokenExchange(this, source, callbacks)
    try {
      const hydrated = await this.hydratePrivateConfig(source)
      const result = await authorizeInBrowser({ source: hydrated, callbacks, sessionContext })
      if (!result.success) return result
      await this.save(source, result.credential)
      markSourceAuthenticated(source.workspaceRootPath, source.config.slug)
      if (result.name) callbacks.onStatus(`${result.name} authentication successful`)
      return { success: true, ...(result.account && { email: result.account }) }
    } catch (error) {
      callbacks.onError(errorText(error))
      return { success: false, error: errorText(error) }
    }
  }

  /**
   * The new token, or null when the source needs a new sign-in. Fails when a later try may do better. Whoever asks while
   * a refresh is under way gets that one's token.
   */
  refresh(source: LoadedSource): Promise<string | null> {
    // The account may change while the refresh runs, so its scope is read once.
    const scope = this.getCredentialWorkspaceId(source)
    const key = `${scope}::${source.config.slug}`
    const pending = this.#pendingRefreshes.get(key)
    if (pending) return pending
    const refresh = this.#refresh(source, scope).finally(() => this.#pendingRefreshes.delete(key))
    this.#pendingRefreshes.set(key, refresh)
    return refresh
  }

  async #refresh(source: LoadedSource, scope: string): Promise<string | null> {
    if (isTokenExchangeSource(source)) return exchangeInsteadOfRefresh(this, source, scope)
    const credential = await this.load(source)
    if (!credential) {
      log.debug(`No credential for ${source.config.slug}`)
      return null
    }
    if (source.config.mcp?.url && credential.refreshToken && !credential.clientId) {
      this.markSourceNeedsReauth(source, 'Missing clientId for token refresh')
      return null
    }
    try {
      const renewed = await renewCredential(await this.hydratePrivateConfig(source), credential)
      if (!renewed) {
        log.debug(`Nothing to refresh the token of ${source.config.slug} with`)
        return null
      }
      await this.save(source, renewed)
      return renewed.value
    } catch (error) {
      if (!(error instanceof SignInEnded)) throw error
      this.markSourceNeedsReauth(source, `Token refresh failed: ${errorText(error)}`)
      return null
    }
  }
}

function credentialType({ config: { type, provider, mcp, api } }: LoadedSource): CredentialType {
  if (type === 'mcp') return mcp?.authType === 'bearer' ? 'source_bearer' : 'source_oauth'
  if (type === 'local' || isApiOAuthProvider(provider)) return 'source_oauth'
  switch (api?.authType) {
    case 'oauth':
      return 'source_oauth'
    case 'bearer':
      return 'source_bearer'
    case 'basic':
      return 'source_basic'
    default:
      return 'source_apikey'
  }
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

let manager: SourceCredentialManager | undefined

/** The one source credential manager of the process. */
export function getSourceCredentialManager(): SourceCredentialManager {
  manager ??= new SourceCredentialManager()
  return manager
}
