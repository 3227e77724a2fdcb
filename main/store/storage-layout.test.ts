/*
 * The path and environment tests compute strings without touching the disk, and several share the
 * one POSIX layout declared below. The last test creates real folders in a temporary directory,
 * because permission bits and the error for a file in the way come from the file system. Folders
 * pushed to the shared list are removed after the test that made them.
 */
import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, describe, expect, it } from 'vitest'
import { AppStorageInitializer, AppStorageLayout, applyAppStorageEnvironment } from './storage-layout'

const folders: string[] = []
// `splice(0)` empties the list as it hands out the folders, so each is removed once. Otherwise the
// next run would call `rmSync` on a folder that is gone, which throws without `force`.
afterEach(() => {
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true })
})

/**
 * The blanks around userData are deliberate: the expected paths below lack them, which shows that
 * a root is trimmed.
 */
const layout = new AppStorageLayout({ userData: ' /data/korvane ', home: '/home/ann', logs: '/var/log/korvane' })

describe('AppStorageLayout', () => {
  it('keeps the path rules of its roots, whatever system it runs on', () => {
    const windows = new AppStorageLayout({
      userData: 'C:\\Users\\ann\\AppData\\Roaming\\Korvane',
      home: 'C:\\Users\\ann',
      logs: 'C:\\Users\\ann\\AppData\\Roaming\\Korvane\\logs',
    })
    expect(windows.databaseFile).toBe('C:\\Users\\ann\\AppData\\Roaming\\Korvane\\database\\korvane.db')
    expect(windows.workspaceDeliveryDir('ws1')).toBe('C:\\Users\\ann\\Korvane\\ws1')
    expect(layout.databaseFile).toBe('/data/korvane/database/korvane.db')
    expect(layout.workspaceWorkingDir('ws1', 's1', 'conversation')).toBe(
      '/data/korvane/runtime/work/ws1/s1/conversation',
    )
  })

  // The empty logs root is not absolute either, but home is checked before it and so gives the
  // error.
  it('refuses a root that is not absolute, by name', () => {
    expect(() => new AppStorageLayout({ userData: '/data', home: 'home/ann', logs: '' })).toThrow(
      'home must be an absolute path',
    )
  })

  // "com10" and "console" only begin like device names, and 128 characters is the longest length
  // allowed.
  it.each(['ws_01-A', 'com10', 'console', 'a'.repeat(128)])('accepts the id %s', id => {
    expect(layout.workspaceContentDir(id)).toBe(`/data/korvane/content/workspaces/${id}`)
  })

  // "a\n" is refused because `$` without the `m` flag matches only at the very end of the text.
  it.each(['', ' a', 'a\n', 'a.b', 'a/b', '..', 'CON', 'lpt9', 'Nul', 'a'.repeat(129)])('refuses the id %j', id => {
    expect(() => layout.sessionContentDir(id)).toThrow(`Invalid sessionId: ${id}`)
  })
})

it('exports the folders, over values of an outer process', () => {
  const environment = { KORVANE_SECURITY_HOME: '/elsewhere', PATH: '/bin' }
  applyAppStorageEnvironment(layout, environment)
  expect(environment).toEqual({
    PATH: '/bin',
    DRELLIS_CONFIG_DIR: '/data/korvane/runtime',
    KORVANE_RUNTIME_HOME: '/data/korvane/runtime',
    KORVANE_CONTENT_HOME: '/data/korvane/content',
    KORVANE_EXECUTION_ENVS_HOME: '/data/korvane/execution-envs',
    KORVANE_BROWSER_HOME: '/data/korvane/browser',
    KORVANE_SDK_HOME: '/data/korvane/sdk',
    KORVANE_CLAUDE_HOME: '/data/korvane/sdk/claude',
    KORVANE_SECURITY_HOME: '/data/korvane/security',
    KORVANE_ARTIFACTS_HOME: '/home/ann/Korvane',
    KORVANE_DATABASE_HOME: '/data/korvane/database',
    KORVANE_LOG_HOME: '/var/log/korvane',
  })
})

it('creates the user-visible folders and says when a file is in the way', () => {
  const home = mkdtempSync(join(tmpdir(), 'korvane-layout-'))
  folders.push(home)
  const initializer = new AppStorageInitializer(new AppStorageLayout({ userData: home, home, logs: home }))
  const partnerFolder = join(home, 'Korvane', 'partner')
  expect(initializer.ensureWorkspaceRoot(partnerFolder)).toBe(partnerFolder)
  // The second call shows that an existing folder is no error.
  expect(initializer.ensureWorkspaceRoot(partnerFolder)).toBe(partnerFolder)
  // The mask keeps the bits of group and others, so 0o700 gives 0.
  expect(statSync(join(home, 'Korvane')).mode & 0o077).toBe(0)

  rmSync(join(home, 'Korvane'), { recursive: true })
  writeFileSync(join(home, 'Korvane'), 'a file')
  const message = `Host storage path is not a directory: ${join(home, 'Korvane')}`
  expect(() => initializer.ensureProductRoots()).toThrow(message)
})
