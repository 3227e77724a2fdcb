/*
 * Runs the source functions against a real workspace database that is opened anew for each test.
 * Most tests create a source, change it through the public functions or directly through
 * `workspace.store`, and load it again to see what was kept. Going to the store directly skips the
 * checks of the layer above, which is how states that this layer wouldn't write are set up. The
 * last two tests need no stored source: they cover reading a guide and deciding whether a source
 * is usable.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { CreateSourceInput, FolderSourceConfig } from '../../../common/sources/source-types'
import { isSourceUsable } from '../../sources/source-kinds'
import { openSourceWorkspace } from '../../sources/testing'
import { CredentialManager } from '../credentials/credential-manager'
import { parseGuideMarkdown } from './source-guide'
import { mergeSourceConfigSecrets } from './source-secrets'
import {
  createSource,
  deleteSource,
  getSourcePath,
  getSourcesBySlugs,
  loadSource,
  loadSourceConfig,
  loadWorkspaceSources,
  markSourceAuthenticated,
  saveSourceConfig,
  saveSourceConfigSecure,
} from './sources'

let workspace: ReturnType<typeof openSourceWorkspace>
let root: string

beforeEach(() => {
  workspace = openSourceWorkspace()
  root = workspace.root
})
afterEach(() => workspace.remove())

const remote = (name: string): CreateSourceInput => ({
  name,
  provider: 'notes',
  type: 'mcp',
  mcp: { url: 'https://mcp.example.com', authType: 'oauth' },
})

/**
 * The private values share the prefix `secret-`, so one search of the database can find a leak of
 * any of them. The empty `body` of `renewEndpoint` is there because empty values are not moved
 * out.
 */
const api = {
  baseUrl: 'https://api.example.com',
  authType: 'oauth',
  defaultHeaders: { 'X-Key': 'secret-header' },
  testEndpoint: { method: 'POST', path: '/me', body: { key: 'secret-body' } },
  oauth: {
    authorizationUrl: 'https://example.com/authorize',
    tokenUrl: 'https://example.com/token',
    clientId: 'client',
    clientSecret: 'secret-client',
  },
  renewEndpoint: { path: '/renew', headers: { Authorization: 'secret-renewal' }, body: {} },
} satisfies CreateSourceInput['api']

describe('secrets', () => {
  it('lie in the credential store only, and come back whole', async () => {
    const created = await createSource(root, { name: 'Shop', provider: 'shop', type: 'api', api, icon: ' 🛒 ' })

    // Searches the whole serialized database, so a secret in any table or column would show. The
    // search for the base URL proves that the configuration is in those bytes as readable text.
    const bytes = workspace.database.read(connection => connection.serialize())
    expect(bytes.includes('secret-')).toBe(false)
    expect(bytes.includes('https://api.example.com')).toBe(true)

    // The credential is filed under the workspace's id, not its root folder, and under the
    // source's slug.
    const id = { type: 'source_config', workspaceId: 'w1', sourceId: 'shop' } as const
    const stored = await new CredentialManager().get(id)
    const config = loadSourceConfig(root, 'shop')
    expect(config).toMatchObject({ id: created.id, icon: '🛒', api: { renewEndpoint: { path: '/renew', body: {} } } })
    // Merging the stored part back must give the input again, field by field, including the empty
    // body that stayed in the public part.
    expect(mergeSourceConfigSecrets(config ?? created, JSON.parse(stored?.value ?? '')).api).toEqual(api)
  })

  it('are refused by the plain save and by the store', async () => {
    const { mcp, ...created } = await createSource(root, remote('Notes'))
    const config = { ...created, mcp: { ...mcp, headers: { 'X-Key': 'secret' } } }
    // Two separate guards: this one belongs to the plain save, the next to the store itself, which
    // callers can reach without it.
    expect(() => saveSourceConfig(root, config)).toThrow('must be saved through saveSourceConfigSecure')
    expect(() => workspace.store.saveConfig(root, config)).toThrow('cannot be persisted')
    // Empty headers hold no secret, so the plain save takes them, and they come back as `{}`
    // instead of vanishing.
    saveSourceConfig(root, { ...config, mcp: { ...mcp, headers: {} } })
    expect(loadSourceConfig(root, 'notes')?.mcp?.headers).toEqual({})
  })
})

it('goes on reading the arguments that an older version stored with the rest', async () => {
  const mcp = { transport: 'stdio', command: 'npx' } as const
  const created = await createSource(root, { ...remote('Notes'), mcp })
  // `holdsSecrets` leaves `args` out of its answer, so the store accepts them in the open
  // configuration. The change of status then has to save the source without losing them.
  workspace.store.saveConfig(root, { ...created, mcp: { ...mcp, args: ['notes'] } })
  expect(markSourceAuthenticated(root, 'notes')).toBe(true)
  expect(loadSourceConfig(root, 'notes')?.mcp?.args).toEqual(['notes'])
})

it('gives each source a slug that nothing else in the workspace answers to', async () => {
  // Covers a clash after normalizing, names that leave no usable characters and so become
  // `source`, and `Session`, which gets `-2` although no source has that slug. Sixty letters are
  // cut to 50, so even with `-2` the slug has 52 characters, within the limit of 64.
  const names = ['My Notes!', 'my notes', '笔记', '记事', 'Session', 'a'.repeat(60), 'a'.repeat(60)]
  const slugs: string[] = []
  for (const name of names) slugs.push((await createSource(root, remote(name))).slug)
  const long = 'a'.repeat(50)
  expect(slugs).toEqual(['my-notes', 'my-notes-2', 'source', 'source-2', 'session-2', long, `${long}-2`])
})

