import { afterEach, expect, it, vi } from 'vitest'
import { createDesktopPlatformActions, detectFileManagerName } from './platform'

afterEach(() => vi.unstubAllGlobals())

it('opens documents and shows programs in their folder', () => {
  const aiApi = {
    openFile: vi.fn(async () => {}),
    revealInFinder: vi.fn(async () => Promise.reject(new Error('gone'))),
  }
  vi.stubGlobal('window', { aiApi })
  const { onOpenFile } = createDesktopPlatformActions()
  for (const path of ['/a/report.pdf', '/a/report.pdf.exe']) onOpenFile?.(path)
  expect(aiApi.openFile.mock.calls).toEqual([['/a/report.pdf']])
  expect(aiApi.revealInFinder.mock.calls).toEqual([['/a/report.pdf.exe']])
})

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
