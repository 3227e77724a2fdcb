/*
 * These tests run the workspace service on a real temporary folder with an in-memory database, so
 * moves, deletions and symbolic links are carried out for real. Home folder, data folder and
 * workspace root all lie inside that one folder, which lets the tests aim at protected places
 * without touching the machine's own. Failures are checked as returned records with their exact
 * text, and then the disk is read to show that nothing was lost.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createInMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { SettingsRepository } from '../../account/settings-repository'
import { DatabaseRuntime } from '../../store/database-runtime'
import { WorkspaceRemoteDebugPortService } from './remote-debug-ports'
import { WorkspaceCacheRepository } from './workspace-cache-repository'
import { WorkspaceService } from './workspace-service'

let folder: string
let root: string
let database: DatabaseRuntime
let settings: SettingsRepository
let service: WorkspaceService
let profilesInUse: boolean

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'korvane-partners-'))
  root = join(folder, 'data/workspaces')
  installDesktopShell(createInMemoryShell({ userData: join(folder, 'data'), home: join(folder, 'home') }))
  database = DatabaseRuntime.open(':memory:')
  settings = new SettingsRepository(database, { workspacesDir: root, runtimeDir: folder })
  const cache = new WorkspaceCacheRepository(database, join(folder, 'home/Korvane'))
  // Every port counts as free and none as a Chrome's, so the assigned ports do not depend on what
  // else runs on the machine.
  const probes = { isPortAvailable: async () => true, isChromeCdpPort: async () => false }
  // The service reads this variable through a function on each call, so a test can open and close
  // Chrome after the service is built.
  profilesInUse = false
  service = new WorkspaceService(
    settings,
    cache,
    new WorkspaceRemoteDebugPortService(cache, probes),
    () => profilesInUse,
  )
})
afterEach(() => {
  database.close()
  rmSync(folder, { recursive: true })
})

/**
 * Takes paths relative to the temporary folder and creates missing parents, so one call can lay
 * out a whole tree of empty files.
 */
const fill = (...paths: string[]) => {
  for (const path of paths) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), '')
  }
}

it('numbers the folders of new partners', async () => {
  const create = async () => (await service.createWorkspaceFolder(root)).folderName
  expect(await create()).toMatch(/^workspace_001_[0-9a-z]{6}$/)
  for (const name of ['workspace_009_ab', 'workspace_999_ab']) {
    // The next number is one above the highest folder: 009 leads to 010, and 999 to 1000, beyond
    // three digits. The plain file workspace_5000 must not count, or the result would be 5001.
    mkdirSync(join(root, name))
    writeFileSync(join(root, 'workspace_5000'), '')
    expect(Number((await create()).split('_')[1])).toBe(Number(name.split('_')[1]) + 1)
  }
})

describe("deleting a partner's folder", () => {
  it('removes it and minds no missing one', async () => {
    fill('data/workspaces/w1/chromeUserData/Cookies')
    // The first call names the folder relative to the root, the second by its absolute path. Both
    // mean the same folder, and a missing one is a success with removed set to false.
    const folderPath = join(root, 'w1')
    expect(await service.deleteWorkspaceFolder('w1')).toEqual({ success: true, removed: true, folderPath })
    expect(await service.deleteWorkspaceFolder(folderPath)).toEqual({ success: true, removed: false, folderPath })
  })

  // '.' is the root itself, '..' and '../x' lie outside it, and 'link' lies inside by name but
  // leads to the home folder.
  it.each([
    ['', '缺少本地工作区目录，无法删除本地文件夹'],
    ['.', '本地工作区目录不安全，已取消删除'],
    ['..', '本地工作区目录不在工作空间根目录内，已取消删除'],
    ['../x', '本地工作区目录不在工作空间根目录内，已取消删除'],
    ['link', '本地工作区目录不在工作空间根目录内，已取消删除'],
    ['file', '目标路径不是目录，无法删除'],
  ])('refuses %j', async (ownerDir, error) => {
    fill('data/workspaces/file', 'home/letter')
    symlinkSync(join(folder, 'home'), join(root, 'link'))
    expect(await service.deleteWorkspaceFolder(ownerDir)).toEqual({ success: false, error })
    expect(existsSync(join(folder, 'home/letter'))).toBe(true)
  })

  it('never takes the home folder or the data folder along', async () => {
    fill('home/letter')
    // With the root set to the common parent, home and data are proper subfolders of it and pass
    // the containment check. Only the check for folders that hold more than workspaces can still
    // refuse them.
    settings.setSetting({ workspace_root_path: folder })
    for (const ownerDir of ['home', 'data']) {
      const error = '本地工作区目录不安全，已取消删除'
      expect(await service.deleteWorkspaceFolder(ownerDir)).toEqual({ success: false, error })
    }
  })
})

