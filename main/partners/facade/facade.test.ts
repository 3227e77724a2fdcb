/*
 * Tests the AI session service over real stores in a temporary folder: conversations, workspaces,
 * sources, settings, pictures and the account's language model. Parts that would start an agent or
 * reach the cloud are replaced by functions that record their calls in `calls` or fail on purpose.
 * The model tests at the end build `ProvisionedLlm` directly, with an account and a cloud answer
 * that can change in the middle of a request.
 */
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ZodType } from 'zod'
import type { AuthProfile } from '../../../common/apps/account'
import type { LlmBootstrap } from '../../../common/cloud/account'
import type { WorkspaceSettings } from '../../../common/config/workspace-settings'
import type { McpSourceConfig } from '../../../common/sources/source-types'
import { configureAuthProfileReader } from '../../account/current-profile'
import { CloudRefusal } from '../../cloud/cloud-http-client'
import { getCredentialManager } from '../../config/credentials/credential-manager'
import { addLlmConnection } from '../../config/llm/llm-connections'
import { loadSource, saveSourceConfig } from '../../config/sources/sources'
import { openSessions, type SessionsOfTest } from '../../sessions/testing/open-sessions'
import { getSourceCredentialManager } from '../../sources/credentials/source-credential-manager'
import { startRemoteServer } from '../../sources/mcp/testing/remote-server'
import { FileAssetService } from '../../store/file-assets/file-asset-service'
import { AppStorageLayout } from '../../store/storage-layout'
import type { AiSessionService } from './ai-session-service'
import { createAiSessionService } from './ai-session-service'
import { LlmConnections } from './llm-connections'
import { OFFICIAL_CONNECTOR_SLUG } from './official-connector'
import { ProvisionedLlm } from './provisioned-llm'

let sessions: SessionsOfTest
let ai: AiSessionService
let root: string
const calls: unknown[][] = []
/**
 * Makes an async function that records its name and arguments in `calls` and then gives the fixed
 * answer.
 */
const note =
  (name: string, answer?: unknown) =>
  async (...input: unknown[]) => {
    calls.push([name, ...input])
    return answer
  }

beforeEach(() => {
  // Emptied in place, because the functions made by `note` keep pushing into this same array.
  calls.length = 0
  sessions = openSessions({
    auth: { completeRequestsForSource: note('completeRequestsForSource') },
    creation: { createSession: note('createSession', { id: 's' }) },
    turnRunner: { cancelProcessing: note('cancelProcessing') },
  })
  root = sessions.workspace.rootPath
  const { folder, database, services } = sessions
  const files = new FileAssetService(database, new AppStorageLayout({ userData: folder, home: folder, logs: folder }))
  // Cloud and app runs reject on purpose. A test that passes through them shows that the operation
  // survives their failure.
  ai = createAiSessionService({
    sessions: services,
    files,
    cloud: { ask: () => Promise.reject(new Error('No cloud')) },
    appRuns: { cancelBindingsForSession: () => Promise.reject(new Error('The app hangs')) },
  })
})
afterEach(() => sessions.close())

it('starts a conversation in the workspace and under the rules of its partner', async () => {
  const input = { wkpCode: 'W1', sessionName: ' Sales ', systemPromptAppendOverride: null }
  // No gateway is installed yet, so the holder's own message comes out.
  await expect(ai.tasks.createLocalProductTaskSession(input)).rejects.toThrow('Product task workspace gateway')
  const getRuntimePolicy = vi.fn().mockReturnValue({ enabledSourceSlugs: ['crm'], systemPromptAppend: 'Be kind' })
  ai.setProductTaskWorkspaceGateway({ ensureSessionWorkspace: async () => sessions.workspace, getRuntimePolicy })
  await ai.tasks.createLocalProductTaskSession(input)
  // An override of null reaches the policy as undefined, meaning no extra prompt.
  expect(getRuntimePolicy).toHaveBeenCalledWith('W1', undefined)
  expect(calls).toEqual([
    [
      'createSession',
      sessions.workspace.id,
      expect.objectContaining({ name: 'Sales', permissionMode: 'allow-all', enabledSourceSlugs: ['crm'] }),
    ],
  ])
  // Cancelling the app runs fails here, and the turn is cancelled all the same.
  await ai.cancelProcessing('s')
  expect(calls.at(-1)).toEqual(['cancelProcessing', 's'])
})