it('finds sources by slug, in the order asked for', async () => {
  for (const name of ['a', 'b']) await createSource(root, remote(name))
  // The list follows the request, not the order of creation. Unknown and malformed slugs are
  // passed over here, while `loadSource` below throws for a malformed one.
  expect(getSourcesBySlugs(root, ['b', 'unknown', '我的 数据', ' A ']).map(source => source.config.slug)).toEqual([
    'b',
    'a',
  ])
  expect(loadSource('w1', 'a')).toMatchObject({ workspaceId: 'w1', guide: null })
  expect(() => loadSource(root, 'my src')).toThrow('Invalid Source slug: my src')
  expect(() => loadWorkspaceSources('/elsewhere')).toThrow('Workspace not found for Source storage: /elsewhere')
})

it('keeps fields that it does not know through a change of status', async () => {
  const created = await createSource(root, remote('Notes'))
  const needy = { ...created, tagline: 'All notes', connectionStatus: 'needs_auth', connectionError: 'expired' }
  // The cast is needed because `later` is not part of the type; it stands for a field that this
  // code doesn't know.
  await saveSourceConfigSecure(root, { ...needy, later: { version: 2 } } as FolderSourceConfig)
  expect(markSourceAuthenticated(root, 'notes')).toBe(true)
  const config = loadSourceConfig(root, 'notes')
  expect(config).toMatchObject({ tagline: 'All notes', connectionStatus: 'connected', later: { version: 2 } })
  expect(config).not.toHaveProperty('connectionError')
  expect(markSourceAuthenticated(root, 'unknown')).toBe(false)
})

it('refuses a configuration that breaks the rules, and changes nothing', async () => {
  const config = await createSource(root, remote('Notes'))
  // The type says `api` but the only block is `mcp`, so the check fails before the stored row is
  // touched.
  await expect(saveSourceConfigSecure(root, { ...config, type: 'api' })).rejects.toThrow(
    'Invalid source config: root: Config must include type-specific configuration (mcp, api, or local)',
  )
  expect(loadSourceConfig(root, 'notes')?.type).toBe('mcp')
})

it('brings a deleted source back into its old folder, with a new guide', async () => {
  await createSource(root, remote('Notes'))
  const folder = getSourcePath(root, 'notes')
  workspace.store.saveGuide(root, 'notes', '## Scope\nOld')
  expect(deleteSource(root, 'notes')).toBe(true)
  // The row is still in the table, but marked as deleted, so the second call finds no live source.
  expect(deleteSource(root, 'notes')).toBe(false)
  expect(loadWorkspaceSources(root)).toEqual([])

  await createSource(root, remote('Notes'))
  // The folder is named by the row's id, which the upsert leaves alone when the slug already
  // exists. The guide is null because deleting cleared the reference to it.
  expect(loadSource(root, 'notes')).toMatchObject({ folderPath: folder, guide: null })
  workspace.store.saveGuide(root, 'notes', '## Scope\nNew')
  expect(loadSource(root, 'notes')?.guide?.scope).toBe('New')
})

it('reads the known sections of a guide', () => {
  // `## Other` ends the scope though its own text is dropped, while `### Three` is a lower level
  // and stays inside. The heading with `\r` doesn't count as Context, since a newline must follow
  // the name directly, yet its `## ` still ends the API notes.
  const text = [
    '# Notes\n## scope\nOne\nTwo\n### Three\n## Other\nskipped\n## API Notes\nPage by 50',
    '## Context\r\nnot a heading\n## Cache\nText\n```json\n{"ids": [1]}\n```\n## Guidelines\n',
  ].join('\n')
  expect(parseGuideMarkdown(text)).toEqual({
    raw: text,
    scope: 'One\nTwo\n### Three',
    apiNotes: 'Page by 50',
    cache: { ids: [1] },
    guidelines: '',
  })
  expect(parseGuideMarkdown('## Cache\n```json\n{\n```').cache).toBeUndefined()
})

it.each<[string, Partial<FolderSourceConfig>, boolean]>([
  ['disabled', { type: 'mcp', mcp: { transport: 'stdio', command: 'x' }, enabled: false }, false],
  ['local program', { type: 'mcp', mcp: { transport: 'stdio', command: 'x' } }, true],
  ['signed out', { type: 'mcp', mcp: { authType: 'oauth' } }, false],
  ['signed in', { type: 'mcp', mcp: { authType: 'oauth' }, isAuthenticated: true }, true],
  ['official connector', { type: 'mcp', mcp: { authType: 'oauth' }, provider: 'tml-korvane' }, true],
  ['public API', { type: 'api', api: { baseUrl: 'https://a.example', authType: 'none' } }, true],
  ['folder', { type: 'local', local: { path: '/data' } }, true],
])('offers the agent a source that can answer: %s', (_name, fields, usable) => {
  // The fields of a case come last, so they override these defaults; that is how the first case
  // switches the source off.
  const config = { id: 'a', name: 'A', slug: 'a', provider: 'a', type: 'mcp', enabled: true, ...fields } as const
  expect(isSourceUsable({ config })).toBe(usable)
})
