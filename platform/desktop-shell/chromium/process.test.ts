/*
 * Checks which browser places come first and last on Windows, and how Linux locale variables
 * become Chromium's language switch.
 */
import { expect, it } from 'vitest'
import { chromiumPlaces } from './chromium-places.mjs'
import { languageArguments } from './process'

it('looks for the browser that was set first, and takes Edge where there is no other', () => {
  const places = chromiumPlaces({ KORVANE_CHROMIUM: 'D:\\own.exe', 'PROGRAMFILES(X86)': 'C:\\Programs' }, 'win32')
  expect([places[0], places.at(-1)]).toEqual(['D:\\own.exe', 'C:\\Programs\\Microsoft\\Edge\\Application\\msedge.exe'])
})

// C names no language, so the program's own counts. An empty LC_ALL leaves the choice to LANG,
// while a filled one wins over it.
it.each([
  [{}, 'zh-CN'],
  [{ LANG: 'C.UTF-8' }, 'zh-CN'],
  [{ LANG: 'en_US.UTF-8', LC_ALL: '' }, 'en-US'],
  [{ LANG: 'en_US.UTF-8', LC_ALL: 'de_AT@euro' }, 'de-AT'],
  [{ LC_MESSAGES: 'ja' }, 'ja'],
])('with %o pages are told the language %s', (environment, language) => {
  expect(languageArguments(environment, 'linux')).toEqual([`--accept-lang=${language}`])
})
