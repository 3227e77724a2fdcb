/*
 * Checks that a window without a bridge leaves only copying and the file manager's name, and that
 * platform strings lead to the right name.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { createDesktopPlatformActions, detectFileManagerName } from './platform'

afterEach(() => vi.unstubAllGlobals())

it('offers only what the page can do', () => {
  vi.stubGlobal('window', {})
  expect(Object.keys(createDesktopPlatformActions()).sort()).toEqual(['fileManagerName', 'onCopyToClipboard'])
  expect(['MacIntel', 'darwin', 'Win32', 'Linux x86_64', ''].map(detectFileManagerName)).toEqual([
    'Finder',
    'Finder',
    'Explorer',
    'File Manager',
    'File Manager',
  ])
})