it('keeps sessions and settings of a workspace whose folder moved', async () => {
  const { id } = sessions.workspace
  const sessionId = sessions.storeSession({ name: 'Old talk' })
  ai.settings.updateWorkspaceSetting(id, 'model', 'best')
  // The known id with a new folder is what makes this a move and not a second workspace.
  const moved = ai.createWorkspaceAtPath('Sales', join(sessions.folder, 'Moved'), { workingDirectory: '/work' }, id)
  expect(moved).toMatchObject({ id, rootPath: join(sessions.folder, 'Moved') })
  expect(ai.getWorkspaces()).toEqual([moved])
  // The model comes from the configuration of the old folder, the working directory from the
  // defaults given with the move.
  expect(ai.getWorkspaceSettings(id)).toMatchObject({ model: 'best', workingDirectory: '/work' })
  expect(await ai.getStoredSession(sessionId)).toMatchObject({ name: 'Old talk', workspaceId: id })
  // The same folder in another spelling is the same workspace.
  expect(ai.createWorkspaceAtPath('Sales', `${moved.rootPath}/`, {}, 'other').id).toBe(id)
})

it("offers the maker's connector everywhere, and gives it its name back", async () => {
  // Nobody has created this source; asking for the workspace's sources is enough to have it there.
  const [source] = await ai.sources.getWorkspaceSources('Sales')
  expect(source).toMatchObject({ config: { slug: OFFICIAL_CONNECTOR_SLUG }, credentialStatus: 'missing' })
  if (!source) throw new Error('There is no connector')
  // The name is restored on the next listing, while the user's choice to switch the connector off
  // is respected.
  saveSourceConfig(root, { ...source.config, name: 'Mine', enabled: false })
  expect((await ai.sources.listSources()).map(({ config }) => config)).toEqual([
    { ...source.config, enabled: false, updatedAt: expect.any(Number) },
  ])
})

it('changes a source without losing the secrets that the page never saw', async () => {
  const { config } = await ai.sources.createWorkspaceSource('Sales', {
    name: 'CRM',
    provider: 'custom',
    type: 'api',
    tagline: ' Customers ',
    api: { baseUrl: 'https://crm.example', authType: 'bearer', defaultHeaders: { 'X-Key': 'secret' } },
  })
  expect(config).toMatchObject({ slug: 'crm', tagline: 'Customers' })
  // Leaves out `defaultHeaders`, as a page would that was never shown them, and brings a new
  // secret of its own.
  const api = { baseUrl: 'https://crm.example/v2', authType: 'bearer', googleOAuthClientSecret: 'new' } as const
  // The slug and id in the patch are ignored: they identify the source and can't be changed.
  const updated = await ai.sources.updateWorkspaceSource('Sales', 'crm', { slug: 'x', id: 'y', api })
  expect(updated.config).toMatchObject({ slug: 'crm', id: config.id, api: { baseUrl: api.baseUrl } })
  expect(JSON.stringify(updated)).not.toMatch(/secret|new/)
  // Adding the private part back shows both secrets: the old header was kept and the new client
  // secret was stored.
  expect((await getSourceCredentialManager().hydratePrivateConfig(updated)).config.api).toEqual({
    ...api,
    defaultHeaders: { 'X-Key': 'secret' },
  })

  const mcp = { url: 'https://mcp.example', authType: 'none' } as const
  // A change of type drops the settings of the former type.
  expect((await ai.sources.updateWorkspaceSource('Sales', 'crm', { type: 'mcp', mcp })).config).not.toHaveProperty(
    'api',
  )
})

