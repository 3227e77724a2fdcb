/*
 * Runs the building of source servers and the renewal of their tokens against stored sources, with
 * a real credential manager of which single methods are replaced. The first test mixes sources
 * that work with ones that fail and looks at servers, errors and the stored config. The second
 * lets one renewal succeed and another fail, then reads what the scripted agent was given. Both go
 * through addSource, so the sources are loaded from storage as they would be in use.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { FolderSourceConfig } from '../../../common/sources/source-types'
import type { StoredCredential } from '../../config/credentials/credential-id'
import { getSourcesBySlugs, loadSourceConfig, saveSourceConfig } from '../../config/sources/sources'
import { getSourceCredentialManager } from '../../sources/credentials/source-credential-manager'
import type { ManagedSession } from '../records/managed-session'
import { openSessions, type SessionsOfTest } from '../testing/open-sessions'
import { ScriptedBackend } from '../testing/scripted-backend'
import { buildServersFromSources, refreshOAuthTokensIfNeeded } from './source-servers'

let sessions: SessionsOfTest
let session: ManagedSession

beforeEach(() => {
  sessions = openSessions()
  const opened = sessions.services.registry.load(sessions.storeSession())
  if (!opened) throw new Error('No session')
  session = opened
})
afterEach(() => {
  vi.restoreAllMocks()
  sessions.close()
})

/**
 * The config is saved first and read back, since the credential is stored for a loaded source. The
 * given fields win over the base, which describes an enabled, authenticated MCP source.
 */
async function addSource(slug: string, fields: Partial<FolderSourceConfig>, credential?: StoredCredential) {
  const { rootPath } = sessions.workspace
  const base = {
    id: slug,
    slug,
    name: slug,
    enabled: true,
    provider: 'custom',
    type: 'mcp',
    isAuthenticated: true,
  } as const
  saveSourceConfig(rootPath, { ...base, ...fields })
  const [source] = getSourcesBySlugs(rootPath, [slug])
  if (!source) throw new Error(`No source ${slug}`)
  if (credential) await getSourceCredentialManager().save(source, credential)
  return source
}

const remote = { mcp: { url: 'https://mcp.example.com', authType: 'oauth' } } as const
const local = { mcp: { transport: 'stdio', command: 'files' } } as const

it('builds what can be built, and marks a source that has to be signed in to again', async () => {
  const sources = await Promise.all([
    addSource('signed-out', remote),
    addSource('files', local),
    addSource('headers', { mcp: { ...remote.mcp, headerNames: ['X-A'] } }, { value: '{"X-A":"1"}' }),
    addSource('broken', local),
  ])
  const credentials = getSourceCredentialManager()
  // Bound before the spy takes its place. Looked up inside the mock, the method would be the mock
  // itself and call itself without end.
  const loadPrivateConfig = credentials.loadPrivateConfig.bind(credentials)
  vi.spyOn(credentials, 'loadPrivateConfig').mockImplementation(source =>
    source.config.slug === 'broken' ? Promise.reject(new Error('Corrupt')) : loadPrivateConfig(source),
  )
  const { mcpServers, errors } = await buildServersFromSources(sources, sessions.folder)
  expect(mcpServers).toEqual({
    files: { type: 'stdio', command: 'files' },
    headers: { type: 'http', url: 'https://mcp.example.com', headers: { 'X-A': '1' } },
  })
  // Sources whose credentials could not be read come before those the builder refused, whatever
  // their order in the input: broken is the last source but the first error.
  expect(errors).toEqual([
    { sourceSlug: 'broken', error: 'Error: Corrupt' },
    { sourceSlug: 'signed-out', error: 'Authentication required' },
  ])
  const { rootPath } = sessions.workspace
  // The mark is looked up in the stored config, not in the source objects above, which were loaded
  // before it was set.
  expect(loadSourceConfig(rootPath, 'signed-out')).toMatchObject({ connectionError: 'Token missing or expired' })
})

it('renews due tokens and gives the agent the servers that work', async () => {
  // One millisecond after the epoch, so the token is long expired. The refresh token makes it one
  // that can be renewed.
  const expired = { value: 'old', refreshToken: 'r', clientId: 'c', expiresAt: 1 }
  const sources = await Promise.all([
    addSource('renewed', remote, expired),
    addSource('refused', remote, expired),
    addSource('files', local),
  ])
  const credentials = getSourceCredentialManager()
  // Saving matters as much as returning: the servers are rebuilt from stored credentials, so an
  // unsaved token would not reach them.
  vi.spyOn(credentials, 'refresh').mockImplementation(async source => {
    if (source.config.slug === 'refused') return null
    await credentials.save(source, { value: 'new' })
    return 'new'
  })
  const agent = new ScriptedBackend()
  const refresh = () => refreshOAuthTokensIfNeeded(session, agent, sources)
  const failedSources = [{ slug: 'refused', reason: 'Refresh returned null' }]
  expect(await refresh()).toEqual({ tokensRefreshed: true, failedSources })
  // The refused source has no server but is still intended, in the order of the input.
  expect(agent.servers).toEqual({ mcp: ['renewed', 'files'], api: [], intended: ['renewed', 'refused', 'files'] })
  // The failed one is left alone for a while.
  expect(await refresh()).toEqual({ tokensRefreshed: false, failedSources: [] })
})
