/*
 * Exercises the workspace list and the configuration of a workspace together, against a real
 * folder on disk. A fresh configuration is opened before a test and closed after it, and the home
 * folder points into it, so paths with a tilde land there too. The tests write through the
 * functions under test and read back through separate loaders, so they check what was stored and
 * not just what was returned.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { loadStoredConfig } from './stored-config'
import { type ConfigurationOfTest, openConfiguration } from './testing'
import {
  createWorkspaceAtPath,
  generateSlug,
  isLocalMcpEnabled,
  loadWorkspaceConfig,
  saveWorkspaceConfig,
} from './workspace-config'
import { addWorkspace, extractWorkspaceSlugFromPath, getWorkspaceByNameOrId, getWorkspaces } from './workspaces'

let configuration: ConfigurationOfTest
let root: string

beforeEach(() => {
  configuration = openConfiguration()
  // The folder name has a space and capitals, so a slug taken from the folder ('Sales Team')
  // differs from one that generateSlug would make ('sales-team').
  root = join(configuration.folder, 'Sales Team')
  // Has to come after the configuration is opened, since its folder becomes the home folder.
  // Without it '~/Sales Team' would not resolve to root.
  vi.stubEnv('HOME', configuration.folder)
})
afterEach(() => {
  vi.unstubAllEnvs()
  configuration.close()
})

it('adds the first workspace with its folder and configuration, and makes it the active one', () => {
  const added = addWorkspace({ name: 'Sales', rootPath: '~/Sales Team' })
  expect(added).toMatchObject({ rootPath: root, slug: 'Sales Team' })
  expect(added.id).toMatch(/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/)
  expect(existsSync(root)).toBe(true)
  // The returned workspace must equal the stored entry, so a caller can go on with it without
  // loading the list again.
  expect(loadStoredConfig()).toMatchObject({ workspaces: [added], activeWorkspaceId: added.id })
  expect(loadWorkspaceConfig(root)).toMatchObject({
    id: added.id,
    defaults: { permissionMode: 'allow-all', enabledSourceSlugs: [] },
    localMcpServers: { enabled: true },
    trustedDirectories: [],
  })
  // The name was stored as 'Sales', so this passes because names are compared in lower case.
  expect(getWorkspaceByNameOrId('sales')?.id).toBe(added.id)
  expect(getWorkspaceByNameOrId('nobody')).toBeNull()
})

it('updates the workspace of a folder that is written in another way', () => {
  const added = addWorkspace({ name: 'Sales', rootPath: root })
  // Tilde and trailing slash name the same folder as root. The id 'other' is given to show that it
  // does not replace the stored one.
  const again = addWorkspace({ name: 'Sales 2', rootPath: '~/Sales Team/', id: 'other', iconUrl: 'icon.png' })
  // Name and icon change, while id, slug, creation time and the first spelling of the folder stay
  // as they were.
  expect(again).toEqual({ ...added, name: 'Sales 2', iconUrl: 'icon.png' })
  expect(getWorkspaces()).toEqual([again])
  // The new name has to reach the workspace's own configuration as well, not just the stored list.
  expect(loadWorkspaceConfig(again.rootPath)?.name).toBe('Sales 2')
})

it('reads modes, levels and folders in every spelling that is stored', () => {
  const config = createWorkspaceAtPath(root, 'Sales', {
    workingDirectory: '~/desk',
    cyclablePermissionModes: ['ask', 'ask'],
    futureSetting: 1,
  })
  const stored = { permissionMode: 'Explore', filePermissionMode: 'full access', thinkingLevel: 'think' }
  // What older versions stored is no longer a valid value.
  saveWorkspaceConfig(root, { ...config, defaults: { ...config.defaults, ...(stored as object) } })
  // 'Explore' reads as 'safe' and 'think' as 'medium'. The cycle of modes held one distinct mode,
  // ['ask', 'ask'], and reads back as the full three. The unknown futureSetting survives, so
  // loading and saving does not drop it.
  expect(loadWorkspaceConfig(root)?.defaults).toEqual({
    permissionMode: 'safe',
    filePermissionMode: 'full-access',
    thinkingLevel: 'medium',
    workingDirectory: join(configuration.folder, 'desk'),
    cyclablePermissionModes: ['safe', 'ask', 'allow-all'],
    enabledSourceSlugs: [],
    futureSetting: 1,
  })
  expect(loadWorkspaceConfig('/nowhere')).toBeNull()
})

it('lets the environment decide about local MCP servers', () => {
  const config = createWorkspaceAtPath(root, 'Sales')
  saveWorkspaceConfig(root, { ...config, localMcpServers: { enabled: false } })
  // With the variable unset the workspace's own setting decides, and a folder without
  // configuration counts as enabled.
  expect([isLocalMcpEnabled(root), isLocalMcpEnabled('/nowhere')]).toEqual([false, true])
  vi.stubEnv('DRELLIS_LOCAL_MCP_ENABLED', 'TRUE')
  expect(isLocalMcpEnabled(root)).toBe(true)
  vi.stubEnv('DRELLIS_LOCAL_MCP_ENABLED', '')
  expect(isLocalMcpEnabled('/nowhere')).toBe(false)
})

it('makes slugs of names and folders', () => {
  // Runs of other characters become one hyphen, and hyphens at the ends go. The Chinese name
  // leaves nothing usable and falls back to 'workspace', and 60 letters are cut to 50.
  expect(['My Project #2!', '--A__B--', '销售', 'a'.repeat(60)].map(generateSlug)).toEqual([
    'my-project-2',
    'a-b',
    'workspace',
    'a'.repeat(50),
  ])
  const folders = ['/Users/me/proj/', 'C:\\work\\proj', '/', '']
  expect(folders.map(folder => extractWorkspaceSlugFromPath(folder, 'none'))).toEqual(['proj', 'proj', 'none', 'none'])
})
