import { z } from 'zod'
import { errorText } from '../../../common/error-text'
import type { LoadedSource } from '../../../common/sources/source-types'
import type { StoredCredential } from '../../config/credentials/credential-id'
import { DATA_SERVICE_URL, TOKEN_URL } from '../../config/endpoints'
import { markSourceAuthenticated } from '../../config/sources/sources'
import { debug } from '../../logging/debug-logger'
import type { OAuthCallbacks } from '../oauth/oauth-basics'
import { postForm, readTokenFields, SignInEnded } from '../oauth/token-request'
import {
  getCurrentProductAccountCredentialScope,
  requireProductAccount,
  SIGNED_OUT_PRODUCT_ACCOUNT_SCOPE,
} from './product-account'

/** What an exchange needs of the credential manager. */
interface CredentialKeeper {
  load(source: LoadedSource, scope?: string): Promise<StoredCredential | null>
  save(source: LoadedSource, credential: StoredCredential, scope?: string): Promise<void>
  isExpired(credential: StoredCredential): boolean
}

export interface AuthorizationResult {
  success: boolean
  error?: string
  /** Who signed in, where the provider tells. For Slack that is the team's name. */
  email?: string
}

const TOKEN_EXCHANGE_CLIENT_ID = 'tml-product'
const TOKEN_EXCHANGE_SUBJECT_TOKEN_TYPE = 'urn:tml:params:oauth:token-type:login-token'
const DEFAULT_LIFETIME_S = 3600
const ACCOUNT_CHANGED = '产品账号已切换，请重新连接该连接器'

export interface ExchangedToken {
  accessToken: string
  /** Seconds. */
  expiresIn?: number
  /** The account whose login was sent, which may have signed out meanwhile. */
  credentialScope: string
}

const answerSchema = z.object({ access_token: z.string().min(1), expires_in: z.number().optional().catch(undefined) })

/** Gets a token of the data service for the login of the product account (RFC 8693). */
export async function exchangeProductToken(): Promise<ExchangedToken> {
  const { loginToken, credentialScope } = requireProductAccount()
  const response = await postForm(TOKEN_URL, {
    grant_type: 'urn:ietf:params:oauth:grant-type:token-exchange',
    client_id: TOKEN_EXCHANGE_CLIENT_ID,
    subject_token: loginToken,
    subject_token_type: TOKEN_EXCHANGE_SUBJECT_TOKEN_TYPE,
    resource: DATA_SERVICE_URL,
  })
  const { data } = answerSchema.safeParse(await readTokenFields(`令牌置换失败 (${response.status})`, response))
  if (!data) throw new Error('令牌置换响应缺少 access_token')
  debug(`[token-exchange] exchanged product token (expires_in=${data.expires_in ?? 'unknown'})`)
  return { accessToken: data.access_token, expiresIn: data.expires_in, credentialScope }
}

/** Connects one of the maker's connectors. A valid token of the account, from whichever workspace, is used again. */
export async function authenticateTokenExchange(
  manager: CredentialKeeper,
  source: LoadedSource,
  { onStatus, onError }: OAuthCallbacks,
): Promise<AuthorizationResult> {
  const { slug } = source.config
  // The user can change accounts during every wait.
  const requireCurrent = (scope: string) => {
    if (getCurrentProductAccountCredentialScope() !== scope) throw new Error(ACCOUNT_CHANGED)
  }
  try {
    const scope = getCurrentProductAccountCredentialScope()
    const stored = await manager.load(source, scope)
    requireCurrent(scope)
    const isReusable = Boolean(stored?.value && !manager.isExpired(stored))
    if (!isReusable) requireCurrent((await saveTokenExchangeCredential(manager, source)).credentialScope)
    markSourceAuthenticated(source.workspaceRootPath, slug)
    onStatus(isReusable ? `Product account credential reused for ${slug}` : `Token exchange complete for ${slug}`)
    return { success: true }
  } catch (error) {
    onError(errorText(error))
    return { success: false, error: errorText(error) }
  }
}

/** These connectors have no refresh token: the login is exchanged again. Null when the login counts no more. */
export async function exchangeInsteadOfRefresh(
  manager: CredentialKeeper,
  source: LoadedSource,
  scope: string,
): Promise<string | null> {
  // Nobody is signed in.
  if (scope === SIGNED_OUT_PRODUCT_ACCOUNT_SCOPE) return null
  try {
    const { accessToken, credentialScope } = await saveTokenExchangeCredential(manager, source)
    if (credentialScope !== scope || getCurrentProductAccountCredentialScope() !== scope) return null
    markSourceAuthenticated(source.workspaceRootPath, source.config.slug)
    return accessToken
  } catch (error) {
    debug(`[SourceCredentialManager] Token exchange failed for ${source.config.slug}: ${errorText(error)}`)
    if (!(error instanceof SignInEnded)) throw error
    return null
  }
}

/** Files the token under the account that it was issued for, also when that one has signed out meanwhile. */
async function saveTokenExchangeCredential(manager: CredentialKeeper, source: LoadedSource): Promise<ExchangedToken> {
  const exchanged = await exchangeProductToken()
  const expiresAt = Date.now() + (exchanged.expiresIn || DEFAULT_LIFETIME_S) * 1000
  await manager.save(source, { value: exchanged.accessToken, expiresAt }, exchanged.credentialScope)
  return exchanged
}
