import { z } from 'zod'
import { cutText } from '../../../common/cut-text'
import { errorText } from '../../../common/error-text'
import { isWebAddress } from '../../../common/web-address'
import { fetchSafely } from './fetch-safely'
import { requireSafe, UnsafeAddress } from './named-address'

const DISCOVERY_TIMEOUT_MS = 5_000
const WELL_KNOWN_PATH = '/.well-known/oauth-authorization-server'
const OPENID_PATH = '/.well-known/openid-configuration'
const RESOURCE_PATH = '/.well-known/oauth-protected-resource'
/** What servers say to a method that they have no route for. */
const WRONG_METHOD = [404, 405]

const optionalTexts = z.array(z.string()).optional().catch(undefined)

const serverMetadataSchema = z.object({
  authorization_endpoint: z.string().min(1),
  token_endpoint: z.string().min(1),
  registration_endpoint: z.string().optional().catch(undefined),
  scopes_supported: optionalTexts,
  token_endpoint_auth_methods_supported: optionalTexts,
})

const protectedResourceSchema = z.object({
  resource: z.string(),
  authorization_servers: optionalTexts,
  scopes_supported: optionalTexts,
})

/** What is used of an authorization server's metadata (RFC 8414), and of the source's own (RFC 9728). */
export interface OAuthServerMetadata extends z.infer<typeof serverMetadataSchema> {
  /** The server that the tokens are for, by its own name. */
  resource?: string
  /** What the source wants to be allowed. */
  scope?: string
}

type Log = (line: string) => void

/** Ends a road of the discovery with the line that tells why. */
class DeadEnd extends Error {}

/** Ends the sign-in: tokens of one server would go to another. */
class WrongResource extends Error {}

/**
 * Finds the authorization server of an MCP server: by the hint in its refusal (RFC 9728), else at the well-known
 * addresses of its own host, which may name that server or be it. Every dead end is a line in the log. Fails only for a
 * server that passes itself off as another.
 */
export async function discoverOAuthMetadata(
  mcpUrl: string,
  onLog: Log = () => {},
): Promise<OAuthServerMetadata | null> {
  if (!URL.canParse(mcpUrl)) {
    onLog(`Invalid MCP URL: ${mcpUrl}`)
    return null
  }
  onLog(`Discovering OAuth metadata for ${mcpUrl}`)
  const discovery = new Discovery(mcpUrl, line => onLog(`  ${line}`))
  const metadata = await discovery.run()
  if (!metadata) onLog(`No OAuth metadata found for ${mcpUrl}`)
  return metadata
}

class Discovery {
  /** What the server has said of itself so far. */
  private readonly known: Pick<OAuthServerMetadata, 'resource' | 'scope'> = {}

  constructor(
    private readonly mcpUrl: string,
    private readonly log: Log,
  ) {}

  async run(): Promise<OAuthServerMetadata | null> {
    const hinted = await this.orDeadEnd(this.discoverByHint())
    if (hinted) return hinted
    const { origin, pathname } = new URL(this.mcpUrl)
    for (const address of new Set([origin + RESOURCE_PATH + pathname.replace(/\/$/, ''), origin + RESOURCE_PATH])) {
      const metadata = await this.orDeadEnd(this.discoverByResource(address))
      if (metadata) return metadata
    }
    for (const address of [origin + WELL_KNOWN_PATH, origin + WELL_KNOWN_PATH + pathname]) {
      const metadata = await this.tryServerMetadata(address)
      if (metadata) return metadata
    }
    return null
  }

  private async orDeadEnd(road: Promise<OAuthServerMetadata | null>): Promise<OAuthServerMetadata | null> {
    try {
      return await road
    } catch (error) {
      if (error instanceof WrongResource) throw error
      const isKnown = error instanceof DeadEnd || error instanceof UnsafeAddress
      this.log(`✗ ${isKnown ? error.message : `RFC 9728 discovery failed: ${errorText(error)}`}`)
      return null
    }
  }

  private async discoverByHint(): Promise<OAuthServerMetadata | null> {
    this.log('Trying RFC 9728 protected resource discovery...')
    const refusal = await this.probe()
    if (refusal.status !== 401) throw new DeadEnd(`Expected 401, got ${refusal.status}`)
    const challenge = refusal.headers.get('WWW-Authenticate')
    this.known.scope = readParameter(challenge, 'scope')
    const hint = readParameter(challenge, 'resource_metadata')
    if (!hint) throw new DeadEnd('No resource_metadata in WWW-Authenticate header')
    requireSafe(hint, 'resource_metadata URL', this.mcpUrl)
    this.log('Found resource_metadata hint')
    return this.discoverByResource(hint)
  }

