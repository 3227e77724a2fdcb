import { expect, it } from 'vitest'
import { resolveWorkspaceChromeUserDataPath } from './workspace-folders'

it.each([
  ['partners/a', 'D:\\Work\\', 'D:\\Work/partners/a/chromeUserData'],
  ['/home/u/a/', '/root', '/home/u/a/chromeUserData'],
  ['C:\\a\\', '/root', 'C:\\a/chromeUserData'],
  ['a', ' ', 'a/chromeUserData'],
  [' ', '/root', ''],
])('finds the Chrome profile of %s below %s', (ownerDir, root, profile) => {
  expect(resolveWorkspaceChromeUserDataPath(ownerDir, root)).toBe(profile)
})