it('shows how a local server is started, and keeps its key to itself', async () => {
  const args = ['-y', 'plan-server', '--api-key=hunter2']
  const source = await ai.sources.createWorkspaceSource('Sales', {
    name: 'Plans',
    provider: 'local-mcp',
    type: 'mcp',
    mcp: { transport: 'stdio', command: 'npx', args },
  })
  // The option's name stays readable and only its value is masked.
  expect(source.commandLine).toBe('npx -y plan-server --api-key=***')
  expect(JSON.stringify(loadSource(root, 'plans'))).not.toContain('hunter2')
  // Loads the source from disk each time and adds its secrets, so the checks see what was really
  // stored.
  const stored = async () =>
    (await getSourceCredentialManager().hydratePrivateConfig(loadSource(root, 'plans') ?? source)).config.mcp
  expect((await stored())?.args).toEqual(args)

  // Sends transport and command every time and adds just the field under test.
  const change = (mcp: Partial<McpSourceConfig>) =>
    ai.sources.updateWorkspaceSource('Sales', 'plans', { mcp: { transport: 'stdio', command: 'npx', ...mcp } })
  // Arguments that the change leaves out keep their stored value, key included.
  await change({ env: { KEY: 'x' } })
  expect(await stored()).toMatchObject({ args, env: { KEY: 'x' } })
  // An empty list is a value of its own and clears the arguments, while the omitted environment
  // stays.
  await change({ args: [] })
  expect(await stored()).toMatchObject({ args: [], env: { KEY: 'x' } })
  await change({ env: {} })
  // The arguments were emptied before, so there is nothing left to carry over and the field is
  // gone.
  expect(await stored()).toEqual({ transport: 'stdio', command: 'npx', env: {} })
})

it('lets conversations go on that waited for a source, and forgets a deleted one', async () => {
  const api = { baseUrl: 'https://crm.example', authType: 'bearer' } as const
  await ai.sources.createWorkspaceSource('Sales', { name: 'CRM', provider: 'custom', type: 'api', api })
  // A bearer source has no sign-in to run; it needs a typed credential first.
  await expect(ai.sources.authorizeWorkspaceSource('Sales', 'crm')).rejects.toThrow('该连接器需要先填写访问凭据')
  await expect(ai.sources.saveWorkspaceSourceCredential('Sales', 'crm', ' ')).rejects.toThrow('访问凭据不能为空')
  // Neither refused attempt has woken a waiting conversation.
  expect(calls).toEqual([])
  const source = await ai.sources.saveWorkspaceSourceCredential('Sales', 'crm', ' key ')
  expect(source.config).toMatchObject({ isAuthenticated: true, connectionStatus: 'connected' })
  // The key is stored without the blanks around it.
  expect(await getSourceCredentialManager().getToken(source)).toBe('key')
  expect(calls).toEqual([['completeRequestsForSource', sessions.workspace.id, 'crm']])

  const scope = { slugs: ['crm', 'mail'] }
  // The gateway keeps its list in `scope`, so the test can see what deletion writes back.
  ai.setSourceScopeGateway({ get: () => scope.slugs, set: (_root, slugs) => Object.assign(scope, { slugs }) })
  await ai.sources.deleteWorkspaceSource('Sales', 'crm')
  expect(loadSource(root, 'crm')).toBeNull()
  expect(await getSourceCredentialManager().getToken(source)).toBeNull()
  // Deletion also takes the slug out of the partner's scope and leaves the others there.
  expect(scope.slugs).toEqual(['mail'])
})

it('takes no credential that the service refuses', async () => {
  const server = await startRemoteServer()
  try {
    const mcp = { url: server.url, authType: 'bearer' } as const
    await ai.sources.createWorkspaceSource('Sales', { name: 'Stock', provider: 'custom', type: 'mcp', mcp })
    // From here on the server refuses requests, so the credential is tried out against it before
    // it counts.
    server.status = 401
    await expect(ai.sources.saveWorkspaceSourceCredential('Sales', 'stock', 'old key')).rejects.toThrow(
      'Stock不接受这个凭据',
    )
    expect(loadSource(root, 'stock')?.config).toMatchObject({ isAuthenticated: false, connectionStatus: 'needs_auth' })
    // Clearing the status lets the server answer normally again, and a new key succeeds after the
    // failed one.
    server.status = undefined
    expect((await ai.sources.saveWorkspaceSourceCredential('Sales', 'stock', 'key')).config.isAuthenticated).toBe(true)
  } finally {
    // Runs after a failed expectation too, so the server doesn't outlive the test.
    await server.stop()
  }
})

