import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { AuthProfile } from '../../common/apps/account'
import { DatabaseRuntime } from '../store/database-runtime'
import { FileAssetService } from '../store/file-assets/file-asset-service'
import { AppStorageLayout } from '../store/storage-layout'
import { AuthRepository } from './auth-repository'
import { AuthService } from './auth-service'
import { SettingsRepository } from './settings-repository'
import { SettingsService } from './settings-service'

let folder: string
let layout: AppStorageLayout
let database: DatabaseRuntime
let repository: AuthRepository
let fileAssets: FileAssetService

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'korvane-account-'))
  layout = new AppStorageLayout({ userData: folder, home: folder, logs: folder })
  database = DatabaseRuntime.open(':memory:')
  fileAssets = new FileAssetService(database, layout)
  repository = new AuthRepository(database, fileAssets)
})
afterEach(() => {
  database.close()
  rmSync(folder, { recursive: true })
})

const ann: AuthProfile = { id: 42, nickname: 'Ann', token: 'secret-token', canPublishDhTemplate: 1 }
const profileFile = () => join(folder, 'security/auth/profile.json')

describe('the signed-in profile', () => {
  it('is kept sealed, takes single members over, and is gone after signing out', () => {
    expect(repository.getUserProfile()).toBeNull()
    repository.setUserProfile(ann)
    repository.setUserProfile({ token: 'next-token', email: undefined })
    expect(repository.getUserProfile()).toEqual({ ...ann, token: 'next-token' })
    expect(readFileSync(profileFile(), 'utf8')).not.toMatch(/"Ann"|-token/)

    repository.clearUserProfile()
    expect(repository.getUserProfile()).toBeNull()
    expect(() => readFileSync(profileFile())).toThrow()
    repository.setUserProfile({ id: 'u2' })
    expect(repository.getUserProfile()).toEqual({ id: 'u2' })
  })

  it('of an earlier version is read from plain JSON and sealed without its old members', () => {
    repository.setUserProfile(ann)
    fileAssets.write({
      storageArea: 'security',
      relativePath: 'auth/profile.json',
      data: JSON.stringify({ ...ann, llmApiKey: 'old-key', other: 1 }),
      replace: true,
    })
    expect(repository.getUserProfile()).toEqual(ann)
    expect(readFileSync(profileFile(), 'utf8')).not.toMatch(/token|old-key/)
    expect(repository.getUserProfile()).toEqual(ann)
  })

  it('fails by name when damaged, and signing out still works', () => {
    repository.setUserProfile(ann)
    writeFileSync(profileFile(), 'damaged')
    expect(() => repository.getUserProfile()).toThrow('Auth profile is unavailable: ')
    repository.clearUserProfile()
    repository.setUserProfile({ id: 1 })
    expect(repository.getUserProfile()).toEqual({ id: 1 })
  })
})

it.each<{ change: string; profile: AuthProfile; reloads: boolean }>([
  { change: 'a renewed token', profile: { token: 'next' }, reloads: false },
  { change: 'a removed token', profile: { token: undefined }, reloads: true },
  { change: 'another user', profile: { id: 43 }, reloads: true },
  { change: 'the same id as text', profile: { id: '42' }, reloads: true },
])('$change reloads scheduled work: $reloads', ({ profile, reloads }) => {
  repository.setUserProfile(ann)
  const reload = vi.fn()
  new AuthService(repository, { reload }).setProfile(profile)
  expect(reload).toHaveBeenCalledTimes(reloads ? 1 : 0)
})

it("keeps the user's settings over a restart and ignores what is no setting", () => {
  const defaults = {
    exit_show_toast: true,
    minimize_to_tray: true,
    workspace_root_path: join(folder, 'workspaces'),
    data_dir: join(folder, 'runtime/app-data'),
  }
  const first = new SettingsService(new SettingsRepository(database, layout))
  expect(first.getSettings()).toEqual(defaults)
  const unknown = { theme: 'night' } as Record<string, unknown>
  expect(first.updateSettings({ minimize_to_tray: false, data_dir: undefined, ...unknown })).toEqual({
    ...defaults,
    minimize_to_tray: false,
  })

  const moved = { workspacesDir: '/moved', runtimeDir: '/moved' }
  expect(new SettingsRepository(database, moved).getSetting()).toEqual({ ...defaults, minimize_to_tray: false })
})
