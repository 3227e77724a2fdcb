import { z } from 'zod'
import { errorText } from '../../../common/error-text'

const DISCOVERY_TIMEOUT_MS = 5_000
const WELL_KNOWN_PATH = '/.well-known/oauth-authorization-server'
const OPENID_PATH = '/.well-known/openid-configuration'
const RESOURCE_PATH = '/.well-known/oauth-protected-resource'
/** What servers say to a method that they have no route for. */
const WRONG_METHOD = [404, 405]
const MAX_REDIRECTS = 5

const serverMetadataSchema = z.object({
  authorization_endpoint: z.string().min(1),
  token_endpoint: z.string().min(1),
  registration_endpoint: z.string().optional().catch(undefined),
})

/** What is used of an authorization server's metadata (RFC 8414). */
export type OAuthServerMetadata = z.infer<typeof serverMetadataSchema>

const protectedResourceSchema = z.object({
  resource: z.string(),
  authorization_servers: z.array(z.string()).optional(),
})

type Log = (line: string) => void

/** Ends a road of the discovery with the line that tells why. */
class DeadEnd extends Error {}

/**
 * Finds the authorization server of an MCP server: by the hint in its refusal (RFC 9728), else at the well-known
 * addresses of its own host, which may be that server or name it. Never fails; every dead end is a line in the log.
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
  const log: Log = line => onLog(`  ${line}`)
  const hinted = await orDeadEnd(log, discoverByHint(mcpUrl, log))
  if (hinted) return hinted

  const { origin, pathname } = new URL(mcpUrl)
  for (const address of [origin + WELL_KNOWN_PATH, origin + WELL_KNOWN_PATH + pathname]) {
    const metadata = await tryFetchAuthServerMetadata(address, log)
    if (metadata) return metadata
  }
  for (const address of new Set([origin + RESOURCE_PATH + pathname.replace(/\/$/, ''), origin + RESOURCE_PATH])) {
    const metadata = await orDeadEnd(log, discoverByResource(address, log))
    if (metadata) return metadata
  }
  onLog(`No OAuth metadata found for ${mcpUrl}`)
  return null
}

/**
 * Whether an address that a remote server named may be fetched. It must not lead into the user's own network.
 * Host names are not resolved.
 */
export function isUrlSafeToFetch(url: string): { safe: true } | { safe: false; reason: string } {
  const unsafe = (reason: string) => ({ safe: false, reason }) as const
  if (!URL.canParse(url)) return unsafe('Invalid URL')
  const { protocol, hostname } = new URL(url)
  if (protocol !== 'https:') return unsafe('URL must use HTTPS')
  if (['localhost', '127.0.0.1', '[::1]'].includes(hostname)) return unsafe('Localhost not allowed')
  const [, a, b] = (/^(\d+)\.(\d+)\.\d+\.\d+$/.exec(hostname) ?? []).map(Number)
  if (a === undefined || b === undefined) return { safe: true }
  const isPrivate =
    [0, 10, 127].includes(a) ||
    (a === 172 && b >= 16 && b <= 31) ||
    (a === 192 && b === 168) ||
    (a === 169 && b === 254)
  return isPrivate ? unsafe('Private IP range not allowed') : { safe: true }
}

async function orDeadEnd(log: Log, road: Promise<OAuthServerMetadata | null>): Promise<OAuthServerMetadata | null> {
  try {
    return await road
  } catch (error) {
    log(`✗ ${error instanceof DeadEnd ? error.message : `RFC 9728 discovery failed: ${errorText(error)}`}`)
    return null
  }
}

async function discoverByHint(mcpUrl: string, log: Log): Promise<OAuthServerMetadata | null> {
  log('Trying RFC 9728 protected resource discovery...')
  const refusal = await probe(mcpUrl, log)
  if (refusal.status !== 401) throw new DeadEnd(`Expected 401, got ${refusal.status}`)
  const hint = parseResourceMetadataFromHeader(refusal.headers.get('WWW-Authenticate'))
  if (!hint) throw new DeadEnd('No resource_metadata in WWW-Authenticate header')
  requireSafe(hint, 'resource_metadata URL')
  log('Found resource_metadata hint')
  return discoverByResource(hint, log)
}