  private async discoverByResource(metadataUrl: string): Promise<OAuthServerMetadata | null> {
    const { resource, authorization_servers: servers, scopes_supported: scopes } = await this.fetchResource(metadataUrl)
    if (!isResourceOf(resource, this.mcpUrl)) {
      throw new WrongResource(
        `连接器的登录信息属于另一个地址（${cutText(resource, 200)}），已停止登录。请检查填写的地址。`,
      )
    }
    this.known.resource = resource
    this.known.scope ??= scopes?.join(' ') || undefined
    const server = servers?.[0]?.replace(/\/$/, '')
    if (!server) throw new DeadEnd('No authorization_servers in protected resource metadata')
    requireSafe(server, 'authorization server URL', this.mcpUrl)
    this.log('✓ Found authorization server')
    const { origin, pathname } = new URL(server)
    // Behind the whole address, as RFC 8414 wants it, and where OpenID providers have it.
    const addresses = [server + WELL_KNOWN_PATH, origin + WELL_KNOWN_PATH + pathname, server + OPENID_PATH]
    for (const address of new Set(addresses.map(each => each.replace(/\/$/, '')))) {
      const metadata = await this.tryServerMetadata(address)
      if (metadata) return metadata
    }
    return null
  }

  /** Asks the MCP server without a token, in the first way that it accepts. */
  private async probe(): Promise<Response> {
    try {
      let answer = await this.fetch(this.mcpUrl, { method: 'HEAD' })
      if (!WRONG_METHOD.includes(answer.status)) return answer
      this.log('HEAD not supported, trying GET...')
      answer = await this.fetch(this.mcpUrl)
      await answer.body?.cancel()
      if (!WRONG_METHOD.includes(answer.status)) return answer
      this.log('GET not supported, trying POST...')
      const headers = { 'Content-Type': 'application/json' }
      answer = await this.fetch(this.mcpUrl, { method: 'POST', headers, body: '{}' })
      await answer.body?.cancel()
      return answer
    } catch (error) {
      throw isTimeout(error) ? new DeadEnd('Request timeout') : error
    }
  }

  private async fetchResource(metadataUrl: string): Promise<z.infer<typeof protectedResourceSchema>> {
    this.log('Fetching protected resource metadata...')
    let body: unknown
    try {
      const answer = await this.fetch(metadataUrl)
      if (!answer.ok) throw new DeadEnd(`${answer.status} at metadata endpoint`)
      body = await answer.json()
    } catch (error) {
      if (error instanceof DeadEnd) throw error
      if (isTimeout(error)) throw new DeadEnd('Request timeout fetching protected resource metadata')
      throw new DeadEnd(`Error fetching protected resource metadata: ${errorText(error)}`)
    }
    const { data } = protectedResourceSchema.safeParse(body)
    if (!data) throw new DeadEnd('Invalid protected resource metadata format')
    return data
  }

  private async tryServerMetadata(url: string): Promise<OAuthServerMetadata | null> {
    this.log(`Trying: ${url}`)
    try {
      const answer = await this.fetch(url)
      if (!answer.ok) {
        this.log(`✗ ${answer.status} at ${url}`)
        return null
      }
      const { data } = serverMetadataSchema.safeParse(await answer.json())
      if (!data) {
        this.log(`✗ Invalid metadata at ${url} (missing required fields)`)
        return null
      }
      const { authorization_endpoint: page, token_endpoint, registration_endpoint } = data
      // What is no web page is refused when it is about to be opened.
      const endpoints = { token_endpoint, registration_endpoint, authorization_endpoint: isWebAddress(page) && page }
      for (const [name, endpoint] of Object.entries(endpoints)) if (endpoint) requireSafe(endpoint, name, this.mcpUrl)
      this.log(`✓ Found OAuth metadata at ${url}`)
      return { ...data, ...this.known }
    } catch (error) {
      this.log(`✗ Error fetching ${url}: ${errorText(error)}`)
      return null
    }
  }

  private fetch(url: string, init: Parameters<typeof fetchSafely>[2] = {}): Promise<Response> {
    return fetchSafely(url, this.mcpUrl, init, DISCOVERY_TIMEOUT_MS)
  }
}

const readParameter = (challenge: string | null, name: string): string | undefined =>
  new RegExp(`\\b${name}\\s*=\\s*(?:"([^"']+)"|'([^"']+)')`)
    .exec(challenge ?? '')
    ?.slice(1)
    .find(Boolean)

/** A server speaks for itself and for what lies below its address. */
function isResourceOf(resource: string, mcpUrl: string): boolean {
  if (!URL.canParse(resource)) return false
  const [named, typed] = [new URL(resource), new URL(mcpUrl)]
  const folder = (path: string) => `${path.replace(/\/+$/, '')}/`
  return named.origin === typed.origin && folder(typed.pathname).startsWith(folder(named.pathname))
}

const isTimeout = (error: unknown): boolean => error instanceof Error && error.name === 'TimeoutError'
