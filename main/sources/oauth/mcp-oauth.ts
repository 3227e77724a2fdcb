import { z } from 'zod'
import { errorText } from '../../../common/error-text'
import { generateCallbackPage } from './callback-page'
import { discoverOAuthMetadata, type OAuthServerMetadata } from './discovery'
import { type LoopbackCallback, openLoopbackCallback } from './loopback-callback'
import {
  buildOAuthDeeplinkUrl,
  generatePKCE,
  generateState,
  type OAuthCallbacks,
  type OAuthSessionContext,
  withQuery,
} from './oauth-basics'
import { openUrl } from './open-url'
import { fetchInTime, postForm, readTokenAnswer } from './token-request'

const CALLBACK_PORT_START = 8914
const CALLBACK_PORT_END = 8924
const CALLBACK_PORTS = Array.from(
  { length: CALLBACK_PORT_END - CALLBACK_PORT_START + 1 },
  (_, index) => CALLBACK_PORT_START + index,
)
const CALLBACK_PATH = '/oauth/callback'
const CLIENT_NAME = 'Claude Code (Drellis Agent)'
const DEFAULT_CLIENT_ID = 'drellis-agent'
const DEFAULT_LIFETIME_S = 3600

export interface OAuthTokens {
  accessToken: string
  refreshToken?: string
  expiresAt: number
  tokenType: string
}

const registrationSchema = z.object({ client_id: z.string().min(1) })

const redirectUri = (port: number): string => `http://localhost:${port}${CALLBACK_PATH}`

/** One authorization of a remote MCP server in the user's browser, or one renewal of its token. */
export class DrellisOAuth {
  #server: LoopbackCallback<string> | null = null

  constructor(
    private readonly config: { mcpUrl: string },
    private readonly callbacks: OAuthCallbacks,
    private readonly sessionContext?: OAuthSessionContext,
  ) {}

  async authenticate(): Promise<{ tokens: OAuthTokens; clientId: string }> {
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
    try {
      const clientId = await this.#obtainClientId(metadata, port)
      const authorizationUrl = withQuery(metadata.authorization_endpoint, {
        response_type: 'code',
        client_id: clientId,
        redirect_uri: redirectUri(port),
        state,
        code_challenge: challenge,
        code_challenge_method: 'S256',
        resource: this.#resource,
      })
      onStatus('Opening browser for authorization...')
      await openUrl(authorizationUrl)
      onStatus('Waiting for you to authorize in browser...')
      const receivedCode = await code
      onStatus('Authorization code received!')

      onStatus('Exchanging authorization code for tokens...')
      const tokens = await this.exchangeCodeForTokens(metadata.token_endpoint, receivedCode, verifier, clientId, port)
      onStatus('Tokens received successfully!')
      return { tokens, clientId }
    } finally {
      this.stopServer()
    }
  }

  async refreshAccessToken(refreshToken: string, clientId: string): Promise<OAuthTokens> {
    const { token_endpoint } = await this.getServerMetadata()
    const fields = {
      grant_type: 'refresh_token',
      refresh_token: refreshToken,
      client_id: clientId,
      resource: this.#resource,
    }
    const answer = await postForm(token_endpoint, fields)
    if (!answer.ok) throw new Error('Failed to refresh token')
    const tokens = toOAuthTokens(await answer.json())
    return { ...tokens, refreshToken: tokens.refreshToken ?? refreshToken }
  }

  async getServerMetadata(): Promise<OAuthServerMetadata> {
    const { mcpUrl } = this.config
    const metadata = await discoverOAuthMetadata(mcpUrl, line => this.callbacks.onStatus(line))
    if (!metadata) throw new Error(`No OAuth metadata found for ${mcpUrl}`)
    return metadata
  }

