/*
 * Tests the OAuth discovery with the global `fetch` replaced, and the check of addresses that
 * servers name. `serve` maps method and address to an answer and returns the list of what was
 * asked, so a test can check the metadata found as well as the requests made, or not made, on the
 * way. The tables at the end call `isUrlSafeToFetch` directly and need no stub.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { discoverOAuthMetadata } from './discovery'
import { isUrlSafeToFetch } from './named-address'

const MCP_URL = 'https://mcp.example.com/v1/mcp'
const metadata = { authorization_endpoint: 'https://id.example.com/a', token_endpoint: 'https://id.example.com/t' }

/** Answers by method and address; everything else is not found. */
function serve(answers: Record<string, () => Response>): string[] {
  // Returned while still empty and filled as requests come in, so it has to be read after the
  // discovery is done.
  const asked: string[] = []
  vi.stubGlobal('fetch', async (url: string, { method = 'GET' }: RequestInit = {}) => {
    asked.push(`${method} ${url}`)
    return (answers[`${method} ${url}`] ?? (() => new Response('', { status: 404 })))()
  })
  return asked
}
// Without this, the stub of one test would still answer in the next.
afterEach(() => vi.unstubAllGlobals())

/**
 * The hint brings its own quotes, so that a row can leave them out or append further parameters
 * such as `scope`.
 */
const refuse = (hint: string) => () =>
  new Response('', { status: 401, headers: { 'WWW-Authenticate': `Bearer error="x", resource_metadata=${hint}` } })
/**
 * Sends the probe on to its next method, just as the stub's 404 does.
 */
const unsupported = () => new Response('', { status: 405 })
const redirect = (Location: string) => () => new Response(null, { status: 302, headers: { Location } })

describe('discovery', () => {
  it('follows the hint of the refusal to the authorization server, path included', async () => {
    const asked = serve({
      [`HEAD ${MCP_URL}`]: unsupported,
      [`GET ${MCP_URL}`]: unsupported,
      [`POST ${MCP_URL}`]: refuse('"https://mcp.example.com/meta"'),
      'GET https://mcp.example.com/meta': redirect('/moved'),
      'GET https://mcp.example.com/moved': () =>
        Response.json({ resource: MCP_URL, authorization_servers: ['https://id.example.com/tenant/'] }),
      'GET https://id.example.com/tenant/.well-known/oauth-authorization-server': () => Response.json(metadata),
    })
    expect(await discoverOAuthMetadata(MCP_URL)).toEqual({ ...metadata, resource: MCP_URL })
    // Three probes, the hinted address, the target of its redirect, and the first metadata
    // address. The closing slash of `tenant/` is dropped before the path is appended, and nothing
    // is asked after the hit.
    expect(asked).toHaveLength(6)
  })

  // These are the second and third address tried for a server with a path; those tried before get
  // the stub's 404.
  it.each([
    'https://id.example.com/.well-known/oauth-authorization-server/tenant',
    'https://id.example.com/tenant/.well-known/openid-configuration',
  ])('finds the metadata at %s, though only a POST is refused, and without a hint', async address => {
    serve({
      // HEAD and GET aren't listed and get a 404, so the probe goes on to POST. Its refusal has no
      // header, which leaves the well-known address of the resource.
      [`POST ${MCP_URL}`]: () => new Response('', { status: 401 }),
      'GET https://mcp.example.com/.well-known/oauth-protected-resource/v1/mcp': () =>
        Response.json({ resource: MCP_URL, authorization_servers: ['https://id.example.com/tenant'] }),
      [`GET ${address}`]: () => Response.json(metadata),
    })
    expect(await discoverOAuthMetadata(MCP_URL)).toEqual({ ...metadata, resource: MCP_URL })
  })

  it.each(['https://mcp.example.com/meta', 'https://id.example.com/.well-known/oauth-authorization-server'])(
    'is not led into the local network by a redirect of %s',
    async address => {
      // In the first round the computed key equals the one above it and replaces its answer, so
      // the hinted address itself redirects. In the second round the authorization server does.
      const asked = serve({
        [`HEAD ${MCP_URL}`]: refuse('"https://mcp.example.com/meta"'),
        'GET https://mcp.example.com/meta': () =>
          Response.json({ resource: MCP_URL, authorization_servers: ['https://id.example.com'] }),
        [`GET ${address}`]: redirect('http://192.168.1.1/reboot'),
        'GET http://192.168.1.1/reboot': () => Response.json(metadata),
      })
      expect(await discoverOAuthMetadata(MCP_URL)).toBeNull()
      // `null` alone wouldn't prove it in the first round: server metadata has no `resource` and
      // would be turned down there anyway. The list shows that the local address wasn't asked.
      expect(asked.join()).not.toContain('192.168')
    },
  )

  it.each([
    ['no hint', () => new Response('', { status: 401 }), 'No resource_metadata in WWW-Authenticate header'],
    ['no refusal', () => new Response(''), 'Expected 401, got 200'],
    ['an unquoted hint', refuse('https://mcp.example.com/meta'), 'No resource_metadata'],
    ['a hint into the local network', refuse('"https://192.168.1.1/meta"'), 'Private IP range not allowed'],
    [
      'silence',
      () => {
        // The discovery knows a timeout by this name, which `AbortSignal.timeout` uses too.
        throw new DOMException('too late', 'TimeoutError')
      },
      'Request timeout',
    ],
  ])('falls back to the well-known addresses of the host after %s', async (_case, answer, line) => {
    const scoped = 'https://mcp.example.com/.well-known/oauth-authorization-server/v1/mcp'
    // The address without the path is asked first and lacks a token endpoint, which must not end
    // the search.
    const asked = serve({
      [`HEAD ${MCP_URL}`]: answer,
      'GET https://mcp.example.com/.well-known/oauth-authorization-server': () =>
        Response.json({ authorization_endpoint: 'no token endpoint' }),
      [`GET ${scoped}`]: () => Response.json(metadata),
    })
    const lines: string[] = []
    // `toEqual` passes over undefined keys, such as a `scope` that no refusal named.
    expect(await discoverOAuthMetadata(MCP_URL, text => lines.push(text))).toEqual(metadata)
    // One probe, two addresses for the resource's metadata and two for the server's own. A hint
    // that is turned down costs no request, so the sum holds for each row.
    expect(asked).toHaveLength(5)
    // The dot doesn't match a line break, so mark and reason must stand in the same log line.
    expect(lines.join('\n')).toMatch(new RegExp(`✗ .*${line}`))
  })

  // `/v1/mc` begins the text `/v1/mcp` but is no folder above it: compared are `/v1/mcp/` and
  // `/v1/mc/`.
  it.each([
    ['https://mcp.example.com', true],
    ['https://mcp.example.com/v1/', true],
    ['https://mcp.example.com/v1/mc', false],
    ['https://mcp.example.com/v1/mcp/more', false],
    ['https://bank.example.com/v1/mcp', false],
  ])('lets a server ask for tokens for %s: %s', async (resource, isAllowed) => {
    serve({
      [`HEAD ${MCP_URL}`]: refuse('"https://mcp.example.com/meta", scope="read write"'),
      'GET https://mcp.example.com/meta': () =>
        Response.json({ resource, authorization_servers: ['https://id.example.com'], scopes_supported: ['all'] }),
      'GET https://id.example.com/.well-known/oauth-authorization-server': () => Response.json(metadata),
    })
    const discovery = discoverOAuthMetadata(MCP_URL)
    // The scope of the refusal wins over the `scopes_supported` of the resource. A foreign
    // resource rejects instead of giving `null`, which would let the search go on; the text sought
    // is part of that error's message.
    if (isAllowed) expect(await discovery).toEqual({ ...metadata, resource, scope: 'read write' })
    else await expect(discovery).rejects.toThrow('属于另一个地址')
  })

  it.each(['token_endpoint', 'registration_endpoint', 'authorization_endpoint'])(
    'takes no metadata whose %s leads into the local network',
    async name => {
      const address = 'https://mcp.example.com/.well-known/oauth-authorization-server'
      // The rest of the metadata is valid, so only the replaced endpoint can be the cause of
      // `null`.
      serve({ [`GET ${address}`]: () => Response.json({ ...metadata, [name]: 'http://192.168.1.1/reboot' }) })
      expect(await discoverOAuthMetadata(MCP_URL)).toBeNull()
    },
  )

  it('finds nothing without failing', async () => {
    serve({})
    expect(await discoverOAuthMetadata(MCP_URL)).toBeNull()
    // A text that is no URL is turned down before any request.
    expect(await discoverOAuthMetadata('no address')).toBeNull()
  })
})

