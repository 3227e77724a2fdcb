/*
 * Gives typed access to the stored credentials. The methods for single kinds translate between the
 * shapes their callers use and the flat stored record, whose `value` holds the main secret, and
 * they reach the storage through the general get, set and delete. On top of them,
 * hasLlmCredentials judges whether a connection can sign in. The process shares one instance,
 * created on demand, while the constructor also accepts another storage.
 */
import type { LlmAuthType } from '../../../common/config/llm-connection'
import { debug } from '../../logging/debug-logger'
import type { CredentialId, LlmCredentialType, StoredCredential } from './credential-id'
import { type CredentialFilter, SecureStorageBackend } from './secure-storage-backend'

/** A token this close to its end would expire on the way. */
const EXPIRY_MARGIN_MS = 5 * 60_000

/**
 * The access token is stored as `value`, the rest under the same names. `expiresAt` is in
 * milliseconds, since it is compared with Date.now().
 */
interface OAuthTokens {
  accessToken: string
  refreshToken?: string
  expiresAt?: number
}
export type ClaudeOAuthCredentials = OAuthTokens & { source?: string }
export type LlmOAuthCredentials = OAuthTokens & { idToken?: string }

/**
 * Has a typed getter but no setter: to be read back, an entry needs the secret key as `value` and
 * the rest in the aws fields.
 */
export interface LlmIamCredentials {
  accessKeyId: string
  secretAccessKey: string
  region?: string
  sessionToken?: string
}

export interface LlmServiceAccount {
  serviceAccountJson: string
  projectId?: string
  region?: string
  email?: string
}

/**
 * Neither this id nor the next has an owner, so their account names end in "global", as in
 * "anthropic_api_key::global".
 */
const ANTHROPIC_API_KEY: CredentialId = { type: 'anthropic_api_key' }
const CLAUDE_OAUTH: CredentialId = { type: 'claude_oauth' }

/** The way to every secret of the main process: keys and tokens of language models and of sources. */
export class CredentialManager {
  constructor(private readonly storage = new SecureStorageBackend()) {}

  get(id: CredentialId): Promise<StoredCredential | null> {
    return this.storage.get(id)
  }

  /** Replaces the whole entry. */
  async set(id: CredentialId, credential: StoredCredential): Promise<void> {
    // A failed write rejects here, before anything is logged. The log line names the kind, never
    // the secret.
    await this.storage.set(id, credential)
    debug(`[CredentialManager] Saved ${id.type} to ${this.storage.name}`)
  }

  /** Answers whether there was such a credential. */
  async delete(id: CredentialId): Promise<boolean> {
    const isDeleted = await this.storage.delete(id)
    if (isDeleted) debug(`[CredentialManager] Deleted ${id.type} from ${this.storage.name}`)
    return isDeleted
  }

  list(filter?: CredentialFilter): Promise<CredentialId[]> {
    return this.storage.list(filter)
  }

  /**
   * As arrow functions in fields, this and its like keep their `this` when passed on as plain
   * functions.
   */
  getApiKey = (): Promise<string | null> => this.#getValue(ANTHROPIC_API_KEY)
  setApiKey = (key: string): Promise<void> => this.set(ANTHROPIC_API_KEY, { value: key })

  async getClaudeOAuthCredentials(): Promise<ClaudeOAuthCredentials | null> {
    const stored = await this.get(CLAUDE_OAUTH)
    // Only a missing entry gives null here. An empty access token is returned as it is, unlike an
    // empty API key.
    if (!stored) return null
    const { value: accessToken, refreshToken, expiresAt, source } = stored
    return { accessToken, refreshToken, expiresAt, source }
  }

  /**
   * Since the whole entry is replaced, a caller that renews the access token must pass the old
   * refresh token along if it is to be kept.
   */
  setClaudeOAuthCredentials({ accessToken, ...rest }: ClaudeOAuthCredentials): Promise<void> {
    return this.set(CLAUDE_OAUTH, { value: accessToken, ...rest })
  }

  /** The API key of a connection, or its bearer token. */
  getLlmApiKey = (slug: string): Promise<string | null> => this.#getValue(ofConnection('llm_api_key', slug))
  setLlmApiKey = (slug: string, key: string): Promise<void> =>
    this.set(ofConnection('llm_api_key', slug), { value: key })
  deleteLlmApiKey = (slug: string): Promise<boolean> => this.delete(ofConnection('llm_api_key', slug))

