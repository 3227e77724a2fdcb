/*
 * Covers the places where Chrome is looked for and the reading of its version from folder names,
 * without needing an installed Chrome.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { chromeCandidates, getChromeEnvironmentInfo } from './chrome-installation'

it('looks where each system keeps Chrome', () => {
  // The empty PROGRAMFILES yields no path, so three variables give two candidates.
  const environment = { LOCALAPPDATA: 'C:\\Users\\ann\\Local', PROGRAMFILES: '', 'PROGRAMFILES(X86)': 'C:\\Programs' }
  expect(chromeCandidates('win32', environment, '')).toEqual([
    'C:\\Users\\ann\\Local\\Google\\Chrome\\Application\\chrome.exe',
    'C:\\Programs\\Google\\Chrome\\Application\\chrome.exe',
  ])
  expect(chromeCandidates('darwin', {}, '/Users/ann')[1]).toBe(
    '/Users/ann/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  )
  expect(chromeCandidates('linux', {}, '').at(-1)).toBe('/usr/bin/chromium')
})

it('reports the newest version beside the program', () => {
  const folder = mkdtempSync(join(tmpdir(), 'korvane-chrome-'))
  // Numbers decide: 110 beats 9 and 120 beats 99, though as text both would lose. '130' has no dot
  // and is passed over.
  for (const name of ['99.0.1', '120.0.6099.110', '120.0.6099.9', '130', 'locales']) mkdirSync(join(folder, name))
  expect(getChromeEnvironmentInfo(join(folder, 'chrome.exe'))).toMatchObject({
    installed: true,
    version: '120.0.6099.110',
  })
  rmSync(folder, { recursive: true })
  // An empty text, unlike undefined, keeps the default from searching this machine.
  expect(getChromeEnvironmentInfo('')).toMatchObject({ installed: false, executablePath: null, version: null })
})
