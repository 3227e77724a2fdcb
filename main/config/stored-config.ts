import type { AppSettings, StoredConfig } from '../../common/config/stored-config'
import { normalizeThinkingLevel, type ThinkingLevel } from '../../common/config/thinking-levels'
import { log } from '../logging/product-log'
import { getAppStateStore } from '../store/app-state-store'
import { keepWhatFits } from '../store/keep-what-fits'
import { expandPath } from '../store/paths'
import { type ConfigDefaults, loadConfigDefaults } from './config-defaults'
import { AppSettingsSchema } from './schemas/stored-config-schema'

// Nothing is cached: every reader sees the last change, and every change writes the whole configuration.

export function loadStoredConfig(): StoredConfig | undefined {
  const stored = getAppStateStore().loadConfig()
  if (!stored) return undefined
  if (!Array.isArray(stored.workspaces)) throw new Error('StoredConfig.workspaces is corrupt')
  // The program couldn't start with an odd value. Whoever needs such a part makes it anew, as on a new machine.
  const settings = keepWhatFits(AppSettingsSchema, stored, 'StoredConfig')
  const workspaces = stored.workspaces.map(workspace => ({ ...workspace, rootPath: expandPath(workspace.rootPath) }))
  const { activeWorkspaceId, activeSessionId } = stored
  const hasActive = workspaces.some(workspace => workspace.id === activeWorkspaceId)
  return {
    ...settings,
    workspaces,
    activeWorkspaceId: hasActive ? activeWorkspaceId : (workspaces[0]?.id ?? null),
    activeSessionId,
  }
}

export const saveConfig = (config: StoredConfig): void => getAppStateStore().saveConfig(config)

/** For whoever adds something: the stored configuration, or a new one that the caller saves. */
export const loadOrCreateStoredConfig = (): StoredConfig =>
  loadStoredConfig() ?? { workspaces: [], activeWorkspaceId: null, activeSessionId: null }

/** Saves what the change leaves behind. False when nothing is stored yet; a change never creates a configuration. */
export function changeStoredConfig(change: (config: StoredConfig) => void): boolean {
  const config = loadStoredConfig()
  if (!config) return false
  change(config)
  saveConfig(config)
  return true
}

type SettingWithDefault = Exclude<keyof ConfigDefaults['defaults'], 'richToolDescriptions' | 'extendedPromptCache'>

function readSetting<Name extends SettingWithDefault>(name: Name): ConfigDefaults['defaults'][Name] {
  const stored: AppSettings | undefined = loadStoredConfig()
  const value = stored?.[name] as ConfigDefaults['defaults'][Name] | undefined
  return value === undefined ? loadConfigDefaults().defaults[name] : value
}

/** An absent value removes the setting. */
const writeSetting = <Name extends keyof AppSettings>(name: Name, value: AppSettings[Name]): boolean =>
  changeStoredConfig(config => {
    if (value === undefined) delete config[name]
    else Object.assign(config, { [name]: value })
  })

export const getNotificationsEnabled = () => readSetting('notificationsEnabled')
export const setNotificationsEnabled = (enabled: boolean) => writeSetting('notificationsEnabled', enabled)
export const getColorTheme = () => readSetting('colorTheme')
export const setColorTheme = (themeId: string) => writeSetting('colorTheme', themeId)
export const getAutoCapitalisation = () => readSetting('autoCapitalisation')
export const setAutoCapitalisation = (enabled: boolean) => writeSetting('autoCapitalisation', enabled)
export const getSendMessageKey = () => readSetting('sendMessageKey')
export const setSendMessageKey = (key: string) => writeSetting('sendMessageKey', key)
export const getSpellCheck = () => readSetting('spellCheck')
export const setSpellCheck = (enabled: boolean) => writeSetting('spellCheck', enabled)
export const getKeepAwakeWhileRunning = () => readSetting('keepAwakeWhileRunning')
export const setKeepAwakeWhileRunning = (enabled: boolean) => writeSetting('keepAwakeWhileRunning', enabled)

export const getRichToolDescriptions = () => loadStoredConfig()?.richToolDescriptions ?? true
export const setRichToolDescriptions = (enabled: boolean) => writeSetting('richToolDescriptions', enabled)
export const getExtendedPromptCache = () => loadStoredConfig()?.extendedPromptCache ?? false
export const setExtendedPromptCache = (enabled: boolean) => writeSetting('extendedPromptCache', enabled)
export const getEnable1MContext = () => loadStoredConfig()?.enable1MContext !== false
export const setEnable1MContext = (enabled: boolean) => writeSetting('enable1MContext', enabled)

let forgetSessionTools = () => {}

/** The session tools import this folder, so they bring the function that makes every session list its tools anew. */
export function installSessionToolsInvalidation(invalidate: () => void): void {
  forgetSessionTools = invalidate
}

export const getBrowserToolEnabled = () => readSetting('browserToolEnabled')
export function setBrowserToolEnabled(enabled: boolean): void {
  writeSetting('browserToolEnabled', enabled)
  forgetSessionTools()
}

export const getGitBashPath = () => loadStoredConfig()?.gitBashPath
export function setGitBashPath(path: string): boolean {
  const isSaved = writeSetting('gitBashPath', path)
  if (!isSaved) log.warn('[storage] Failed to persist Git Bash path: config could not be loaded')
  return isSaved
}
export const clearGitBashPath = () => writeSetting('gitBashPath', undefined)

export const getDismissedUpdateVersion = () => loadStoredConfig()?.dismissedUpdateVersion ?? null
export const setDismissedUpdateVersion = (version: string) => writeSetting('dismissedUpdateVersion', version)
export const clearDismissedUpdateVersion = () => writeSetting('dismissedUpdateVersion', undefined)

export const isSetupDeferred = () => loadStoredConfig()?.setupDeferred === true
export const setSetupDeferred = (isDeferred: boolean) => writeSetting('setupDeferred', isDeferred || undefined)

/** The level of sessions whose workspace names none. */
export function getDefaultThinkingLevel(): ThinkingLevel {
  return (
    normalizeThinkingLevel(loadStoredConfig()?.defaultThinkingLevel) ??
    loadConfigDefaults().workspaceDefaults.thinkingLevel
  )
}
export const setDefaultThinkingLevel = (level: ThinkingLevel) =>
  changeStoredConfig(config => {
    config.defaultThinkingLevel = level
  })
