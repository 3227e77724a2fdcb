/*
 * Obtains tokens for a remote MCP server through the authorization code flow with PKCE, and renews
 * them later. A sign-in discovers the endpoints, binds a callback port, obtains a client for that
 * port, opens the browser, waits for the code and exchanges it, in that order. Sign-in and renewal
 * share one token request, which notes the issuing endpoint in its result so that a renewal can do
 * without discovery. An instance keeps one callback server and one pending scope retry, so it
 * serves one authorization at a time.
 */
import { errorText } from '../../../common/error-text'
import type { StoredCredential } from '../../config/credentials/credential-id'
import { generateCallbackPage } from './callback-page'
import { discoverOAuthMetadata, type OAuthServerMetadata } from './discovery'
import { fetchSafely } from './fetch-safely'
import { type LoopbackCallback, openLoopbackCallback } from './loopback-callback'
import {
  buildOAuthDeeplinkUrl,
  generatePKCE,
  generateState,
  type OAuthCallbacks,
  type OAuthSessionContext,
  withQuery,
} from './oauth-basics'
import { clientMetadata, type OAuthClient, readClient, signRequest } from './oauth-client'
import { openUrl } from './open-url'
import { explainRefusal, REQUEST_TIMEOUT_MS, readTokenAnswer, readTokenFields } from './token-request'

const CALLBACK_PORT_START = 8914
const CALLBACK_PORT_END = 8924
/**
 * Both ends count: 8924 - 8914 + 1 makes 11 ports, from index 0 for 8914 to index 10 for 8924.
 */
const CALLBACK_PORTS = Array.from(
  { length: CALLBACK_PORT_END - CALLBACK_PORT_START + 1 },
  (_, index) => CALLBACK_PORT_START + index,
)
const CALLBACK_PATH = '/oauth/callback'
const CLIENT_NAME = 'Claude Code (Drellis Agent)'
/**
 * Sent where the metadata names no registration endpoint.
 */
const DEFAULT_CLIENT_ID = 'drellis-agent'
const DEFAULT_LIFETIME_S = 3600

/** Where tokens come from, and for which server. */
type TokenIssuer = Pick<StoredCredential, 'tokenEndpoint' | 'resource'>

/**
 * The endpoint and resource travel with the tokens because refreshAccessToken takes them back as
 * its third argument. expiresAt is in milliseconds since the epoch, like Date.now().
 */
export interface OAuthTokens extends TokenIssuer {
  accessToken: string
  refreshToken?: string
  /** Absent for a token that serves until the server refuses it. */
  expiresAt?: number
  tokenType: string
}

/**
 * Registration, authorization page and token request all have to name the same address, since
 * authorization servers compare them. Hence one function builds it for all three.
 */
const redirectUri = (port: number): string => `http://localhost:${port}${CALLBACK_PATH}`

/** One authorization of a remote MCP server in the user's browser, or one renewal of its token. */
export class DrellisOAuth {
  /**
   * Set while a callback server may still hold its port. stopServer closes it and sets this back
   * to null.
   */
  #server: LoopbackCallback<string> | null = null
  /** The authorization page once more, for a server that refuses to do without a scope. */
  #withScope: string | undefined

  constructor(
    private readonly config: { mcpUrl: string },
    private readonly callbacks: OAuthCallbacks,
    private readonly sessionContext?: OAuthSessionContext,
  ) {}