// Each row gives a key, the value sent and the value read back. An unknown mode becomes a default,
// and a value that isn't a list becomes the full set of modes. Access `write` is read as `read`,
// the entry 7 is dropped, and `/data` and `/data/.` end as one entry with `read`.
it.each<[keyof WorkspaceSettings, unknown, unknown]>([
  ['name', ' Sales team ', 'Sales team'],
  ['permissionMode', 'ask', 'ask'],
  ['filePermissionMode', 'everything', 'default'],
  ['cyclablePermissionModes', 5, ['safe', 'ask', 'allow-all']],
  ['thinkingLevel', 'high', 'high'],
  ['trustedDirectories', [{ path: '/data', access: 'write' }, 7], [{ path: '/data', access: 'read' }]],
  [
    'trustedDirectories',
    [
      { path: '/data', access: 'read-write' },
      { path: '/data/.', access: 'read' },
    ],
    [{ path: '/data', access: 'read' }],
  ],
  ['localMcpEnabled', undefined, false],
])('stores the setting %s = %j so that it can be read again', (key, value, expected) => {
  ai.settings.updateWorkspaceSetting(root, key, value)
  expect(ai.getWorkspaceSettings(root)?.[key]).toEqual(expected)
})

it('gives no source the slug by which the knowledge base is enabled', async () => {
  const mcp = { transport: 'stdio', command: 'node' } as const
  const { config } = await ai.sources.createWorkspaceSource('Sales', {
    name: 'Workspace Knowledge',
    provider: 'local-mcp',
    type: 'mcp',
    mcp,
  })
  // The name alone would give `workspace-knowledge`, which is reserved, so a number is appended.
  expect(config.slug).toBe('workspace-knowledge-2')
})

it('refuses settings that do not exist or that nobody keeps', () => {
  // `toString` is found on every plain object through its prototype, so a check with `in` would
  // wrongly accept it.
  expect(() => ai.settings.updateWorkspaceSetting(root, 'toString' as never, 1)).toThrow(
    'Invalid workspace setting key',
  )
  // This key belongs to the scope gateway and not to the workspace's configuration, so it can't be
  // stored before the gateway is installed.
  expect(() => ai.settings.updateWorkspaceSetting(root, 'enabledSourceSlugs', [])).toThrow('连接器运行时设置尚未准备好')
  ai.setSourceScopeGateway({ get: () => [], set: note('set') })
  // One entry that isn't text refuses the whole list; `set` isn't called even with the valid part.
  expect(() => ai.settings.updateWorkspaceSetting(root, 'enabledSourceSlugs', ['a', 1])).toThrow('Invalid source scope')
  expect(calls).toEqual([])
})

it('lists the skills that come with the program, too', () => {
  process.env.KORVANE_BUILTIN_SKILLS_DIR = join(import.meta.dirname, '../../../resources/bundled-skills')
  expect(ai.settings.listSkills()).toContainEqual(expect.objectContaining({ slug: 'run-agent', source: 'builtin' }))
})

it('shows the last picture of a workspace, of whatever type', () => {
  ai.image.writeWorkspaceImage('Sales', 'icon.svg', 'PHN2Zy8+', 'image/svg+xml')
  // The path is normalised: a leading `./` and capitals still lead to the stored picture.
  expect(ai.image.readWorkspaceImage('Sales', './ICON.SVG')).toBe('data:image/svg+xml;base64,PHN2Zy8+')
  ai.image.writeWorkspaceImage('Sales', 'icon.png', 'iVBORw==', 'image/png')
  // Writing the PNG has removed the SVG, although their file names differ.
  expect(ai.image.readWorkspaceImage('Sales', 'icon.svg')).toBeNull()
  expect(ai.image.readWorkspaceImage('Sales', 'icon.png')).toBe('data:image/png;base64,iVBORw==')
  // Pictures in subfolders are refused before any lookup decides whether they exist.
  expect(() => ai.image.readWorkspaceImage('Sales', 'images/icon.png')).toThrow('Unsupported workspace image path')
})

