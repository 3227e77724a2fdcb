/*
 * Stores the permission rules of the user, a workspace or a source as one header row with the
 * version and one row per rule. Loading and saving both begin by turning the scope into a key,
 * which throws for a folder that is no registered workspace. A save then upserts the header,
 * replaces the rules and puts an event in the outbox, all on the caller's connection, so it needs
 * a transaction around it.
 */
import { randomUUID } from 'node:crypto'
import type { Connection } from '../../store/database-runtime'
import { insertOutbox } from '../../store/domain-events'
import { parseJson, requireRecord, requireText, toJson } from '../../store/stored-values'
import type { ConfigurationDocument, PermissionRuleScope } from './structured-state-store'
import { requireList, requireWorkspaceId } from './values'

/** The lists of a rule set and the kind of their rows. Other keys of a rule set are not stored. */
const RULE_FIELDS = [
  ['allowedBashPatterns', 'allowed_bash_pattern'],
  ['allowedMcpPatterns', 'allowed_mcp_pattern'],
  ['allowedApiEndpoints', 'allowed_api_endpoint'],
  ['allowedWritePaths', 'allowed_write_path'],
  ['blockedCommandHints', 'blocked_command_hint'],
] as const

interface RuleSetKey {
  ruleSetId: string
  scopeType: PermissionRuleScope['type']
  workspaceId: string | null
  sourceSlug: string | null
}

/**
 * Derives the id from the scope alone, so a later save meets the same header row. The source
 * "github" in workspace "w1" gives "source:w1:github", and the prefix keeps it apart from
 * "workspace:w1".
 */
function resolveRuleSet(connection: Connection, scope: PermissionRuleScope): RuleSetKey {
  if (scope.type === 'user') return { ruleSetId: 'user', scopeType: 'user', workspaceId: null, sourceSlug: null }
  const workspaceId = requireWorkspaceId(connection, scope.workspaceRootPath)
  if (scope.type === 'workspace') {
    return { ruleSetId: `workspace:${workspaceId}`, scopeType: 'workspace', workspaceId, sourceSlug: null }
  }
  const sourceSlug = requireText('sourceSlug', scope.sourceSlug)
  return { ruleSetId: `source:${workspaceId}:${sourceSlug}`, scopeType: 'source', workspaceId, sourceSlug }
}

export function loadRuleSet(connection: Connection, scope: PermissionRuleScope): ConfigurationDocument | null {
  const { ruleSetId } = resolveRuleSet(connection, scope)
  const version = connection
    .prepare<[string], string>('SELECT version FROM permission_rule_sets WHERE id = ?')
    .pluck()
    .get(ruleSetId)
  // No header row means that the scope was never saved. A set saved without rules has a header and
  // comes back with its lists empty.
  if (version === undefined) return null
  const rows = connection
    .prepare<[string], { rule_kind: string; rule_json: string }>(
      'SELECT rule_kind, rule_json FROM permission_rules WHERE rule_set_id = ? ORDER BY rule_kind, position',
    )
    .all(ruleSetId)
  // Starts from the known fields and not from the rows, so a list without rows is still there as
  // an empty array.
  const lists = RULE_FIELDS.map(([field, kind]) => [
    field,
    rows.filter(row => row.rule_kind === kind).map(row => parseJson(`permission rule:${ruleSetId}`, row.rule_json)),
  ])
  return { version, ...Object.fromEntries(lists) }
}

export function saveRuleSet(connection: Connection, scope: PermissionRuleScope, document: ConfigurationDocument): void {
  const now = Date.now()
  const rules = requireRecord('permissions config', document)
  const key = resolveRuleSet(connection, scope)
  // An existing header keeps its created_at, since the update names just the version and
  // updated_at. A version that is not text, such as the number 5, is stored as "1".
  connection
    .prepare(
      `INSERT INTO permission_rule_sets (id, scope_type, workspace_id, source_slug, version, created_at, updated_at)
       VALUES (@ruleSetId, @scopeType, @workspaceId, @sourceSlug, @version, @now, @now)
       ON CONFLICT (id) DO UPDATE SET version = excluded.version, updated_at = excluded.updated_at`,
    )
    .run({ ...key, version: typeof rules.version === 'string' ? rules.version : '1', now })
  connection.prepare('DELETE FROM permission_rules WHERE rule_set_id = ?').run(key.ruleSetId)
  const insert = connection.prepare(
    `INSERT INTO permission_rules (id, rule_set_id, rule_kind, position, rule_json, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
  )
  for (const [field, kind] of RULE_FIELDS) {
    // A missing or null list counts as empty, while another value that is no array throws.
    // Positions start again at 0 for each kind, which is why loading sorts by kind first.
    for (const [position, rule] of requireList(field, rules[field] ?? []).entries()) {
      insert.run(randomUUID(), key.ruleSetId, kind, position, toJson(field, rule), now, now)
    }
  }
  insertOutbox(connection, 'permissions.rules.changed', 'permission_rule_set', key.ruleSetId, key, now)
}
