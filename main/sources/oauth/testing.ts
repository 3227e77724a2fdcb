/*
 * Lets tests run whole sign-ins without the network: a loopback HTTP server plays the providers,
 * and a shell's browser follows its redirects. A request to /authorize stores a code and redirects
 * with it; the token endpoints trade that code, or a refresh token, for new tokens. The handler
 * records what arrives, then answers from the faults a test has set or else from truth. All this
 * state lives in the closure of startAuthorizationServer and is steered through the object it
 * returns.
 */
import { createHash } from 'node:crypto'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { createInMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'

type Endpoint = 'metadata' | 'resource' | 'register' | 'token' | 'profile' | 'renew'

/**
 * The fields come from the query for the authorize endpoint and from the form body for the others;
 * body keeps the raw text.
 */
interface ReceivedRequest {
  endpoint: string
  method?: string
  headers: IncomingMessage['headers']
  fields: Record<string, string>
  body: string
}

/**
 * Without a status or type it goes out as 200 and JSON. A text body is sent as it stands, so a
 * test can also answer with something that is no JSON.
 */
interface Answer {
  status?: number
  type?: string
  body: unknown
}

/** What strict servers insist on, each by its RFC. */
interface Demands {
  /** Only the list of all scopes names it. */
  scope?: string
  /** The resource that tokens are for, as the source's own metadata has it. */
  resource?: string
  /** How a client has to send the secret that it got when it registered. */
  clientAuth?: 'client_secret_basic' | 'client_secret_post'
}

/**
 * An authorization server on loopback that plays every service sources sign in at, each under its own paths.
 * It is strict: a code needs its PKCE verifier and redirect address, and each refresh token works once.
 */
export async function startAuthorizationServer() {
  const requests: ReceivedRequest[] = []
  /** What an endpoint answers in place of the truth. A "silent" one takes the request and never answers. */
  let faults: Partial<Record<Endpoint, Answer | 'silent'>> = {}
  /** Laid over what the browser brings back; an empty text removes. */
  let callback: Record<string, string> = {}
  let demands: Demands = {}
  const codes = new Map<string, { challenge: string | null; redirectUri: string | null }>()
  const refreshTokens = new Set<string>()
  // Survives reset, so tokens issued in a later test differ from those issued before.
  let issued = 0

  const issueTokens = () => {
    issued += 1
    refreshTokens.add(`refresh-${issued}`)
    return { access_token: `access-${issued}`, refresh_token: `refresh-${issued}`, expires_in: 3600 }
  }

  function grant(fields: Record<string, string>): Record<string, unknown> | null {
    if (fields.grant_type === 'refresh_token') {
      // delete is true only when the token was there, so it checks and uses up in one step:
      // refresh-1 yields refresh-2, and a second try with refresh-1 yields null.
      return refreshTokens.delete(fields.refresh_token ?? '') ? issueTokens() : null
    }
    if (fields.grant_type?.endsWith('token-exchange')) {
      return { access_token: `data-service token for ${fields.subject_token}`, expires_in: 3600 }
    }
    const code = codes.get(fields.code ?? '')
    // Gone before it is checked, so a failed attempt uses up the code as well.
    codes.delete(fields.code ?? '')
    const digest = createHash('sha256')
      .update(fields.code_verifier ?? '')
      .digest('base64url')
    // The verifier's SHA-256 digest has to equal the challenge from the authorize request. When
    // that request brought no challenge, digest is compared with itself and the redirect address
    // alone decides.
    const isRight = code && code.redirectUri === fields.redirect_uri && (code.challenge ?? digest) === digest
    return isRight ? issueTokens() : null
  }

  function isKnownClient(fields: Record<string, string>, authorization?: string): boolean {
    // OAuth form-encodes id and secret before they are joined for Basic, so the plus of a+secret
    // has to arrive as %2B. A client that skips the encoding fails here.
    const pair = Buffer.from('registered-client:a%2Bsecret').toString('base64')
    switch (demands.clientAuth) {
      case 'client_secret_basic':
        return authorization === `Basic ${pair}` && !fields.client_secret
      case 'client_secret_post':
        return authorization === undefined && fields.client_secret === 'a+secret'
      default:
        return true
    }
  }

  function truth(endpoint: string, fields: Record<string, string>, authorization?: string): Answer {
    switch (endpoint) {
      case 'resource':
        if (!demands.resource) return { status: 404, body: '' }
        // url is assigned further down, once the port is known; this is reached only by requests,
        // which come after that.
        return { body: { resource: demands.resource, authorization_servers: [url] } }
      case 'metadata':
        return {
          body: {
            authorization_endpoint: `${url}/authorize?prompt=login`,
            token_endpoint: `${url}/token`,
            registration_endpoint: `${url}/register`,
            scopes_supported: demands.scope && [demands.scope],
            token_endpoint_auth_methods_supported: demands.clientAuth && [demands.clientAuth],
          },
        }
      case 'register':
        return { body: { client_id: 'registered-client', client_secret: demands.clientAuth && 'a+secret' } }
      case 'token': {
        if (!isKnownClient(fields, authorization)) return { status: 401, body: { error: 'invalid_client' } }
        if (demands.resource && fields.resource !== demands.resource)
          return { status: 400, body: { error: 'invalid_target' } }
        const tokens = grant(fields)
        return tokens ? { body: tokens } : { status: 400, body: { error: 'invalid_grant' } }
      }
      case 'slack-token': {
        const tokens = grant(fields)
        // Refuses with status 200 and an error field, so the caller cannot go by the status alone.
        if (!tokens) return { body: { ok: false, error: 'invalid_grant' } }
        // A refresh gets its tokens at the top level, a code gets them inside authed_user.
        if (fields.grant_type) return { body: { ok: true, ...tokens } }
        return { body: { ok: true, authed_user: { id: 'U1', ...tokens }, team: { id: 'T1', name: 'Crew' } } }
      }
      case 'profile':
        return { body: { email: 'ada@example.com', mail: null, userPrincipalName: 'ada@example.com' } }
      default:
        // Also the answer of renew, unless a test sets another with answerWith.
        return { status: 401, body: 'sign in first' }
    }
  }

  const server = createServer(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '', 'http://localhost')
    const sendTo = (address: string, parameters: Record<string, string>) => {
      const target = new URL(address)
      for (const [name, value] of Object.entries(parameters)) if (value) target.searchParams.set(name, value)
      response.writeHead(302, { Location: target.href }).end()
    }
    // Plays the relay for redirect addresses: port picks the local listener and the other
    // parameters travel on. It returns before the request is recorded, so requestsTo doesn't show
    // it.
    if (pathname === '/auth/slack/callback') {
      const { port, ...parameters } = Object.fromEntries(searchParams)
      sendTo(`http://localhost:${port}/callback`, parameters)
      return
    }
    // Compared by its beginning, because the path of the resource may follow; the other endpoints
    // are known by their endings, whatever prefix a provider puts before them.
    const isResource = pathname.startsWith('/.well-known/oauth-protected-resource')
    const endpoint = isResource ? 'resource' : (ENDPOINTS.find(([ending]) => pathname.endsWith(ending))?.[1] ?? 'other')
    const body = (await buffer(request)).toString()
    const fields = Object.fromEntries(endpoint === 'authorize' ? searchParams : new URLSearchParams(body))
    requests.push({ endpoint, method: request.method, headers: request.headers, fields, body })
    if (endpoint === 'authorize') {
      const code = `code-${requests.length}`
      const redirectUri = searchParams.get('redirect_uri')
      codes.set(code, { challenge: searchParams.get('code_challenge'), redirectUri })
      const lacksScope = demands.scope && demands.scope !== searchParams.get('scope')
      const outcome: Record<string, string> = lacksScope ? { error: 'invalid_scope' } : { code }
      // callback comes last and so wins even over code and state; sendTo leaves out empty values,
      // which is how an empty text removes a parameter.
      sendTo(redirectUri ?? '', { ...outcome, state: searchParams.get('state') ?? '', ...callback })
      return
    }
    const answer =
      faults[endpoint === 'slack-token' ? 'token' : (endpoint as Endpoint)] ??
      truth(endpoint, fields, request.headers.authorization)
    if (answer === 'silent') return
    const { status = 200, type = 'application/json' } = answer
    response.writeHead(status, { 'Content-Type': type })
    response.end(typeof answer.body === 'string' ? answer.body : JSON.stringify(answer.body))
  })
  // Port 0 has the system pick a free one, so servers of parallel tests don't collide.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  return {
    url,
    requestsTo: (endpoint: string) => requests.filter(request => request.endpoint === endpoint),
    /** Makes the server honour a refresh token that it never issued. */
    accept: (refreshToken: string) => refreshTokens.add(refreshToken),
    answerWith(answers: typeof faults) {
      faults = answers
    },
    demand(what: Demands) {
      demands = what
    },
    comeBackWith(parameters: typeof callback) {
      callback = parameters
    },
    // Codes and refresh tokens stay valid; only the record of requests and the test's settings go.
    reset() {
      requests.length = 0
      faults = {}
      callback = {}
      demands = {}
    },
    close() {
      // Requests answered with silence still hold their connections open, and close alone would
      // wait for them.
      server.closeAllConnections()
      server.close()
    },
  }
}

