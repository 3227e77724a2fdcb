import { expect, it } from 'vitest'
import type { BusinessWorkspaces } from '../../partners/profile/business-workspaces'
import { resolveWorkspaceCodeByRoot } from './workspace-code'

const folders: Record<string, string | null> = { none: null, lower: '/home/ann/sales', upper: '/home/ann/Sales' }
const partners = {
  listWorkspaces: () => Object.keys(folders).map(wkpCode => ({ wkpCode })),
  getWorkspaceLocalPath: wkpCode => folders[wkpCode] ?? null,
} as BusinessWorkspaces

it.each([
  ['/home/ann/Sales/', 'upper'],
  ['/home/ann/SALES', 'lower'],
  ['/home/ann\\sales', 'lower'],
  ['/home/ann', undefined],
])('finds the partner of the folder %s', (folder, code) => {
  expect(resolveWorkspaceCodeByRoot(partners, folder)).toBe(code)
})
