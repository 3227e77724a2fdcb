import { EventEmitter, once } from 'node:events'
import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import { resolveAuthPrincipalId } from '../../../common/apps/account'
import { isAuthExpiredCode } from '../../../common/auth-expired'
import { type LlmBootstrap, llmBootstrap } from '../../../common/cloud/account'
import type { LlmConnection, ProvisionedLlmResult } from '../../../common/config/llm-connection'
import { errorText } from '../../../common/error-text'
import { getCurrentAuthProfile } from '../../account/current-profile'
import { CloudRefusal, type HttpRequestClient } from '../../cloud/cloud-http-client'
import { HttpStatusError } from '../../cloud/cloud-request'
import { getCredentialManager } from '../../config/credentials/credential-manager'
import {
  addLlmConnection,
  getDefaultLlmConnection,
  getLlmConnection,
  updateLlmConnection,
} from '../../config/llm/llm-connections'
import { log } from '../../logging/product-log'
import type { LlmConnections } from './llm-connections'

const CLOUD_LLM_SLUG = 'tamsel-anthropic-compatible'

/** What is missing is empty: an account without a model of its own is no failure. */
const bootstrapSchema: z.ZodType<LlmBootstrap> = z.object({
  state: z.string().trim().catch(''),
  gatewayBaseUrl: z.string().trim().catch(''),
  virtualKey: z.string().trim().catch(''),
  modelOffers: z.array(z.object({ code: z.string().trim().catch('') })).catch([]),
  bootstrapRevision: z.coerce.string().catch(''),
})

interface Refresh {
  token: string
  result: Promise<ProvisionedLlmResult>
}

/** The language model that comes with the signed-in account: one fixed connection, whose key leaves with the user. */
export class ProvisionedLlm {
  private refreshing: Refresh | undefined
  /** The settings that were installed last. */
  private installed: string | undefined
  private lastChange: Promise<unknown> = Promise.resolve()
  /** Tells of each refresh that has ended, and whether there is a model after it. */
  private readonly refreshes = new EventEmitter()

  constructor(
    private readonly cloud: Pick<HttpRequestClient, 'ask'>,
    private readonly connections: Pick<LlmConnections, 'setDefaultLlmConnection'>,
    private readonly reinitializeAuth: (connectionSlug: string) => Promise<void>,
  ) {}

  /** Fetches the account's language model and installs it. The source says in logs who asked. */
  async ensureServerManagedLlmConnection(source: string): Promise<ProvisionedLlmResult> {
    const token = getCurrentAuthProfile()?.token
    if (!token) return refusal('signed-out')
    if (this.refreshing?.token === token) return this.refreshing.result
    const isWanted = () => this.refreshing === refresh && getCurrentAuthProfile()?.token === token
    const refresh: Refresh = {
      token,
      result: this.fetchAndInstall(isWanted).finally(() => {
        if (this.refreshing === refresh) this.refreshing = undefined
      }),
    }
    this.refreshing = refresh
    refresh.result.then(
      ({ configured }) => this.refreshes.emit('ended', configured),
      () => this.refreshes.emit('ended', false),
    )
    const result = await refresh.result
    log.info('[cloud-llm-main] refreshed', { source, ...result })
    return result
  }

  /**
   * For a message whose key was refused, or that had none: whatever is installed is not trusted any more. With an expired
   * login, the user is asked to sign in, and the message goes on after that, unless it is stopped. Other failures show when
   * it is sent again.
   */
  async renewAfterRefusal(stop: AbortSignal): Promise<void> {
    this.installed = undefined
    const refused = getCurrentAuthProfile()
    const renew = async () => {
      try {
        await this.ensureServerManagedLlmConnection('refused-key')
      } catch (error) {
        log.warn('[cloud-llm-main] renewal after a refused key failed', errorText(error))
        return isLoginExpired(error)
      }
      return false
    }
    if (await renew()) await this.nextSignIn(refused?.token, stop)
    // The model of a new login may still be on its way.
    if (getCurrentAuthProfile()?.token !== refused?.token) await renew()
    if (resolveAuthPrincipalId(getCurrentAuthProfile()) !== resolveAuthPrincipalId(refused)) {
      throw new Error('已换了账户登录，这条消息没有发送。')
    }
  }