const ENDPOINTS = [
  ['/.well-known/oauth-authorization-server', 'metadata'],
  ['/register', 'register'],
  ['/authorize', 'authorize'],
  ['/auth', 'authorize'],
  ['/token', 'token'],
  ['/api/oauth.v2.access', 'slack-token'],
  ['/userinfo', 'profile'],
  ['/me', 'profile'],
  ['/renew', 'renew'],
] as const

/** The same, with every provider's address and client set to it. Has to run before the modules under test load. */
export async function startProviders() {
  const server = await startAuthorizationServer()
  const services = [
    'CLOUD',
    'GOOGLE_ACCOUNTS',
    'GOOGLE_OAUTH',
    'GOOGLE_API',
    'SLACK',
    'MICROSOFT_LOGIN',
    'MICROSOFT_GRAPH',
  ]
  // Modules such as the Slack sign-in copy their settings from the environment while loading, so
  // later changes wouldn't reach them.
  for (const service of services) process.env[`KORVANE_${service}_URL`] = server.url
  for (const provider of ['GOOGLE', 'SLACK', 'MICROSOFT']) {
    process.env[`${provider}_OAUTH_CLIENT_ID`] = 'our-client'
    process.env[`${provider}_OAUTH_CLIENT_SECRET`] = 'our-secret'
  }
  return server
}

/** A browser in which the user agrees to everything at once. Keeps the pages it ended on. */
export function installBrowser(): { pages: string[] } {
  const shell = createInMemoryShell({ userData: '/unused' })
  const pages: string[] = []
  shell.system.openExternal = async address => {
    // fetch follows the redirects, so the text is that of the last page, and openExternal resolves
    // only once that page has been read.
    pages.push(await (await fetch(address)).text())
  }
  installDesktopShell(shell)
  return { pages }
}
