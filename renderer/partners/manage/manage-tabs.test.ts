/*
 * Checks that a missing or unknown tab leads to the default, and older names to the assets or
 * chat.
 */
import { expect, it } from 'vitest'
import { resolveLegacyWorkspaceManageTab } from './manage-tabs'

it.each([
  [null, 'role-identity'],
  ['unknown', 'role-identity'],
  ['materials', 'workspace-assets'],
  ['scheduled-tasks', 'chat'],
])('leads the address of an older version, %s, to %s', (type, tab) => {
  expect(resolveLegacyWorkspaceManageTab(type)).toBe(tab)
})