  /** Waits for another login, whatever comes of its model, or until the expired one works after all. */
  private async nextSignIn(expiredToken: string | undefined, stop: AbortSignal): Promise<void> {
    let isConfigured = false
    const hasNewLogin = () => ![undefined, expiredToken].includes(getCurrentAuthProfile()?.token)
    while (!isConfigured && !hasNewLogin()) [isConfigured] = await once(this.refreshes, 'ended', { signal: stop })
  }

  /** Removes its key. */
  clearServerManagedLlmAccess(): Promise<void> {
    // Settings that are still on their way belong to the user who leaves.
    this.refreshing = undefined
    return this.change(() => this.removeKey())
  }

  private async fetchAndInstall(isWanted: () => boolean): Promise<ProvisionedLlmResult> {
    const bootstrap = await this.cloud.ask(llmBootstrap, {}, bootstrapSchema)
    return this.change(async () => {
      if (!isWanted()) return refusal('account-changed')
      const { state, virtualKey, gatewayBaseUrl, modelOffers, bootstrapRevision: revision } = bootstrap
      if (state && state !== 'PROVISIONED') {
        await this.removeKey()
        return refusal(state.toLowerCase())
      }
      const models = modelOffers.map(({ code }) => code).filter(Boolean)
      const [firstModel] = models
      if (!state || !virtualKey || !gatewayBaseUrl || !firstModel) return refusal('invalid-bootstrap')
      const connection = describeConnection(`${gatewayBaseUrl.replace(/\/+$/, '')}/`, models)
      await this.install(connection, virtualKey, JSON.stringify({ revision, ...connection }))
      return { configured: true, modelCount: models.length, firstModel }
    })
  }

  private async install(connection: ConnectionFields, key: string, settings: string): Promise<void> {
    const stored = getLlmConnection(CLOUD_LLM_SLUG)
    const isStored = stored !== null && holds(stored, connection)
    if (isStored && settings === this.installed && getDefaultLlmConnection() === CLOUD_LLM_SLUG) return
    if (!stored) addLlmConnection({ slug: CLOUD_LLM_SLUG, ...connection, createdAt: Date.now() })
    else if (!isStored) updateLlmConnection(CLOUD_LLM_SLUG, connection)
    await getCredentialManager().setLlmApiKey(CLOUD_LLM_SLUG, key)
    // A change of the default signs in by itself. As the only connection it is the default already.
    if (getDefaultLlmConnection() === CLOUD_LLM_SLUG) await this.reinitializeAuth(CLOUD_LLM_SLUG)
    else await this.connections.setDefaultLlmConnection(CLOUD_LLM_SLUG)
    this.installed = settings
  }

  private async removeKey(): Promise<void> {
    this.installed = undefined
    await getCredentialManager().deleteLlmCredentials(CLOUD_LLM_SLUG)
    // Before the first login there is no connection yet.
    if (getLlmConnection(CLOUD_LLM_SLUG)) await this.reinitializeAuth(CLOUD_LLM_SLUG)
  }

  /** One after the other, so that a key which is being stored is there when it has to be removed. */
  private change<T>(work: () => Promise<T>): Promise<T> {
    const result = this.lastChange.then(work)
    this.lastChange = result.catch(() => {})
    return result
  }
}

type ConnectionFields = Omit<LlmConnection, 'slug' | 'createdAt'>

const describeConnection = (baseUrl: string, models: string[]): ConnectionFields => ({
  name: 'Custom Anthropic-compatible endpoint',
  providerType: 'anthropic_compatible',
  authType: 'bearer_token',
  baseUrl,
  customEndpoint: { api: 'anthropic-messages', supportsImages: true },
  models,
  defaultModel: models[0],
  modelSelectionMode: 'userDefined3Tier',
  managed: true,
  source: 'server',
  editable: false,
})

const holds = (stored: LlmConnection, { models, ...fields }: ConnectionFields): boolean =>
  isDeepStrictEqual(
    stored.models?.map(model => (typeof model === 'string' ? model : model.id)),
    models,
  ) && Object.entries(fields).every(([name, value]) => isDeepStrictEqual(Reflect.get(stored, name), value))

const isLoginExpired = (error: unknown): boolean =>
  error instanceof HttpStatusError
    ? error.status === 401
    : error instanceof CloudRefusal && isAuthExpiredCode(error.envelope.code)

const refusal = (reason: string): ProvisionedLlmResult => ({ configured: false, reason, modelCount: 0 })