describe('the workspace root', () => {
  const move = (path: string) => service.changeWorkspaceRoot(join(folder, path))

  it('moves with everything in it', async () => {
    fill('data/workspaces/w1/chromeUserData/Cookies', 'data/workspaces/note')
    // The count is of entries directly below the root, here w1 and note, not of the files inside
    // them. The emptied old root stays in place.
    expect(await move('new')).toMatchObject({ success: true, movedEntries: 2 })
    expect(existsSync(join(folder, 'new/w1/chromeUserData/Cookies'))).toBe(true)
    expect(readdirSync(root)).toEqual([])
    expect(settings.getSetting().workspace_root_path).toBe(join(folder, 'new'))
  })

  it.each([
    ['data/workspaces/inside', '新根目录不能位于旧根目录内部'],
    ['new', '目标目录已存在同名项目：w1'],
  ])('stays as it is when %s is refused', async (path, error) => {
    // In the second case w1 exists on both sides while a could be moved. That a is still there
    // shows that conflicts are looked for before anything moves.
    fill('data/workspaces/a', 'data/workspaces/w1/x', 'new/w1')
    expect(await move(path)).toEqual({ success: false, error })
    expect(readdirSync(root)).toEqual(['a', 'w1'])
    expect(settings.getSetting().workspace_root_path).toBe(root)
  })

  it('gives up only the folders of partners when it also is the home folder', async () => {
    fill('home/letter', 'home/workspace_001_abcdef/x')
    // When the root is also the home folder, only the entry named like a partner's folder may
    // move; the letter has to stay, and emptying the root is refused outright.
    settings.setSetting({ workspace_root_path: join(folder, 'home') })
    expect(await service.clearWorkspaceRootContents()).toEqual({ success: false, error: '不允许直接清理磁盘根目录' })
    expect(await move('new')).toMatchObject({ movedEntries: 1 })
    expect(readdirSync(join(folder, 'home'))).toEqual(['letter'])
  })

  it('is emptied on request, but not below an open Chrome', async () => {
    fill('data/workspaces/w1/x', 'data/workspaces/note')
    profilesInUse = true
    // Emptying and moving are both refused while a profile is in use, and the two entries are
    // counted afterwards to show that neither began its work.
    const refused = [await service.clearWorkspaceRootContents(), await move('new')]
    expect(refused.map(({ success }) => success)).toEqual([false, false])
    expect(readdirSync(root)).toHaveLength(2)
    profilesInUse = false
    expect(await service.clearWorkspaceRootContents()).toMatchObject({ success: true, removedEntries: 2 })
    expect(readdirSync(root)).toEqual([])
  })
})

it('gives listed partners their ports and tells when their apps changed', async () => {
  const listener = vi.fn()
  service.on('workspaceAppsChanged', listener)
  await service.syncWorkspaceCacheWorkspaces([{ wkpCode: 'W1', wkpName: 'One', ownerDir: 'one' }])
  // No port is assigned yet and the probes call each one free, so the first partner gets 38746.
  expect(
    database.read(connection => connection.prepare('SELECT remote_debug_port FROM workspaces').pluck().get()),
  ).toBe(38746)
  const app = { appCode: 'A1', wkpCode: 'W1', appName: 'Demo', source: 0 }
  await service.syncWorkspaceCacheAppInstances([app])
  // The second list differs only in the icon, which is no change of the apps, so the listener must
  // have been called just once.
  await service.syncWorkspaceCacheAppInstances([{ ...app, appIcon: 'new.png' }])
  expect(listener.mock.calls).toMatchObject([
    [{ wkpCodes: ['W1'], reason: 'sync-app-instances', revisions: { W1: { addedAppCodes: ['A1'] } } }],
  ])
})