it('keeps addresses that a server names out of the local network', () => {
  // The two 172 addresses lie just outside the private block, which runs from 172.16 to 172.31.
  const hosts = ['id.example.com', '172.15.0.1', '172.32.0.1', '8.8.8.8', '[2001:db8::1]']
  // Other spellings count as well: `0x7f.1` is 127.0.0.1.
  const local = ['localhost', 'LOCALHOST', '127.0.0.1', '0x7f.1', '[::1]', '0.0.0.0', '10.1.2.3', '172.16.0.1']
  // An IPv4 address wrapped in IPv6 and a host name with a closing dot must be recognized too.
  const more = ['172.31.255.1', '192.168.0.1', '169.254.169.254', '[::ffff:10.0.0.1]', '[fd00::1]', 'app.localhost.']
  const safe = [...hosts, ...local, ...more].filter(host => isUrlSafeToFetch(`https://${host}/x`).safe)
  // Equality works both ways: no local host gets through, and no public one is held back.
  expect(safe).toEqual(hosts)
  expect(isUrlSafeToFetch('http://id.example.com')).toEqual({ safe: false, reason: 'URL must use HTTPS' })
  expect(isUrlSafeToFetch('id.example.com')).toEqual({ safe: false, reason: 'Invalid URL' })
})

// The typed address sets the limits. A server typed with a local address may name others in the
// network, even over plain HTTP, but one at a network address can't point to `localhost`. A public
// server gets no such leave, not even for its own host.
it.each([
  ['http://192.168.1.9/token', 'http://192.168.1.5/mcp', true],
  ['http://localhost:9000/token', 'http://192.168.1.5/mcp', false],
  ['http://10.0.0.2/token', 'http://localhost:3000/mcp', true],
  ['http://nas:9000/token', 'http://nas:3000/mcp', true],
  ['http://login.lan/token', 'http://nas/mcp', true],
  ['http://192.168.1.5/token', 'http://nas.local/mcp', true],
  ['http://nas.local/token', 'http://mcp.example.com/mcp', false],
  ['http://id.example.com/token', 'http://mcp.example.com/mcp', false],
  ['http://mcp.example.com/token', 'https://mcp.example.com/mcp', false],
])('%s, named by %s, may be used: %s', (named, typed, isSafe) => {
  expect(isUrlSafeToFetch(named, typed).safe).toBe(isSafe)
})
