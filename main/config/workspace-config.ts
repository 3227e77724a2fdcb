/*
 * Loads, creates and saves the configuration of workspaces, which the application state store
 * keeps by root folder. Loading brings the stored defaults into their current form, while saving
 * writes them as given and sets the time of the update. Creating fills a new configuration from
 * the program's defaults and the caller's and saves it the same way. The slug and the switch for
 * local MCP servers are worked out here too.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import {
  normalizeFilePermissionMode,
  parseCyclablePermissionModes,
  parsePermissionMode,
} from '../../common/config/permission-modes'
import type { WorkspaceConfig, WorkspaceDefaults } from '../../common/config/stored-config'
import { normalizeThinkingLevel } from '../../common/config/thinking-levels'
import { getAppStateStore } from '../store/app-state-store'
import { expandPath } from '../store/paths'
import { textOrNull } from '../store/stored-values'
import { loadConfigDefaults } from './config-defaults'
import { findIconFile } from './files/icons'

const MAX_SLUG_LENGTH = 50

export function loadWorkspaceConfig(rootPath: string): WorkspaceConfig | null {
  const stored = getAppStateStore().loadWorkspaceConfig(rootPath)
  return stored ? { ...stored, defaults: readDefaults(stored.defaults) } : null
}

/** Only what is there is read: an absent mode or level means something else than a default one. */
function readDefaults(stored: Record<string, unknown>): WorkspaceDefaults {
  const { workingDirectory, permissionMode, filePermissionMode, cyclablePermissionModes, thinkingLevel } = stored
  // The copy keeps entries that no line below deals with. Those lines only replace values that
  // they can read, so an empty working directory, for example, stays empty.
  const defaults: WorkspaceDefaults = { ...stored }
  if (typeof workingDirectory === 'string' && workingDirectory) defaults.workingDirectory = expandPath(workingDirectory)
  if (typeof permissionMode === 'string') defaults.permissionMode = parsePermissionMode(permissionMode)
  // Unlike the permission mode, this value is passed on whatever its type, as long as it isn't
  // undefined.
  if (filePermissionMode !== undefined) defaults.filePermissionMode = normalizeFilePermissionMode(filePermissionMode)
  if (Array.isArray(cyclablePermissionModes)) {
    defaults.cyclablePermissionModes = parseCyclablePermissionModes(cyclablePermissionModes)
  }
  if (thinkingLevel !== undefined) defaults.thinkingLevel = normalizeThinkingLevel(thinkingLevel)
  return defaults
}

export function saveWorkspaceConfig(rootPath: string, config: WorkspaceConfig): void {
  // Creates missing parent folders and accepts an existing one. If it throws, nothing has been
  // stored yet.
  mkdirSync(rootPath, { recursive: true })
  // The new time goes into a copy. The caller's object keeps its old one, so the configuration
  // returned after creation can be slightly older than the stored one.
  getAppStateStore().saveWorkspaceConfig(rootPath, { ...config, updatedAt: Date.now() })
}

export function createWorkspaceAtPath(
  rootPath: string,
  name: string,
  defaults: WorkspaceDefaults = {},
  workspaceId?: string,
): WorkspaceConfig {
  const { permissionMode, filePermissionMode, cyclablePermissionModes, localMcpServers } =
    loadConfigDefaults().workspaceDefaults
  const now = Date.now()
  // Without a given ID, the first eight characters of a UUID are used, which are the hex digits
  // before its first hyphen. The caller's defaults are spread last and so win over the general
  // ones, even where a key is explicitly undefined.
  const config: WorkspaceConfig = {
    id: textOrNull(workspaceId) ?? `ws_${randomUUID().slice(0, 8)}`,
    name,
    slug: generateSlug(name),
    defaults: { permissionMode, filePermissionMode, cyclablePermissionModes, enabledSourceSlugs: [], ...defaults },
    localMcpServers,
    trustedDirectories: [],
    createdAt: now,
    updatedAt: now,
  }
  saveWorkspaceConfig(rootPath, config)
  return config
}

/** Whether a workspace that isn't deleted has exactly this root folder. */
export const isValidWorkspace = (rootPath: string): boolean => getAppStateStore().hasWorkspace(rootPath)

/** The picture that the workspace keeps in its folder. */
export const findWorkspaceIcon = (rootPath: string): string | null => findIconFile(rootPath) ?? null

/**
 * Each run of other characters becomes one hyphen, so there is at most one to remove at either
 * end: `My Notes (2)!` turns into `my-notes-2-` and then `my-notes-2`. A name without any ASCII
 * letter or digit leaves nothing and becomes `workspace`.
 */
export function generateSlug(name: string): string {
  const slug = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
  return slug.slice(0, MAX_SLUG_LENGTH) || 'workspace'
}

/** Whether local MCP servers may run for the workspace. The environment overrules the workspace. */
export function isLocalMcpEnabled(rootPath: string): boolean {
  // Once the variable is set, only `true`, in any letter case, enables the servers; `1` or an
  // empty value turns them off. If it isn't set, the workspace decides, and a root without a
  // stored configuration counts as enabled.
  const override = process.env.DRELLIS_LOCAL_MCP_ENABLED
  if (override !== undefined) return override.toLowerCase() === 'true'
  return loadWorkspaceConfig(rootPath)?.localMcpServers.enabled ?? true
}
