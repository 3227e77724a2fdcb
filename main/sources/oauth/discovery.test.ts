import { afterEach, describe, expect, it, vi } from 'vitest'
import { discoverOAuthMetadata, isUrlSafeToFetch } from './discovery'

const MCP_URL = 'https://mcp.example.com/v1/mcp'
const metadata = { authorization_endpoint: 'https://id.example.com/a', token_endpoint: 'https://id.example.com/t' }

/** Answers by method and address; everything else is not found. */
function serve(answers: Record<string, () => Response>): string[] {
  const asked: string[] = []
  vi.stubGlobal('fetch', async (url: string, { method = 'GET' }: RequestInit = {}) => {
    asked.push(`${method} ${url}`)
    return (answers[`${method} ${url}`] ?? (() => new Response('', { status: 404 })))()
  })
  return asked
}
afterEach(() => vi.unstubAllGlobals())

const refuse = (hint: string) => () =>
  new Response('', { status: 401, headers: { 'WWW-Authenticate': `Bearer error="x", resource_metadata=${hint}` } })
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
    expect(await discoverOAuthMetadata(MCP_URL)).toEqual(metadata)
    expect(asked).toHaveLength(6)
  })

  it.each([
    'https://id.example.com/.well-known/oauth-authorization-server/tenant',
    'https://id.example.com/tenant/.well-known/openid-configuration',
  ])('finds the metadata at %s, though only a POST is refused, and without a hint', async address => {
    serve({
      [`POST ${MCP_URL}`]: () => new Response('', { status: 401 }),
      'GET https://mcp.example.com/.well-known/oauth-protected-resource/v1/mcp': () =>
        Response.json({ resource: MCP_URL, authorization_servers: ['https://id.example.com/tenant'] }),
      [`GET ${address}`]: () => Response.json(metadata),
    })
    expect(await discoverOAuthMetadata(MCP_URL)).toEqual(metadata)
  })

  it.each(['https://mcp.example.com/meta', 'https://id.example.com/.well-known/oauth-authorization-server'])(
    'is not led into the local network by a redirect of %s',
    async address => {
      const asked = serve({
        [`HEAD ${MCP_URL}`]: refuse('"https://mcp.example.com/meta"'),
        'GET https://mcp.example.com/meta': () =>
          Response.json({ resource: MCP_URL, authorization_servers: ['https://id.example.com'] }),
        [`GET ${address}`]: redirect('http://192.168.1.1/reboot'),
        'GET http://192.168.1.1/reboot': () => Response.json(metadata),
      })
      expect(await discoverOAuthMetadata(MCP_URL)).toBeNull()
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
        throw new DOMException('too late', 'TimeoutError')
      },
      'Request timeout',
    ],
  ])('falls back to the well-known addresses of the host after %s', async (_case, answer, line) => {
    const scoped = 'https://mcp.example.com/.well-known/oauth-authorization-server/v1/mcp'
    const asked = serve({
      [`HEAD ${MCP_URL}`]: answer,
      'GET https://mcp.example.com/.well-known/oauth-authorization-server': () =>
        Response.json({ authorization_endpoint: 'no token endpoint' }),
      [`GET ${scoped}`]: () => Response.json(metadata),
    })
    const lines: string[] = []
    expect(await discoverOAuthMetadata(MCP_URL, text => lines.push(text))).toEqual(metadata)
    expect(asked).toHaveLength(3)
    expect(lines.join('\n')).toMatch(new RegExp(`✗ .*${line}`))
  })

  it('finds nothing without failing', async () => {
    serve({})
    expect(await discoverOAuthMetadata(MCP_URL)).toBeNull()
    expect(await discoverOAuthMetadata('no address')).toBeNull()
  })
})

it('keeps addresses that a server names out of the local network', () => {
  const hosts = ['id.example.com', '172.15.0.1', '172.32.0.1', '8.8.8.8', '[2001:db8::1]']
  const local = ['localhost', 'LOCALHOST', '127.0.0.1', '0x7f.1', '[::1]', '0.0.0.0', '10.1.2.3', '172.16.0.1']
  const more = ['172.31.255.1', '192.168.0.1', '169.254.169.254']
  const safe = [...hosts, ...local, ...more].filter(host => isUrlSafeToFetch(`https://${host}/x`).safe)
  expect(safe).toEqual(hosts)
  expect(isUrlSafeToFetch('http://id.example.com')).toEqual({ safe: false, reason: 'URL must use HTTPS' })
  expect(isUrlSafeToFetch('id.example.com')).toEqual({ safe: false, reason: 'Invalid URL' })
})
