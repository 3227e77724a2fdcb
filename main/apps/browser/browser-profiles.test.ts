/*
 * Checks on real temporary folders that the profiles found are refused to agents while files next
 * to them stay open.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { closeBrowserProfiles } from '../../permissions/fence/closed-places'
import { isSensitiveAbsolutePath } from '../../permissions/fence/sensitive-paths'
import { AppStorageLayout } from '../../store/storage-layout'
import { findBrowserProfiles } from './browser-profiles'

it("closes the profiles to agents, also among the user's documents, and leaves those open", () => {
  const home = mkdtempSync(join(tmpdir(), 'korvane-profiles-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  const layout = new AppStorageLayout({ userData: join(home, 'data'), home, logs: home })
  // The lookup is handed over as a function before the partner's profile folder exists, so the
  // test passes only if the folders are searched later than this call.
  closeBrowserProfiles(() => findBrowserProfiles(layout, join(home, 'Documents')))
  mkdirSync(join(home, 'Documents/one/chromeUserData'), { recursive: true })

  const closed = ['data/chromium/Default', 'data/workspaces/two/chromeUserData', 'Documents/one/chromeUserData/Default']
  const open = ['data/content/skill.md', 'Documents/letter.txt', 'Documents/one/note.txt']
  // The filter keeps the order, so equality proves both that each closed path is caught and that
  // no open one is.
  expect([...closed, ...open].filter(path => isSensitiveAbsolutePath(join(home, path), false))).toEqual(closed)
})
