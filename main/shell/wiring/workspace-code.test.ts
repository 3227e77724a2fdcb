/*
 * Checks the lookup of a partner by folder against three partners, of which two differ only in
 * letter case.
 */
import { expect, it } from 'vitest'
import { createInMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { resolveWorkspaceCodeByRoot } from './workspace-code'

installDesktopShell(createInMemoryShell({ userData: '/data' }))

const partners = {
  listWorkspaceFolders: () => [
    { wkpCode: 'none', folder: null },
    { wkpCode: 'lower', folder: '/home/ann/sales' },
    { wkpCode: 'upper', folder: '/home/ann/Sales' },
  ],
}

// `SALES` matches neither spelling exactly, so the second, case-blind pass takes the first in the
// list, `lower`.
it.each([
  ['/home/ann/Sales/', 'upper'],
  ['/home/ann/SALES', 'lower'],
  ['/home/ann\\sales', 'lower'],
  ['/data/content/workspaces/none', 'none'],
  ['/home/ann', undefined],
])('finds the partner of the folder %s', (folder, code) => {
  expect(resolveWorkspaceCodeByRoot(partners, folder)).toBe(code)
})