async function discoverByResource(metadataUrl: string, log: Log): Promise<OAuthServerMetadata | null> {
  const server = (await fetchAuthorizationServer(metadataUrl, log)).replace(/\/$/, '')
  const { origin, pathname } = new URL(server)
  // Behind the whole address, as RFC 8414 wants it, and where OpenID providers have it.
  const addresses = [server + WELL_KNOWN_PATH, origin + WELL_KNOWN_PATH + pathname, server + OPENID_PATH]
  for (const address of new Set(addresses.map(each => each.replace(/\/$/, '')))) {
    const metadata = await tryFetchAuthServerMetadata(address, log, fetchSafely)
    if (metadata) return metadata
  }
  return null
}

/** Asks the MCP server without a token, in the first way that it accepts. */
async function probe(mcpUrl: string, log: Log): Promise<Response> {
  try {
    let answer = await fetchWithTimeout(mcpUrl, { method: 'HEAD' })
    if (!WRONG_METHOD.includes(answer.status)) return answer
    log('HEAD not supported, trying GET...')
    answer = await fetchWithTimeout(mcpUrl)
    if (!WRONG_METHOD.includes(answer.status)) return answer
    log('GET not supported, trying POST...')
    const headers = { 'Content-Type': 'application/json' }
    return await fetchWithTimeout(mcpUrl, { method: 'POST', headers, body: '{}' })
  } catch (error) {
    throw isTimeout(error) ? new DeadEnd('Request timeout') : error
  }
}

function parseResourceMetadataFromHeader(header: string | null): string | undefined {
  return /resource_metadata\s*=\s*(?:"([^"']+)"|'([^"']+)')/
    .exec(header ?? '')
    ?.slice(1)
    .find(Boolean)
}

async function fetchAuthorizationServer(metadataUrl: string, log: Log): Promise<string> {
  log('Fetching protected resource metadata...')
  let body: unknown
  try {
    const answer = await fetchSafely(metadataUrl)
    if (!answer.ok) throw new DeadEnd(`${answer.status} at metadata endpoint`)
    body = await answer.json()
  } catch (error) {
    if (error instanceof DeadEnd) throw error
    if (isTimeout(error)) throw new DeadEnd('Request timeout fetching protected resource metadata')
    throw new DeadEnd(`Error fetching protected resource metadata: ${errorText(error)}`)
  }
  const { data } = protectedResourceSchema.safeParse(body)
  if (!data) throw new DeadEnd('Invalid protected resource metadata format')
  const server = data.authorization_servers?.[0]
  if (!server) throw new DeadEnd('No authorization_servers in protected resource metadata')
  requireSafe(server, 'authorization server URL')
  log('✓ Found authorization server')
  return server
}

async function tryFetchAuthServerMetadata(
  url: string,
  log: Log,
  get: (url: string) => Promise<Response> = fetchWithTimeout,
): Promise<OAuthServerMetadata | null> {
  log(`Trying: ${url}`)
  try {
    const answer = await get(url)
    if (!answer.ok) {
      log(`✗ ${answer.status} at ${url}`)
      return null
    }
    const { data } = serverMetadataSchema.safeParse(await answer.json())
    log(data ? `✓ Found OAuth metadata at ${url}` : `✗ Invalid metadata at ${url} (missing required fields)`)
    return data ?? null
  } catch (error) {
    log(`✗ Error fetching ${url}: ${errorText(error)}`)
    return null
  }
}

function requireSafe(url: string, what: string): void {
  const verdict = isUrlSafeToFetch(url)
  if (!verdict.safe) throw new DeadEnd(`Unsafe ${what} rejected: ${verdict.reason}`)
}

/** Checks each step of the way: an address that may be fetched can still redirect into the user's own network. */
async function fetchSafely(url: string): Promise<Response> {
  let address = url
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const answer = await fetchWithTimeout(address, { redirect: 'manual' })
    const target = answer.status >= 300 && answer.status < 400 ? answer.headers.get('Location') : null
    if (target === null) return answer
    await answer.body?.cancel()
    address = new URL(target, address).href
    requireSafe(address, 'redirect')
  }
  throw new DeadEnd('Too many redirects')
}

const fetchWithTimeout = (url: string, init?: RequestInit): Promise<Response> =>
  fetch(url, { ...init, signal: AbortSignal.timeout(DISCOVERY_TIMEOUT_MS) })

const isTimeout = (error: unknown): boolean => error instanceof Error && error.name === 'TimeoutError'
