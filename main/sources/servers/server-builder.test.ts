import { expect, it } from 'vitest'
import type { FolderSourceConfig, LoadedSource } from '../../../common/sources/source-types'
import type { ApiCredential } from './api-request'
import { getSourceServerBuilder } from './server-builder'
import type { SourceWithCredentials } from './server-entries'

const builder = getSourceServerBuilder()
const url = 'https://mcp.example//'

function source(config: Partial<FolderSourceConfig>): LoadedSource {
  const base = { id: 's', name: 'S', slug: 's', enabled: true, provider: 'custom', type: 'mcp' as const }
  return { config: { ...base, ...config }, guide: null, folderPath: '', workspaceRootPath: '', workspaceId: 'w1' }
}
const signedIn = (
  config: Partial<FolderSourceConfig>,
  token: string | null = null,
  credential: ApiCredential | null = null,
): SourceWithCredentials => ({ source: source({ isAuthenticated: true, ...config }), token, credential })

const AUTH_REQUIRED = [{ sourceSlug: 's', error: 'Authentication required' }]

it.each<{ what: string; input: SourceWithCredentials; server?: object; errors?: object[] }>([
  {
    what: 'a public server',
    input: signedIn({ mcp: { url, authType: 'none' } }),
    server: { type: 'http', url: 'https://mcp.example' },
  },
  {
    what: 'headers that lie over each other',
    input: signedIn(
      { mcp: { url, transport: 'sse', authType: 'bearer', headers: { 'x-a': '0', authorization: 'old' } } },
      't',
      {
        'X-A': '1',
        'X-B': '2',
      },
    ),
    server: {
      type: 'sse',
      url: 'https://mcp.example',
      headers: { 'X-A': '1', 'X-B': '2', Authorization: 'Bearer t' },
    },
  },
  {
    what: 'headers that stand for a token',
    input: signedIn({ mcp: { url, authType: 'bearer' } }, null, { 'X-A': '1' }),
    server: { type: 'http', url: 'https://mcp.example', headers: { 'X-A': '1' } },
  },
  {
    what: 'an address with a name and a password',
    input: signedIn({ mcp: { url: 'https://lin:a%40b@mcp.example/mcp', authType: 'none' } }),
    server: {
      type: 'http',
      url: 'https://mcp.example/mcp',
      headers: { Authorization: `Basic ${Buffer.from('lin:a@b').toString('base64')}` },
    },
  },
  { what: 'an expired token', input: signedIn({ mcp: { url, authType: 'oauth' } }), errors: AUTH_REQUIRED },
  { what: 'a sign-in to come', input: signedIn({ isAuthenticated: false, mcp: { url, authType: 'oauth' } }) },
  {
    what: "the maker's connector without an account",
    input: signedIn({ isAuthenticated: false, provider: 'tml-korvane', mcp: { url, authType: 'oauth' } }),
    server: { type: 'http', url: 'https://mcp.example' },
  },
  {
    what: 'a local program',
    input: signedIn({ mcp: { transport: 'stdio', command: 'npx', args: ['-y', 'files'], env: { A: '1' } } }),
    server: { type: 'stdio', command: 'npx', args: ['-y', 'files'], env: { A: '1' } },
  },
  { what: 'a local program without a command', input: signedIn({ mcp: { transport: 'stdio' } }) },
  { what: 'a folder', input: signedIn({ type: 'local', local: { path: '/tmp' } }) },
])('builds the MCP server of $what', async ({ input, server, errors = [] }) => {
  const result = await builder.buildAll([input])
  expect(result).toEqual({ mcpServers: server ? { s: server } : {}, apiServers: {}, errors })
})

it.each<{ what: string; config: Partial<FolderSourceConfig>; key?: string; hasGetter?: boolean; isBuilt: boolean }>([
  { what: 'no key yet', config: { api: { baseUrl: url, authType: 'header' } }, isBuilt: false },
  { what: 'a key', config: { api: { baseUrl: url, authType: 'header' } }, key: 'k', isBuilt: true },
  { what: 'nothing to sign in with', config: { api: { baseUrl: url, authType: 'none' } }, isBuilt: true },
  {
    what: 'a token that renews itself',
    config: { api: { baseUrl: url, authType: 'bearer', renewEndpoint: { path: '/renew' } } },
    hasGetter: true,
    isBuilt: true,
  },
  { what: 'a sign-in', config: { api: { baseUrl: url, authType: 'oauth' } }, hasGetter: true, isBuilt: true },
  { what: 'a sign-in without tokens', config: { api: { baseUrl: url, authType: 'oauth' } }, key: 'k', isBuilt: false },
  {
    what: 'a provider to sign in to',
    config: { provider: 'google', isAuthenticated: false, api: { baseUrl: url, authType: 'none' } },
    hasGetter: true,
    isBuilt: false,
  },
])('builds an API server for $what: $isBuilt', async ({ config, key = null, hasGetter, isBuilt }) => {
  const input = signedIn({ type: 'api', ...config }, null, key)
  const { apiServers, errors } = await builder.buildAll([input], () => (hasGetter ? async () => 't' : undefined))
  expect(Object.values(apiServers).map(({ name }) => name)).toEqual(isBuilt ? ['api_s'] : [])
  expect(errors).toEqual([])
})

it('tells the API tool how to sign in', () => {
  const authFor = (api: Partial<NonNullable<FolderSourceConfig['api']>>) =>
    builder.buildApiConfig(source({ type: 'api', api: { baseUrl: url, authType: 'none', ...api } })).auth
  expect(authFor({ authType: 'oauth' })).toEqual({ type: 'bearer', authScheme: 'Bearer' })
  expect(authFor({ authType: 'bearer', authScheme: '' })).toEqual({ type: 'bearer', authScheme: '' })
  expect(authFor({ authType: 'header', headerName: '' })).toEqual({ type: 'header', headerName: 'x-api-key' })
  expect(authFor({ authType: 'query' })).toEqual({ type: 'query', queryParam: 'api_key' })
})

it('tells the API tool, and so the model, no password that stands in the address', () => {
  const api = { baseUrl: 'https://lin:secret@api.example/v1', authType: 'none' } as const
  expect(builder.buildApiConfig(source({ type: 'api', api }))).toMatchObject({
    baseUrl: 'https://api.example/v1',
    defaultHeaders: { Authorization: `Basic ${Buffer.from('lin:secret').toString('base64')}` },
  })
})