/**
 * Deliberately untidy: the address must end up with one slash, the key without blanks, and the
 * offers without the blank code, which leaves two models.
 */
const bootstrap: LlmBootstrap = {
  state: 'PROVISIONED',
  gatewayBaseUrl: 'https://gateway.example///',
  virtualKey: ' key ',
  modelOffers: [{ code: 'fast' }, { code: ' ' }, { code: 'best' }],
  bootstrapRevision: '1',
}

/** The account's model with a cloud that answers what the test puts there. */
function openProvisionedLlm() {
  // Kept in an object that the profile reader consults on each call, so a test can sign somebody
  // else in while a request is under way.
  const account: { profile: AuthProfile | null } = { profile: { id: 1, token: 'ann' } }
  configureAuthProfileReader(() => account.profile)
  const cloud = { answer: async (): Promise<unknown> => bootstrap }
  const signIns: string[] = []
  const reinitializeAuth = async (slug: string) => void signIns.push(slug)
  const connections = new LlmConnections(reinitializeAuth)
  // Runs the answer through the caller's schema, so a malformed one fails here as a malformed
  // reply would.
  const ask = async <Q, R>(_endpoint: unknown, _query: Q, schema: ZodType<R>) => schema.parse(await cloud.answer())
  const llm = new ProvisionedLlm({ ask }, connections, reinitializeAuth)
  const key = () => getCredentialManager().getLlmApiKey('tamsel-anthropic-compatible')
  return { account, cloud, signIns, connections, llm, key }
}

it("installs the account's model once, as the default, and takes only its key away again", async () => {
  // Comes first in the list, which puts the account's model at index 1 and shows that it becomes
  // the default even beside an existing connection.
  addLlmConnection({ slug: 'own', name: 'Own', providerType: 'anthropic', authType: 'api_key', createdAt: 1 })
  const { cloud, signIns, connections, llm, key } = openProvisionedLlm()
  const configured = { configured: true, modelCount: 2, firstModel: 'fast' }
  // Two requests at the same time, and a third with unchanged settings after them, lead to a
  // single sign-in.
  expect(
    await Promise.all([llm.ensureServerManagedLlmConnection('start'), llm.ensureServerManagedLlmConnection('page')]),
  ).toEqual([configured, configured])
  await llm.ensureServerManagedLlmConnection('page')
  expect(signIns).toHaveLength(1)
  expect(await key()).toBe('key')
  const { defaultSlug, connections: listed } = await connections.getLlmConnectionsWithDefault()
  expect(defaultSlug).toBe('tamsel-anthropic-compatible')
  expect(listed[1]).toMatchObject({ baseUrl: 'https://gateway.example/', models: ['fast', 'best'], isDefault: true })

  // Other models under a new revision count as a change and cause a second sign-in. The revision
  // may be text or a number.
  cloud.answer = async () => ({ ...bootstrap, modelOffers: [{ code: 'best' }], bootstrapRevision: 2 })
  expect(await llm.ensureServerManagedLlmConnection('page')).toMatchObject({ firstModel: 'best' })
  expect(signIns).toHaveLength(2)
  // An incomplete answer says nothing about the account's rights, so the working key stays.
  cloud.answer = async () => ({ ...bootstrap, virtualKey: null })
  expect(await llm.ensureServerManagedLlmConnection('page')).toMatchObject({
    configured: false,
    reason: 'invalid-bootstrap',
  })
  expect(await key()).toBe('key')
  // A suspension is a clear answer: the key is removed, while the connection stays listed as not
  // authenticated.
  cloud.answer = async () => ({ state: 'SUSPENDED' })
  expect(await llm.ensureServerManagedLlmConnection('page')).toMatchObject({ configured: false, reason: 'suspended' })
  expect(await key()).toBeNull()
  expect((await connections.getLlmConnectionsWithDefault()).connections[1]).toMatchObject({ isAuthenticated: false })
})

