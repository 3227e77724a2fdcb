/*
 * Checks how the manager files, finds, judges and deletes secrets, against a workspace that is
 * opened anew for each test. The helpers build sources in memory, without writing them to disk,
 * and the tests save through the manager and read back through it. Where an entry has no saving
 * method there, or where the raw store matters, they go to the underlying credential store
 * directly.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { FolderSourceConfig, LoadedSource } from '../../../common/sources/source-types'
import { getCredentialManager } from '../../config/credentials/credential-manager'
import { openSourceWorkspace } from '../testing'
import { SourceCredentialManager } from './source-credential-manager'

let workspace: ReturnType<typeof openSourceWorkspace>
let manager: SourceCredentialManager
beforeEach(() => {
  workspace = openSourceWorkspace()
  manager = new SourceCredentialManager()
})
afterEach(() => workspace.remove())

const load = (config: Partial<FolderSourceConfig>): LoadedSource => ({
  config: { id: 'n', name: 'Notes', slug: 'notes', enabled: true, provider: 'notes', type: 'api', ...config },
  guide: null,
  folderPath: '',
  workspaceRootPath: workspace.root,
  workspaceId: 'w1',
})
const api = (fields: Partial<NonNullable<FolderSourceConfig['api']>>) => ({
  api: { baseUrl: 'https://api.example.com', authType: 'header', ...fields } as const,
})
const remote = { type: 'mcp', mcp: { url: 'https://mcp.example.com', authType: 'oauth' } } as const

// Text that does not fit the expected shape is handed out as it was stored. With the names X-A and
// X-B, a stored map that has only X-A stays a string, because every name must be there. An empty
// value counts as no credential.
it.each([
  [api({ authType: 'basic' }), '{"username":"ada","password":"pw"}', { username: 'ada', password: 'pw' }],
  [api({ authType: 'basic' }), '{"username":"key","password":""}', { username: 'key', password: '' }],
  [api({ authType: 'basic' }), 'no JSON', 'no JSON'],
  [api({ headerNames: ['X-A', 'X-B'] }), '{"X-A":"1","X-B":"2"}', { 'X-A': '1', 'X-B': '2' }],
  [api({ headerNames: ['X-A', 'X-B'] }), '{"X-A":"1"}', '{"X-A":"1"}'],
  [{ type: 'mcp' as const, mcp: { headerNames: ['X-A'] } }, '{"X-A":"1"}', { 'X-A': '1' }],
  [api({}), '', null],
])('gives an API what it expects (%#)', async (config, value, credential) => {
  const source = load(config)
  await manager.save(source, { value })
  expect(await manager.getApiCredential(source)).toEqual(credential)
})

it('finds the token of an MCP server in either form', async () => {
  // The empty value is filed as `source_oauth` and the typed one as `source_bearer`. `load` tries
  // them in that order and passes over an empty value, so a source set to OAuth still finds the
  // bearer token.
  await manager.save(load(remote), { value: '' })
  const typed = load({ type: 'mcp', mcp: { ...remote.mcp, authType: 'bearer' } })
  await manager.save(typed, { value: 'typed' })
  expect(await manager.getToken(load(remote))).toBe('typed')
})

// The first two rows hold a stored value and still need none, as the kind of source is looked at
// before the store. An `expiresAt` of 1 is a millisecond after the epoch, thus long past, and a
// credential without an end never expires.
it.each([
  [{ type: 'local' }, { value: 'x' }, 'not_required'],
  [{ type: 'mcp', mcp: { transport: 'stdio', command: 'x', authType: 'bearer' } }, { value: 'x' }, 'not_required'],
  [remote, { value: '' }, 'missing'],
  [remote, { value: 'x', expiresAt: 1 }, 'expired'],
  [remote, { value: 'x' }, 'present'],
] as const)('tells the state of a credential (%#)', async (config, credential, status) => {
  const source = load(config)
  await manager.save(source, credential)
  expect(await manager.inspectCredentialStatus(source)).toBe(status)
})

describe('the private configuration', () => {
  const id = { type: 'source_config', workspaceId: 'w1', sourceId: 'notes' } as const

  // "42" is valid JSON but no object, and "null" parses to null, so both leave the source as it
  // was instead of failing.
  it.each([
    ['{"api":{"defaultHeaders":{"X":"1"}}}', { X: '1' }],
    ['42', undefined],
    ['null', undefined],
  ])('%s is merged into the source where it is one', async (value, defaultHeaders) => {
    await getCredentialManager().set(id, { value })
    const source = load(api({}))
    expect((await manager.hydratePrivateConfig(source)).config.api?.defaultHeaders).toEqual(defaultHeaders)
  })

  it('fails by name when it is damaged', async () => {
    await getCredentialManager().set(id, { value: '{' })
    const failure = 'Corrupt encrypted Source private configuration: notes'
    await expect(manager.hydratePrivateConfig(load(api({})))).rejects.toThrow(failure)
  })
})

it('forgets every secret of a deleted source, and none of another', async () => {
  // These four settings file their secrets under four credential types for the same slug. The
  // deletion is asked for with the first one only, so it has to go through the types itself and
  // not rely on the current auth type.
  const configs = [remote, api({}), api({ authType: 'basic' }), api({ authType: 'bearer' })]
  for (const config of configs) await manager.save(load(config), { value: 'secret' })
  await manager.save(load({ ...remote, slug: 'other' }), { value: 'secret' })
  await manager.deleteAll(load(remote))
  expect(await getCredentialManager().list()).toEqual([{ type: 'source_oauth', workspaceId: 'w1', sourceId: 'other' }])
})
