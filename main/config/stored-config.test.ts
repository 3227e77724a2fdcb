import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { StoredConfig } from '../../common/config/stored-config'
import { createInMemoryShell } from '../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../platform/desktop-shell/main'
import { loadConfigDefaults } from './config-defaults'
import {
  getNetworkProxySettings,
  getProxyEnvVars,
  getShownProxySettings,
  setNetworkProxySettings,
} from './network-proxy'
import {
  clearGitBashPath,
  getBrowserToolEnabled,
  getDefaultThinkingLevel,
  getEnable1MContext,
  getExtendedPromptCache,
  getGitBashPath,
  getNotificationsEnabled,
  getSpellCheck,
  installSessionToolsInvalidation,
  loadStoredConfig,
  saveConfig,
  setBrowserToolEnabled,
  setGitBashPath,
  setSpellCheck,
} from './stored-config'
import { type ConfigurationOfTest, openConfiguration } from './testing'

let configuration: ConfigurationOfTest

beforeEach(() => {
  configuration = openConfiguration()
  installDesktopShell(createInMemoryShell({ userData: configuration.folder, appPath: configuration.folder }))
})
afterEach(() => configuration.close())

const save = (settings: Partial<StoredConfig> = {}) =>
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null, ...settings })

function writeDefaults(value: unknown): void {
  mkdirSync(join(configuration.folder, 'resources'), { recursive: true })
  writeFileSync(join(configuration.folder, 'resources', 'config-defaults.json'), `\uFEFF${JSON.stringify(value)}`)
}

it('reads settings from the defaults until one is stored, and never creates a configuration by itself', () => {
  expect(setSpellCheck(true)).toBe(false)
  expect(setGitBashPath('/bin/bash')).toBe(false)
  expect(loadStoredConfig()).toBeUndefined()
  expect([getSpellCheck(), getNotificationsEnabled(), getEnable1MContext()]).toEqual([false, true, true])

  save({ extendedPromptCache: null, enable1MContext: false, futureSetting: { kept: true } })
  setSpellCheck(true)
  setGitBashPath('/bin/bash')
  expect([getSpellCheck(), getExtendedPromptCache(), getEnable1MContext()]).toEqual([true, false, false])
  expect(getGitBashPath()).toBe('/bin/bash')
  clearGitBashPath()
  expect(loadStoredConfig()).toMatchObject({ spellCheck: true, futureSetting: { kept: true } })
  expect(getGitBashPath()).toBeUndefined()
})

it('makes sessions list their tools anew when the browser tool is switched', () => {
  const invalidate = vi.fn()
  installSessionToolsInvalidation(invalidate)
  save()
  setBrowserToolEnabled(true)
  expect(getBrowserToolEnabled()).toBe(true)
  expect(invalidate).toHaveBeenCalledOnce()
})

it('points at a workspace that exists', () => {
  const notes = { id: 'ws_1', name: 'Notes', slug: 'notes', rootPath: '/work/notes', createdAt: 1 }
  save({ workspaces: [notes], activeWorkspaceId: 'gone' })
  expect(loadStoredConfig()?.activeWorkspaceId).toBe('ws_1')
})

it('takes the default thinking level from the configuration, older names too', () => {
  for (const [stored, level] of [
    ['think', 'medium'],
    ['max', 'max'],
    ['extreme', 'medium'],
  ]) {
    save({ defaultThinkingLevel: stored as 'think' })
    expect(getDefaultThinkingLevel()).toBe(level)
  }
})

it("understands the installation's own defaults, and does without a broken file", () => {
  const shipped = loadConfigDefaults()
  expect(shipped.workspaceDefaults.permissionMode).toBe('allow-all')
  writeDefaults({
    defaults: { ...shipped.defaults, spellCheck: true },
    workspaceDefaults: {
      permissionMode: 'Explore',
      filePermissionMode: 'Full Access',
      cyclablePermissionModes: ['explore', 'safe', 'bogus'],
      localMcpServers: { enabled: false },
    },
  })
  expect(getSpellCheck()).toBe(true)
  expect(loadConfigDefaults().workspaceDefaults).toEqual({
    thinkingLevel: 'medium',
    permissionMode: 'safe',
    filePermissionMode: 'full-access',
    cyclablePermissionModes: ['safe', 'ask', 'allow-all'],
    localMcpServers: { enabled: false },
  })
  writeDefaults({ defaults: {} })
  expect(loadConfigDefaults()).toEqual(shipped)
})

it('leads child processes through the proxy only while it is on', () => {
  save()
  setNetworkProxySettings({ enabled: false, httpsProxy: ' http://proxy:8080 ', noProxy: ' ' })
  expect(getNetworkProxySettings()).toEqual({ enabled: false, httpsProxy: 'http://proxy:8080' })
  expect(getProxyEnvVars()).toEqual({})
  setNetworkProxySettings({ enabled: true, httpsProxy: 'http://proxy:8080' })
  expect(getProxyEnvVars()).toEqual({ HTTPS_PROXY: 'http://proxy:8080', https_proxy: 'http://proxy:8080' })
  setNetworkProxySettings({ enabled: true, httpProxy: 'http://ann:s3cret@proxy:8080' })
  expect(JSON.stringify(loadStoredConfig())).not.toContain('s3cret')
  expect(getProxyEnvVars().HTTP_PROXY).toBe('http://ann:s3cret@proxy:8080')
  const hidden = 'http://ann:******@proxy:8080'
  expect(getShownProxySettings()).toEqual({ enabled: true, httpProxy: hidden })
  expect(() => setNetworkProxySettings({ enabled: true, httpProxy: 'http://ann:******@other' })).toThrow('重新输入')
  setNetworkProxySettings({ enabled: true, httpProxy: hidden, httpsProxy: hidden })
  expect(getNetworkProxySettings()?.httpsProxy).toBe('http://ann:s3cret@proxy:8080')
  expect(() => setNetworkProxySettings({ enabled: true, noProxy: 'a\0b' })).toThrow('无效的字符')
  setNetworkProxySettings({ enabled: false })
  expect(getNetworkProxySettings()).toBeUndefined()
})

it('does not start without its folder', async () => {
  vi.stubEnv('DRELLIS_CONFIG_DIR', ' ')
  await expect(import('./config-dir')).rejects.toThrow(
    'DRELLIS_CONFIG_DIR is required for app-owned configuration storage',
  )
  vi.stubEnv('DRELLIS_CONFIG_DIR', ' /data/runtime ')
  vi.resetModules()
  expect((await import('./config-dir')).CONFIG_DIR).toBe('/data/runtime')
  vi.unstubAllEnvs()
})