it.each<[string, (account: { profile: AuthProfile | null }, llm: ProvisionedLlm) => unknown]>([
  ['the profile is gone', account => Object.assign(account, { profile: null })],
  ['somebody else signed in', account => Object.assign(account, { profile: { id: 2, token: 'bob' } })],
  ['the access was cleared', (_account, llm) => llm.clearServerManagedLlmAccess()],
])('leaves no key behind when settings arrive after %s', async (_case, leave) => {
  const { account, cloud, llm, key } = openProvisionedLlm()
  // Replaced as soon as the cloud is asked. Until the test calls it, the answer is held back and
  // the account can change in between.
  let arrive = (_settings: LlmBootstrap) => {}
  cloud.answer = () =>
    new Promise(resolve => {
      arrive = resolve
    })
  const refresh = llm.ensureServerManagedLlmConnection('page')
  await leave(account, llm)
  arrive(bootstrap)
  // The account is compared once the settings are there, so a late answer installs nothing.
  expect(await refresh).toMatchObject({ configured: false, reason: 'account-changed' })
  expect(await key()).toBeNull()
})

// The profile had the number 1 and returns with the text '1', which still counts as the same user.
// Only id 2 is somebody else.
it.each([
  ['the same user', '1', undefined],
  ['somebody else', 2, '已换了账户登录'],
])('renews a refused key after the next sign-in of %s, once the login has expired', async (_who, id, refusal) => {
  const { account, cloud, llm } = openProvisionedLlm()
  // The cloud reports an expired login, so the renewal can't finish and waits for the next
  // sign-in.
  cloud.answer = async () => {
    throw new CloudRefusal({ code: 'login_time_out', msg: '' })
  }
  const renewed = vi.fn()
  // The spy shows whether the wait is still on without blocking the test.
  const renewal = llm.renewAfterRefusal(new AbortController().signal).then(renewed)
  // A refresh that fails in the meantime doesn't end the wait.
  await expect(llm.ensureServerManagedLlmConnection('page')).rejects.toThrow()
  expect(renewed).not.toHaveBeenCalled()
  account.profile = { id, token: 'next' }
  cloud.answer = async () => bootstrap
  // The refresh after the new sign-in settles the waiting renewal: it resolves for the same user
  // and rejects for another.
  await llm.ensureServerManagedLlmConnection('sign-in')
  if (refusal) await expect(renewal).rejects.toThrow(refusal)
  else await renewal
})

it('ends the wait for a sign-in with one that brings no model, and with a stop', async () => {
  const { account, cloud, llm } = openProvisionedLlm()
  cloud.answer = async () => {
    throw new CloudRefusal({ code: 'login_time_out', msg: '' })
  }
  const stop = new AbortController()
  // The expectation is attached at once, so the rejection that follows `abort` is already handled
  // when it comes.
  const stopped = expect(llm.renewAfterRefusal(stop.signal)).rejects.toThrow('aborted')
  // A second wait with its own signal; stopping the first must leave this one running.
  const renewal = llm.renewAfterRefusal(new AbortController().signal)
  await expect(llm.ensureServerManagedLlmConnection('page')).rejects.toThrow()
  stop.abort()
  await stopped
  account.profile = { id: 1, token: 'next' }
  // Even an answer that brings no model ends the wait, so the renewal resolves instead of hanging.
  cloud.answer = async () => ({ state: 'SUSPENDED' })
  await llm.ensureServerManagedLlmConnection('sign-in')
  await renewal
})

it('sends nothing with the model of somebody who signs in while a refused key is renewed', async () => {
  const { account, cloud, llm } = openProvisionedLlm()
  cloud.answer = async () => {
    // The account changes after the renewal has begun and before the settings arrive, so the
    // usable answer belongs to somebody else and the renewal has to fail.
    account.profile = { id: 2, token: 'bob' }
    return bootstrap
  }
  await expect(llm.renewAfterRefusal(new AbortController().signal)).rejects.toThrow('已换了账户登录')
})