  /**
   * Failures are thrown to the caller; those of discovery, of the callback server and of
   * registration are told through onStatus first.
   */
  async authenticate(): Promise<{ tokens: OAuthTokens; client: OAuthClient }> {
    const { onStatus } = this.callbacks
    onStatus('Fetching OAuth server configuration...')
    const metadata = await this.#orReport('Failed to get OAuth metadata', this.getServerMetadata())
    onStatus(`Found OAuth endpoints at ${this.config.mcpUrl}`)

    const { verifier, challenge } = generatePKCE()
    const state = generateState()
    onStatus('Generated PKCE challenge and state')

    // The client is registered with the port, so the port has to be ours by then.
    onStatus('Starting callback server...')
    const { port, code } = await this.#orReport('Failed to start callback server', this.startCallbackServer(state))
    onStatus(`Callback server listening on port ${port}`)
    // From here on the port is taken, so every way out, a failed registration included, has to
    // pass the finally below.
    try {
      const client = await this.#obtainClient(metadata, port)
      const authorizationUrl = withQuery(metadata.authorization_endpoint, {
        response_type: 'code',
        client_id: client.clientId,
        redirect_uri: redirectUri(port),
        state,
        code_challenge: challenge,
        code_challenge_method: 'S256',
        ...pick(metadata, 'resource', 'scope'),
      })
      // Some servers demand a scope and only list all that they know.
      const scope = metadata.scope ? undefined : metadata.scopes_supported?.join(' ')
      // Has to be set before the browser opens, as the callback can come at any time after that.
      // With no scope named and a list of read and write, the second address asks for "read
      // write"; with neither, there is no retry.
      this.#withScope = scope ? withQuery(authorizationUrl, { scope }) : undefined
      onStatus('Opening browser for authorization...')
      await openUrl(authorizationUrl)
      onStatus('Waiting for you to authorize in browser...')
      // Rejects with the error that #answerCallback made, or once the callback server's five
      // minutes are over. No token request is sent then.
      const receivedCode = await code
      onStatus('Authorization code received!')

      onStatus('Exchanging authorization code for tokens...')
      // The server hashes the verifier and compares it with the challenge from the authorization
      // page, so both must stem from the same generatePKCE call.
      const tokens = await this.#requestTokens('Failed to exchange code for tokens', metadata, client, {
        grant_type: 'authorization_code',
        code: receivedCode,
        redirect_uri: redirectUri(port),
        code_verifier: verifier,
      })
      onStatus('Tokens received successfully!')
      return { tokens, client }
    } finally {
      // With the code received, the callback server has already closed itself. This is for earlier
      // failures, such as a browser that doesn't open, after which the port would stay taken until
      // the timeout.
      this.stopServer()
    }
  }

  /** Asks whoever issued the refresh token. Only for an older one, of which that is unknown, does the source tell. */
  async refreshAccessToken(
    refreshToken: string,
    client: OAuthClient,
    { tokenEndpoint, resource }: TokenIssuer = {},
  ): Promise<OAuthTokens> {
    const fields = { grant_type: 'refresh_token', refresh_token: refreshToken }
    // With a known endpoint, no discovery request is made and the stored resource is used as it
    // is, even when undefined.
    const issuer = tokenEndpoint ? { token_endpoint: tokenEndpoint, resource } : await this.getServerMetadata()
    const tokens = await this.#requestTokens('Failed to refresh token', issuer, client, fields)
    // A server may answer without a new refresh token, and the old one then stays in use. Without
    // this fallback the result would hold none, and the next renewal would be impossible.
    return { ...tokens, refreshToken: tokens.refreshToken ?? refreshToken }
  }

  /**
   * Turns a discovery without result into an error, so callers needn't check for null.
   */
  async getServerMetadata(): Promise<OAuthServerMetadata> {
    const { mcpUrl } = this.config
    const metadata = await discoverOAuthMetadata(mcpUrl, line => this.callbacks.onStatus(line))
    if (!metadata) throw new Error(`No OAuth metadata found for ${mcpUrl}`)
    return metadata
  }

  /**
   * Serves both grants: the caller gives the fields of its grant, and this adds the resource and
   * the client's credentials. The failure text is what readTokenFields gets for a refused request.
   */
  async #requestTokens(
    failure: string,
    issuer: Pick<OAuthServerMetadata, 'token_endpoint' | 'resource'>,
    client: OAuthClient,
    fields: Record<string, string>,
  ): Promise<OAuthTokens> {
    // pick leaves out a resource that isn't set; URLSearchParams would otherwise send the word
    // "undefined".
    const signed = signRequest(client, { ...fields, ...pick(issuer, 'resource') })
    const answer = await this.#post(issuer.token_endpoint, {
      headers: { 'Content-Type': 'application/x-www-form-urlencoded', ...signed.headers },
      body: new URLSearchParams(signed.fields).toString(),
    })
    const tokens = readTokenAnswer(await readTokenFields(failure, answer))
    const { accessToken, refreshToken, tokenType = 'Bearer' } = tokens
    // A guess is good enough where the token can be renewed, and would only end the sign-in where it can't.
    const lifetime = tokens.expiresIn ?? (refreshToken || fields.refresh_token ? DEFAULT_LIFETIME_S : undefined)
    // Seconds become milliseconds: the assumed 3600 gives a time 3,600,000 ms from now. No
    // lifetime at all leaves expiresAt undefined.
    const expiresAt = lifetime === undefined ? undefined : Date.now() + lifetime * 1000
    const { token_endpoint: tokenEndpoint, resource } = issuer
    return { accessToken, refreshToken, expiresAt, tokenType, tokenEndpoint, resource }
  }

  /**
   * The endpoint may have been named by a remote server, so the MCP address from the configuration
   * goes along for fetchSafely to judge it by.
   */
  #post(endpoint: string, init: { headers: Record<string, string>; body: string }): Promise<Response> {
    return fetchSafely(endpoint, this.config.mcpUrl, { method: 'POST', ...init }, REQUEST_TIMEOUT_MS)
  }

  /** Resolves as soon as a port is bound; the authorization code follows when the browser comes back. */
  async startCallbackServer(expectedState: string): Promise<{ port: number; code: Promise<string> }> {
    const server = await openLoopbackCallback<string>({
      ports: CALLBACK_PORTS,
      paths: [CALLBACK_PATH],
      state: expectedState,
      answer: query => this.#answerCallback(query),
    })
    // Null means that every port in the range was taken. Other errors while binding are thrown by
    // openLoopbackCallback itself.
    if (!server) {
      const range = `${CALLBACK_PORT_START}-${CALLBACK_PORT_END}`
      throw new Error(`All OAuth callback ports (${range}) are in use. Please restart the application.`)
    }
    this.#server = server
    return { port: server.port, code: server.outcome }
  }

  /**
   * Can be called before a start and more than once; without a server it does nothing.
   */
  stopServer(): void {
    this.#server?.close()
    this.#server = null
  }

  /**
   * Registers anew at each sign-in, because the redirect address contains the port, which may
   * differ from last time.
   */
  async #obtainClient(metadata: OAuthServerMetadata, port: number): Promise<OAuthClient> {
    const { onStatus } = this.callbacks
    const { registration_endpoint: endpoint } = metadata
    if (!endpoint) {
      onStatus(`Using default client ID: ${DEFAULT_CLIENT_ID}`)
      return { clientId: DEFAULT_CLIENT_ID }
    }
    onStatus(`Registering client at ${endpoint}...`)
    const request = {
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(clientMetadata(CLIENT_NAME, redirectUri(port), metadata)),
    }
    // Request and reading of the answer form one promise, so #orReport tells of a failure in
    // either.
    const registration = this.#post(endpoint, request).then(answer => readClient(answer, metadata))
    const client = await this.#orReport('Client registration failed', registration)
    onStatus(`Registered as client: ${client.clientId}`)
    return client
  }

  /**
   * Runs only for requests that carry the expected state. An Error as outcome rejects the awaited
   * code and a string resolves it, while a redirect leaves the callback server waiting for the
   * next return.
   */
  #answerCallback(query: URLSearchParams) {
    const refuse = (title: string, detail: string, failure: string) => ({
      status: 400,
      page: generateCallbackPage(title, false, detail),
      outcome: new Error(failure),
    })
    const error = query.get('error')
    if (error === 'invalid_scope' && this.#withScope) {
      const redirect = this.#withScope
      // Cleared before the redirect, so a second invalid_scope ends as an error instead of sending
      // the browser round in circles. The new address has the same state, challenge and port, so
      // its return still fits this sign-in.
      this.#withScope = undefined
      return { redirect }
    }
    if (error) {
      const reason = explainRefusal(error, query.get('error_description'))
      return refuse('Authorization Failed', reason, `OAuth error: ${reason}`)
    }
    const code = query.get('code')
    if (!code) return refuse('Authorization Failed', 'No authorization code received.', 'No authorization code')
    const deeplink = buildOAuthDeeplinkUrl(this.sessionContext)
    const page = generateCallbackPage('Authorization Successful', true, undefined, deeplink)
    return { status: 200, page, outcome: code }
  }

  /**
   * Takes a step that has already begun. The await inside the try is needed: a promise returned
   * bare would reject outside the catch, and nothing would be reported.
   */
  async #orReport<T>(what: string, step: Promise<T>): Promise<T> {
    try {
      return await step
    } catch (error) {
      this.callbacks.onStatus(`${what}: ${errorText(error)}`)
      throw error
    }
  }
}

/** Those that the server has named. */
const pick = (
  metadata: Pick<OAuthServerMetadata, 'resource' | 'scope'>,
  ...names: ('resource' | 'scope')[]
): Record<string, string> => Object.fromEntries(names.flatMap(name => (metadata[name] ? [[name, metadata[name]]] : [])))
