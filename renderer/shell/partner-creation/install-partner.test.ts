import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { installPartner } from './install-partner'

type Partner = { wkpCode: string; ownerDir: string; wkpName: string }

const plan = { name: '小店助手', remark: '', iconUrl: '' }
let partners: Partner[] = []
let folders = 0
/** What goes wrong with the next request for a path. */
let fault: { path: string; kind: 'refuse' | 'lose request' | 'lose reply' | 'no code' } | undefined

/** A cloud that makes partners, and a main process that makes folders. */
const cloud = (path: string, body: Record<string, string>) => {
  const fails = fault?.path === path ? fault.kind : undefined
  if (fails) fault = undefined
  if (fails === 'refuse') return { code: 'refused', msg: '名额已满' }
  if (fails === 'lose request') throw new TypeError('Failed to fetch')
  if (path === '/wkp/add') {
    const wkpCode = `W${partners.length + 1}`
    partners.push({ wkpCode, ownerDir: body.path ?? '', wkpName: body.name ?? '' })
    if (fails === 'lose reply') throw new TypeError('Failed to fetch')
    return { code: 'success', result: fails === 'no code' ? {} : { wkpCode } }
  }
  const made = partners.find(({ wkpCode }) => wkpCode === body.wkpCode)
  if (made) made.wkpName = body.displayName ?? ''
  return { code: 'success', result: { data: path === '/dh/instance/list' ? partners : [], totalCount: 0 } }
}

beforeEach(() => {
  partners = [{ wkpCode: 'W0', ownerDir: 'older', wkpName: plan.name }]
  folders = 0
  vi.stubGlobal('fetch', async (url: string, { body = '{}' }: { body?: string }) =>
    Response.json(cloud(url, JSON.parse(body))),
  )
  const invoke = async (channel: string) => {
    if (channel !== 'workspace-create-folder') return { success: true, workspace_root_path: '/root' }
    folders += 1
    return { success: true, folderName: `folder-${folders}` }
  }
  vi.stubGlobal('window', { genericChannelBridge: { invoke } })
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