  /** Registers the program as a public client that the server may send back to this port. */
  async registerClient(registrationEndpoint: string, port: number): Promise<{ client_id: string }> {
    const answer = await fetchInTime(registrationEndpoint, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({
        client_name: CLIENT_NAME,
        redirect_uris: [redirectUri(port)],
        grant_types: ['authorization_code', 'refresh_token'],
        response_types: ['code'],
        token_endpoint_auth_method: 'none',
      }),
    })
    if (!answer.ok) throw new Error(`Failed to register OAuth client: ${await answer.text()}`)
    const { data } = registrationSchema.safeParse(await answer.json())
    if (!data) throw new Error('Failed to register OAuth client: the answer has no client_id')
    return data
  }

  async exchangeCodeForTokens(
    tokenEndpoint: string,
    code: string,
    codeVerifier: string,
    clientId: string,
    port: number,
  ): Promise<OAuthTokens> {
    const answer = await postForm(tokenEndpoint, {
      grant_type: 'authorization_code',
      code,
      redirect_uri: redirectUri(port),
      client_id: clientId,
      code_verifier: codeVerifier,
      resource: this.#resource,
    })
    if (!answer.ok) throw new Error(`Failed to exchange code for tokens: ${await answer.text()}`)
    return toOAuthTokens(await answer.json())
  }

  /** Resolves as soon as a port is bound; the authorization code follows when the browser comes back. */
  async startCallbackServer(expectedState: string): Promise<{ port: number; code: Promise<string> }> {
    const server = await openLoopbackCallback({
      ports: CALLBACK_PORTS,
      paths: [CALLBACK_PATH],
      state: expectedState,
      answer: query => this.#answerCallback(query),
    })
    if (!server) {
      const range = `${CALLBACK_PORT_START}-${CALLBACK_PORT_END}`
      throw new Error(`All OAuth callback ports (${range}) are in use. Please restart the application.`)
    }
    this.#server = server
    return { port: server.port, code: server.outcome }
  }

  stopServer(): void {
    this.#server?.close()
    this.#server = null
  }

  /** The server that the tokens are for (RFC 8707). The query of its address may hold a key. */
  get #resource(): string {
    const { origin, pathname } = new URL(this.config.mcpUrl)
    return pathname === '/' ? origin : origin + pathname
  }

  async #obtainClientId({ registration_endpoint }: OAuthServerMetadata, port: number): Promise<string> {
    const { onStatus } = this.callbacks
    if (!registration_endpoint) {
      onStatus(`Using default client ID: ${DEFAULT_CLIENT_ID}`)
      return DEFAULT_CLIENT_ID
    }
    onStatus(`Registering client at ${registration_endpoint}...`)
    const registration = this.registerClient(registration_endpoint, port)
    const { client_id } = await this.#orReport('Client registration failed', registration)
    onStatus(`Registered as client: ${client_id}`)
    return client_id
  }

  #answerCallback(query: URLSearchParams) {
    const refuse = (title: string, detail: string, failure: string) => ({
      status: 400,
      page: generateCallbackPage(title, false, detail),
      outcome: new Error(failure),
    })
    const error = query.get('error')
    if (error) return refuse('Authorization Failed', error, `OAuth error: ${error}`)
    const code = query.get('code')
    if (!code) return refuse('Authorization Failed', 'No authorization code received.', 'No authorization code')
    const deeplink = buildOAuthDeeplinkUrl(this.sessionContext)
    const page = generateCallbackPage('Authorization Successful', true, undefined, deeplink)
    return { status: 200, page, outcome: code }
  }

  async #orReport<T>(what: string, step: Promise<T>): Promise<T> {
    try {
      return await step
    } catch (error) {
      this.callbacks.onStatus(`${what}: ${errorText(error)}`)
      throw error
    }
  }
}

function toOAuthTokens(answer: unknown): OAuthTokens {
  const { accessToken, refreshToken, expiresIn = DEFAULT_LIFETIME_S, tokenType = 'Bearer' } = readTokenAnswer(answer)
  return { accessToken, refreshToken, expiresAt: Date.now() + expiresIn * 1000, tokenType }
}
