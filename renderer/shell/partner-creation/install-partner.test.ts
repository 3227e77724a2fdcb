/*
 * Runs the installation of partners against a fake cloud behind `fetch` and a fake main process
 * behind the bridge. Both share the module's variables, which are reset before each case except
 * for the cached list. A case sets one fault, lets a first try fail, and often tries again with
 * the same `made` object; the partners and folder numbers left over then show whether anything was
 * made twice.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { DigitalHumanTemplateSummary } from '../../../common/digital-humans/role-template'
import { installPartner, type MadePartner, type TemplateInstall } from './install-partner'

type Partner = { wkpCode: string; ownerDir: string; wkpName: string }

const plan = { name: '小店助手', remark: '', iconUrl: '' }
let partners: Partner[] = []
let folders = 0
/** How many of the next lists lack the newest partner. */
let lateLists = 0
/**
 * The list last synced to the main process, as JSON text that is searched for a code.
 */
let cached = ''
/** Why the main process can't store the list. */
let storeFault = ''
/** What goes wrong with the next request for a path. */
let fault: { path: string; kind: 'refuse' | 'lose request' | 'lose reply' | 'no code' } | undefined

/** A cloud that makes partners, and a main process that makes folders. */
const cloud = (path: string, body: Record<string, string>) => {
  const fails = fault?.path === path ? fault.kind : undefined
  // A fault strikes once, so the second try meets a working cloud.
  if (fails) fault = undefined
  if (fails === 'refuse') return { code: 'refused', msg: '名额已满' }
  // Thrown before a partner exists, while "lose reply" throws after it was added. The caller sees
  // the same error in both cases and must look at the list to tell them apart.
  if (fails === 'lose request') throw new TypeError('Failed to fetch')
  if (path === '/wkp/add') {
    const wkpCode = `W${partners.length + 1}`
    partners.push({ wkpCode, ownerDir: body.path ?? '', wkpName: body.name ?? '' })
    if (fails === 'lose reply') throw new TypeError('Failed to fetch')
    return { code: 'success', result: fails === 'no code' ? {} : { wkpCode } }
  }
  const made = partners.find(({ wkpCode }) => wkpCode === body.wkpCode)
  if (made) made.wkpName = body.displayName ?? ''
  // Each list request uses up one late list, and while any are left the newest partner is cut off
  // the end.
  const listed = path !== '/dh/instance/list' ? [] : lateLists-- > 0 ? partners.slice(0, -1) : partners
  return { code: 'success', result: { data: listed, totalCount: 0 } }
}

beforeEach(() => {
  // The older partner bears the planned name, so a search by name would find W0 instead of the new
  // one.
  partners = [{ wkpCode: 'W0', ownerDir: 'older', wkpName: plan.name }]
  folders = 0
  lateLists = 0
  storeFault = ''
  vi.stubGlobal('fetch', async (url: string, { body = '{}' }: { body?: string }) =>
    Response.json(cloud(url, JSON.parse(body))),
  )
  const invoke = async (channel: string, input: { wkpCode?: string }) => {
    if (storeFault) return { success: false, error: storeFault }
    if (channel.endsWith('sync-workspaces')) cached = JSON.stringify(input)
    // Instantiation works only for a partner in the last synced list, so the installation has to
    // reload the list before it.
    if (channel.endsWith('instantiate-local') && !cached.includes(`"${input.wkpCode}"`))
      throw new Error('Workspace not found')
    if (channel !== 'workspace-create-folder') return { success: true, workspace_root_path: '/root' }
    folders += 1
    return { success: true, folderName: `folder-${folders}` }
  }
  vi.stubGlobal('window', { genericChannelBridge: { invoke } })
  // The toasts ask for it.
  vi.stubGlobal('requestAnimationFrame', vi.fn())
})
afterEach(() => vi.unstubAllGlobals())

it.each([
  ['refuses the workspace', { path: '/wkp/add', kind: 'refuse' }, 'folder-1'],
  ['never gets the request', { path: '/wkp/add', kind: 'lose request' }, 'folder-2'],
  ['makes it, and its answer is lost', { path: '/wkp/add', kind: 'lose reply' }, 'folder-1'],
  ['refuses the role', { path: '/dh/instance/create', kind: 'refuse' }, 'folder-1'],
] as const)('makes one partner in two tries when the cloud %s', async (_, first, ownerDir) => {
  fault = first
  const made = {}
  await expect(installPartner(plan, made)).rejects.toBeDefined()
  const wkpCode = await installPartner({ ...plan, name: '新名字' }, made)
  expect(partners.slice(1)).toEqual([{ wkpCode, ownerDir, wkpName: '新名字' }])
})

it('finds a partner without a code in the answer by its folder, not by its name', async () => {
  fault = { path: '/wkp/add', kind: 'no code' }
  expect(await installPartner(plan, {})).toBe('W2')
})

function templateInstall() {
  const reported: string[] = []
  // Only what the cloud is told of it.
  const summary = { manifest: {}, templateRef: {}, apps: [], agentSlugs: [], schedules: [], knowledgeFiles: [] }
  const template: TemplateInstall = {
    summary: summary as unknown as DigitalHumanTemplateSummary,
    origin: { path: '/market', source: 'seller' },
    requiredAppCodes: [],
    report: (step, status) => reported.push(`${step} ${status}`),
  }
  return { template, reported }
}

it('goes on with a template under the first name, and waits until a slow cloud lists the partner', async () => {
  const { template, reported } = templateInstall()
  const made = {}
  fault = { path: '/dh/instance/create', kind: 'lose request' }
  // Three late lists are fewer than the six attempts of the wait for bindings, so the second try
  // gets through.
  lateLists = 3
  await expect(installPartner(plan, made, template)).rejects.toBeDefined()
  expect(reported.at(-1)).toBe('create-instance error')

  await installPartner({ ...plan, name: '小店助手的副本' }, made, template)
  // The second name is ignored, because a template's partner keeps the name of its first try.
  expect(partners.slice(1)).toEqual([{ wkpCode: 'W2', ownerDir: 'folder-1', wkpName: plan.name }])
  expect(reported.at(-1)).toBe('finalize done')
})

it('says why the main process could not learn of the new partner', async () => {
  const { template } = templateInstall()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const report: TemplateInstall['report'] = (step, status) => {
    // The store breaks only when the wait for bindings begins, so the earlier steps pass and the
    // wait must give the store's reason rather than its own timeout text.
    if (step === 'sync-apps' && status === 'running') storeFault = '磁盘空间不足'
  }
  await expect(installPartner(plan, {}, { ...template, report })).rejects.toThrow('磁盘空间不足')
})

it('makes the partner anew when its user has deleted what a failure left', async () => {
  const { template } = templateInstall()
  const made: MadePartner = {}
  fault = { path: '/dh/instance/create', kind: 'refuse' }
  await expect(installPartner(plan, made, template)).rejects.toThrow('名额已满')
  // The list shows it now.
  await vi.waitFor(() => expect(made.wkpCode).toBeUndefined())
  // Stands for the user's deletion. The code was already dropped from `made`, so the next try
  // searches by "folder-1", finds nothing and makes "folder-2".
  partners.pop()
  await installPartner(plan, made, template)
  expect(partners.slice(1)).toMatchObject([{ ownerDir: 'folder-2' }])
})