  async getLlmOAuth(connectionSlug: string): Promise<LlmOAuthCredentials | null> {
    const stored = await this.get(ofConnection('llm_oauth', connectionSlug))
    if (!stored) return null
    const { value: accessToken, refreshToken, expiresAt, idToken } = stored
    return { accessToken, refreshToken, expiresAt, idToken }
  }

  setLlmOAuth(connectionSlug: string, { accessToken, ...rest }: LlmOAuthCredentials): Promise<void> {
    return this.set(ofConnection('llm_oauth', connectionSlug), { value: accessToken, ...rest })
  }

  async getLlmIamCredentials(connectionSlug: string): Promise<LlmIamCredentials | null> {
    const stored = await this.get(ofConnection('llm_iam', connectionSlug))
    // An entry without an access key id is of no use and counts as missing, even if it holds a
    // secret.
    if (!stored?.awsAccessKeyId) return null
    return {
      accessKeyId: stored.awsAccessKeyId,
      secretAccessKey: stored.value,
      region: stored.awsRegion,
      sessionToken: stored.awsSessionToken,
    }
  }

  async getLlmServiceAccount(connectionSlug: string): Promise<LlmServiceAccount | null> {
    const stored = await this.get(ofConnection('llm_service_account', connectionSlug))
    if (!stored) return null
    return {
      serviceAccountJson: stored.value,
      projectId: stored.gcpProjectId,
      region: stored.gcpRegion,
      email: stored.serviceAccountEmail,
    }
  }

  async deleteLlmCredentials(connectionSlug: string): Promise<void> {
    // A new kind of LLM credential must be added here as well, or its secret outlives the
    // connection. Kinds that aren't stored just answer false; an error ends the loop and leaves
    // the later kinds in place.
    for (const type of ['llm_api_key', 'llm_oauth', 'llm_iam', 'llm_service_account'] as const) {
      await this.delete(ofConnection(type, connectionSlug))
    }
  }

  /** Whether a connection has the secrets that its way of signing in needs, whatever its provider. */
  async hasLlmCredentials(connectionSlug: string, authType: LlmAuthType, _providerType?: string): Promise<boolean> {
    switch (authType) {
      case 'none':
      case 'environment':
        return true
      case 'api_key':
      case 'api_key_with_endpoint':
      case 'bearer_token':
        return Boolean(await this.getLlmApiKey(connectionSlug))
      case 'oauth': {
        const tokens = await this.getLlmOAuth(connectionSlug)
        // A refresh token makes up for any expiry. Without one, a token ending in four minutes
        // fails and one ending in an hour passes; a token that names no end is taken as valid.
        return tokens !== null && (!tokens.expiresAt || Boolean(tokens.refreshToken) || !this.isExpired(tokens))
      }
      case 'iam_credentials':
        return Boolean((await this.getLlmIamCredentials(connectionSlug))?.secretAccessKey)
      case 'service_account_file':
        return Boolean((await this.getLlmServiceAccount(connectionSlug))?.serviceAccountJson)
      default:
        // A way of signing in that isn't listed counts as lacking its secrets.
        return false
    }
  }

  /** A token that can be refreshed but doesn't say when it ends counts as expired. */
  isExpired({ expiresAt, refreshToken }: Pick<StoredCredential, 'expiresAt' | 'refreshToken'>): boolean {
    // A token that ends at 12:00 counts as expired once 11:55 has passed. An `expiresAt` of 0 is
    // treated like a missing one.
    return expiresAt ? Date.now() > expiresAt - EXPIRY_MARGIN_MS : Boolean(refreshToken)
  }

  async #getValue(id: CredentialId): Promise<string | null> {
    // An empty secret becomes null too, so callers need only one check for "not set".
    return (await this.get(id))?.value || null
  }
}

const ofConnection = (type: LlmCredentialType, connectionSlug: string): CredentialId => ({ type, connectionSlug })

/**
 * Created at the first call, so that merely importing this module sets up no storage.
 */
let manager: CredentialManager | undefined

/** The one credential manager of the process. */
export function getCredentialManager(): CredentialManager {
  manager ??= new CredentialManager()
  return manager
}
