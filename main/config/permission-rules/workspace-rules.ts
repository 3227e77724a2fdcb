import type { WorkspacePermissionRule } from '../../../common/config/permissions'
import {
  HTTP_METHODS,
  type HttpMethod,
  type PatternEntry,
  type PermissionsConfig,
  patternToValue,
} from '../../../common/config/permissions'
import { log } from '../../logging/product-log'
import { escapeRegexLiteral } from '../regex-safety'
import { getStructuredStateStore } from '../structured-state/structured-state-store'
import { permissionsConfigCache } from './permissions-config-cache'
import { PermissionsConfigSchema } from './permissions-schema'
import { loadRawWorkspacePermissions, loadStoredRules } from './rule-sets'

type RuleKind = WorkspacePermissionRule['kind']

/** The kinds of rules that people see and remove, in the order of their list, and where a rule set keeps them. */
const RULE_LISTS = {
  allowedBashPattern: 'allowedBashPatterns',
  allowedMcpPattern: 'allowedMcpPatterns',
  allowedWritePath: 'allowedWritePaths',
  allowedApiEndpoint: 'allowedApiEndpoints',
} as const satisfies Record<RuleKind, keyof PermissionsConfig>

const APPROVAL_COMMENT = 'Always allow from approval UI'

export function normalizeApiEndpointMethod(text: string): HttpMethod | null {
  const method = text.trim().toUpperCase()
  return HTTP_METHODS.find(known => known === method) ?? null
}

export function saveWorkspacePermissions(workspaceRootPath: string, rules: PermissionsConfig): void {
  const parsed = PermissionsConfigSchema.safeParse(rules)
  if (!parsed.success) throw new Error('Invalid workspace permission rules')
  getStructuredStateStore().savePermissionRules({ type: 'workspace', workspaceRootPath }, parsed.data)
  permissionsConfigCache.invalidateWorkspace(workspaceRootPath)
}

export function listWorkspacePermissionRules(workspaceRootPath: string): WorkspacePermissionRule[] {
  const rules = loadRawWorkspacePermissions(workspaceRootPath)
  if (!rules) return []
  const patternRows = (kind: Exclude<RuleKind, 'allowedApiEndpoint'>) =>
    (rules[RULE_LISTS[kind]] ?? []).map((entry, index) => ({ id: `${kind}:${index}`, kind, ...patternToValue(entry) }))
  return [
    ...patternRows('allowedBashPattern'),
    ...patternRows('allowedMcpPattern'),
    ...patternRows('allowedWritePath'),
    ...(rules.allowedApiEndpoints ?? []).map(({ method, path, comment }, index) => ({
      id: `allowedApiEndpoint:${index}`,
      kind: 'allowedApiEndpoint' as const,
      value: path,
      comment,
      method,
    })),
  ]
}

export function removeWorkspacePermissionRule(workspaceRootPath: string, ruleId: string): void {
  const [, kind = '', index = ''] = /^(\w+):(\d+)$/.exec(ruleId) ?? []
  const rules = loadRawWorkspacePermissions(workspaceRootPath)
  if (!rules || !isRuleKind(kind)) return
  const list: unknown[] = rules[RULE_LISTS[kind]] ?? []
  if (list.splice(Number(index), 1).length > 0) saveWorkspacePermissions(workspaceRootPath, rules)
}

const isRuleKind = (kind: string): kind is RuleKind => Object.hasOwn(RULE_LISTS, kind)

export function addWorkspaceAllowedBashCommand(root: string, command: string, comment = APPROVAL_COMMENT): void {
  addPattern(root, 'allowedBashPatterns', exactMatch(command), comment)
}

export function addWorkspaceAllowedMcpTool(root: string, toolName: string, comment = APPROVAL_COMMENT): void {
  addPattern(root, 'allowedMcpPatterns', exactMatch(toolName), comment)
}

export function addWorkspaceAllowedWritePath(root: string, path: string, comment = APPROVAL_COMMENT): void {
  addPattern(root, 'allowedWritePaths', path.trim().replaceAll('\\', '/'), comment)
}

export function addWorkspaceAllowedApiEndpoint(
  root: string,
  methodText: string,
  pathText: string,
  comment = APPROVAL_COMMENT,
): void {
  const method = normalizeApiEndpointMethod(methodText)
  const path = exactMatch(pathText)
  if (!method || !path) return
  addRule(root, rules => {
    const known = rules.allowedApiEndpoints ?? []
    if (known.some(rule => rule.method === method && rule.path === path)) return undefined
    return { ...rules, allowedApiEndpoints: [...known, { method, path, comment }] }
  })
}

/** A pattern that matches only this text; empty for a blank one. */
function exactMatch(text: string): string {
  const trimmed = text.trim()
  return trimmed && `^${escapeRegexLiteral(trimmed)}$`
}

function addPattern(
  root: string,
  list: 'allowedBashPatterns' | 'allowedMcpPatterns' | 'allowedWritePaths',
  pattern: string,
  comment: string,
): void {
  if (!pattern) return
  addRule(root, rules => {
    const known: PatternEntry[] = rules[list] ?? []
    if (known.some(entry => patternToValue(entry).value === pattern)) return undefined
    return { ...rules, [list]: [...known, { pattern, comment }] }
  })
}

/** Saves what `change` makes of the workspace's rules; nothing when the rule is there already. */
function addRule(workspaceRootPath: string, change: (rules: PermissionsConfig) => PermissionsConfig | undefined): void {
  const stored = loadStoredRules({ type: 'workspace', workspaceRootPath })
  if (stored === 'invalid') {
    // Saving would replace rules that a person may still repair. The approval itself goes on, so this doesn't throw.
    log.error(
      '[Permissions] The stored rules of the workspace are invalid; the new rule is not saved:',
      workspaceRootPath,
    )
    return
  }
  const changed = change(stored ?? { version: new Date().toISOString().slice(0, 10) })
  if (changed) saveWorkspacePermissions(workspaceRootPath, changed)
}
