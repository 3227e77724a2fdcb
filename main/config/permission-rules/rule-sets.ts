import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { ApiEndpointRule, BlockedCommandHint, PermissionsConfig } from '../../../common/config/permissions'
import { debug } from '../../logging/debug-logger'
import { getBundledAssetsDir } from '../../store/resources'
import { readJsonFileSync } from '../json-text'
import { getStructuredStateStore, type PermissionRuleScope } from '../structured-state/structured-state-store'
import { PermissionsConfigSchema, patternTexts } from './permissions-schema'

/** One layer of rules with every list present and its patterns in one form. */
export interface NormalizedPermissions {
  allowedBashPatterns: { pattern: string; comment?: string }[]
  allowedMcpPatterns: string[]
  allowedApiEndpoints: ApiEndpointRule[]
  allowedWritePaths: string[]
  blockedCommandHints: BlockedCommandHint[]
}

const normalizePermissions = (config: PermissionsConfig): NormalizedPermissions => ({
  allowedBashPatterns: (config.allowedBashPatterns ?? []).map(entry =>
    typeof entry === 'string' ? { pattern: entry } : entry,
  ),
  allowedMcpPatterns: patternTexts(config.allowedMcpPatterns),
  allowedApiEndpoints: config.allowedApiEndpoints ?? [],
  allowedWritePaths: patternTexts(config.allowedWritePaths),
  blockedCommandHints: config.blockedCommandHints ?? [],
})

const joined = <Rule>(first: Rule[] = [], second: Rule[] = []): Rule[] => [...first, ...second]

export const mergePermissionsConfigs = (first: PermissionsConfig, second: PermissionsConfig): PermissionsConfig => ({
  allowedBashPatterns: joined(first.allowedBashPatterns, second.allowedBashPatterns),
  allowedMcpPatterns: joined(first.allowedMcpPatterns, second.allowedMcpPatterns),
  allowedApiEndpoints: joined(first.allowedApiEndpoints, second.allowedApiEndpoints),
  allowedWritePaths: joined(first.allowedWritePaths, second.allowedWritePaths),
  blockedCommandHints: joined(first.blockedCommandHints, second.blockedCommandHints),
})

function readPermissionsFile(filePath: string, label: string): PermissionsConfig | null {
  if (!existsSync(filePath)) {
    debug(`[Permissions] No ${label} permissions found at`, filePath)
    return null
  }
  try {
    const parsed = PermissionsConfigSchema.safeParse(readJsonFileSync(filePath))
    if (parsed.success) return parsed.data
    debug(`[Permissions] Invalid ${label} permissions at ${filePath}:`, parsed.error.issues)
  } catch (error) {
    debug(`[Permissions] Error loading ${label} permissions from ${filePath}:`, error)
  }
  return null
}

export function loadPermissionsFile(filePath: string, label: string): NormalizedPermissions | null {
  const rules = readPermissionsFile(filePath, label)
  return rules && normalizePermissions(rules)
}

export function getBundledDefaultPermissionsPath(): string | null {
  const folder = getBundledAssetsDir('permissions')
  return folder ? join(folder, 'default.json') : null
}

/** The rules that come with the program and the user's own additions, as they are written: with their comments. */
export function loadRawDefaultPermissions(): PermissionsConfig | null {
  const filePath = getBundledDefaultPermissionsPath()
  if (!filePath) {
    debug('[Permissions] Bundled permissions directory is unavailable')
    return null
  }
  const defaults = readPermissionsFile(filePath, 'bundled default')
  const additions = defaults && loadStoredRules({ type: 'user' })
  if (additions === 'invalid') debug('[Permissions] Invalid SQLite user override; ignoring additive rules')
  if (!additions || additions === 'invalid') return defaults
  return mergePermissionsConfigs(defaults, additions)
}

export function loadDefaultPermissions(): NormalizedPermissions | null {
  const rules = loadRawDefaultPermissions()
  return rules && normalizePermissions(rules)
}

/** A stored rule set. One bad entry makes the whole set invalid, which for all readers is the same as none. */
export function loadStoredRules(scope: PermissionRuleScope): PermissionsConfig | 'invalid' | null {
  const stored = getStructuredStateStore().loadPermissionRules(scope)
  if (!stored) return null
  const parsed = PermissionsConfigSchema.safeParse(stored)
  return parsed.success ? parsed.data : 'invalid'
}

function loadValidRules(scope: PermissionRuleScope): PermissionsConfig | null {
  const rules = loadStoredRules(scope)
  return rules === 'invalid' ? null : rules
}

export const loadRawWorkspacePermissions = (workspaceRootPath: string): PermissionsConfig | null =>
  loadValidRules({ type: 'workspace', workspaceRootPath })

export const loadRawSourcePermissions = (workspaceRootPath: string, sourceSlug: string): PermissionsConfig | null =>
  loadValidRules({ type: 'source', workspaceRootPath, sourceSlug })

export function loadWorkspacePermissionsConfig(workspaceRootPath: string): NormalizedPermissions | null {
  const rules = loadRawWorkspacePermissions(workspaceRootPath)
  return rules && normalizePermissions(rules)
}

export function loadSourcePermissionsConfig(workspaceRootPath: string, slug: string): NormalizedPermissions | null {
  const rules = loadRawSourcePermissions(workspaceRootPath, slug)
  return rules && normalizePermissions(rules)
}

/** Shown to the agent as the place of a workspace's rules; nothing opens it. */
export const getWorkspacePermissionsPath = (workspaceRootPath: string): string =>
  `sqlite://workspace/${encodeURIComponent(workspaceRootPath)}/permissions`
