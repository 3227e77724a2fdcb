/*
 * Translates between the SQLite rows of a partner and the fields of its profile. The profile
 * itself is one row that is inserted or updated, while agents, apps and channels are lists that
 * are deleted and written anew as a whole. Reading falls back to defaults for what is missing but
 * throws on JSON that can't be parsed. No function here opens a transaction, so a caller that
 * needs several of these steps to succeed or fail together has to wrap them in one.
 */
import { errorText } from '../../../common/error-text'
import type { DigitalHumanRef, WorkspaceSessionProfile } from '../../../common/partners/profile'
import type { Connection } from '../../store/database-runtime'
import { toJson } from '../../store/stored-values'

export interface ProfileRow {
  llm_connection_slug: string | null
  system_prompt_append: string
  digital_human_ref_json: string
  digital_human_template_ref_json: string | null
  digital_human_role_profile_json: string | null
  digital_human_overrides_json: string
  /**
   * `toProfileColumns` doesn't pass this column on, nor the two times; whoever needs them reads
   * them from the row.
   */
  knowledge_settings_json: string
  agents_md_asset_id: string | null
  /**
   * SQLite has no boolean type: 1 is written for true and 0 for false, and only 1 is read as true.
   */
  app_scope_configured: number
  created_at: number
  updated_at: number
}

/**
 * The property names double as the named parameters of the insert in `replaceChannelRows`, so a
 * renamed property has to be renamed there too.
 */
export interface ChannelRow {
  channel_type: string
  enabled: number
  configuration_json: string
  credential_asset_id: string | null
  created_at: number
  updated_at: number
}

/** Both are ordered lists that belong to a partner. */
const BINDINGS = {
  agents: { table: 'workspace_agent_bindings', column: 'agent_slug' },
  apps: { table: 'workspace_session_app_bindings', column: 'app_id' },
} as const

/**
 * Merged field by field with the stored reference: a row that holds only `rootDir` keeps both
 * default paths, even if they lie outside that folder.
 */
const DEFAULT_DIGITAL_HUMAN_REF: DigitalHumanRef = {
  rootDir: 'digital-human',
  identityPath: 'digital-human/identity.json',
  knowledgeManifestPath: 'digital-human/knowledge/manifest.json',
}

/**
 * The part of a profile that comes from its own row alone. Bindings and channels have their own
 * tables and readers.
 */
type ProfileColumns = Pick<
  WorkspaceSessionProfile,
  | 'llmConnectionSlug'
  | 'systemPromptAppend'
  | 'digitalHumanRef'
  | 'digitalHumanTemplateRef'
  | 'digitalHumanRoleProfile'
  | 'digitalHumanOverrides'
  | 'agentsMdRef'
  | 'appScopeConfigured'
>

export const findProfileRow = (connection: Connection, workspaceId: string): ProfileRow | undefined =>
  connection
    .prepare<[string], ProfileRow>('SELECT * FROM workspace_session_profiles WHERE workspace_id = ?')
    .get(workspaceId)

/** What the row says of the partner. Without a row, everything has its default. */
export function toProfileColumns(row: ProfileRow | undefined): ProfileColumns {
  // Null, undefined and an empty text all give null, and spreading null adds nothing, so the
  // reference falls back to its defaults and the overrides to an empty object.
  const json = (label: string, text: string | null | undefined) =>
    text ? parseColumn(`digital human ${label}`, text) : null
  // Only `saveProfileRow` writes the columns.
  return {
    llmConnectionSlug: row?.llm_connection_slug ?? null,
    systemPromptAppend: row?.system_prompt_append ?? '',
    digitalHumanRef: { ...DEFAULT_DIGITAL_HUMAN_REF, ...(json('ref', row?.digital_human_ref_json) as object) },
    digitalHumanTemplateRef: json(
      'template ref',
      row?.digital_human_template_ref_json,
    ) as ProfileColumns['digitalHumanTemplateRef'],
    digitalHumanRoleProfile: json(
      'role profile',
      row?.digital_human_role_profile_json,
    ) as ProfileColumns['digitalHumanRoleProfile'],
    digitalHumanOverrides: {
      ...(json('overrides', row?.digital_human_overrides_json) as ProfileColumns['digitalHumanOverrides']),
    },
    agentsMdRef: row?.agents_md_asset_id ?? null,
    appScopeConfigured: row?.app_scope_configured === 1,
  }
}

/** Writes everything but the reference of the AGENTS.md, which its own save sets. */
export function saveProfileRow(connection: Connection, workspaceId: string, profile: WorkspaceSessionProfile): void {
  const { cloudParsing } = profile.knowledgeSettings
  // An absent template or role becomes a real NULL in its column, not the JSON text "null".
  const jsonOrNull = (label: string, value: unknown) => (value ? toJson(label, value) : null)
  // On a conflict `created_at` is not among the updated columns, so the time of the first insert
  // stays. `createdAt` still has to be a date that `Date.parse` understands, as it is bound on
  // every save: "1970-01-01T00:00:01.000Z" becomes 1000.
  connection
    .prepare(
      `INSERT INTO workspace_session_profiles (
        workspace_id, llm_connection_slug, system_prompt_append, digital_human_ref_json,
        digital_human_template_ref_json, digital_human_role_profile_json, digital_human_overrides_json,
        knowledge_settings_json, app_scope_configured, created_at, updated_at
      ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
      ON CONFLICT (workspace_id) DO UPDATE SET
        llm_connection_slug = excluded.llm_connection_slug,
        system_prompt_append = excluded.system_prompt_append,
        digital_human_ref_json = excluded.digital_human_ref_json,
        digital_human_template_ref_json = excluded.digital_human_template_ref_json,
        digital_human_role_profile_json = excluded.digital_human_role_profile_json,
        digital_human_overrides_json = excluded.digital_human_overrides_json,
        knowledge_settings_json = excluded.knowledge_settings_json,
        app_scope_configured = excluded.app_scope_configured,
        updated_at = excluded.updated_at`,
    )
    .run(
      workspaceId,
      profile.llmConnectionSlug?.trim() || null,
      profile.systemPromptAppend,
      toJson('digitalHumanRef', profile.digitalHumanRef),
      jsonOrNull('digitalHumanTemplateRef', profile.digitalHumanTemplateRef),
      jsonOrNull('digitalHumanRoleProfile', profile.digitalHumanRoleProfile),
      toJson('digitalHumanOverrides', profile.digitalHumanOverrides),
      // The token has a file of its own.
      toJson('knowledgeSettings', { cloudParsing: { ...cloudParsing, accessToken: '' } }),
      profile.appScopeConfigured ? 1 : 0,
      Date.parse(profile.createdAt),
      Date.now(),
    )
}

/**
 * Table and column names can't be bound as parameters, so they are taken from the fixed
 * `BINDINGS`; the workspace id is bound. `pluck` makes each result the bare value instead of a row
 * object, and the second sort key settles equal positions.
 */
export const readBindings = (connection: Connection, kind: keyof typeof BINDINGS, workspaceId: string): string[] => {
  const { table, column } = BINDINGS[kind]
  return connection
    .prepare<[string], string>(`SELECT ${column} FROM ${table} WHERE workspace_id = ? ORDER BY position, ${column}`)
    .pluck()
    .all(workspaceId)
}

/**
 * Deleting first removes values that are no longer in the list and frees the positions: b, a is
 * stored as b at 0 and a at 1. An empty list leaves the partner with no bindings. Values are
 * inserted as they come, so the caller sees to duplicates.
 */
export function replaceBindings(
  connection: Connection,
  kind: keyof typeof BINDINGS,
  workspaceId: string,
  values: readonly string[],
): void {
  const { table, column } = BINDINGS[kind]
  connection.prepare(`DELETE FROM ${table} WHERE workspace_id = ?`).run(workspaceId)
  const insert = connection.prepare(
    `INSERT INTO ${table} (workspace_id, ${column}, position, created_at, updated_at) VALUES (?, ?, ?, ?, ?)`,
  )
  // Every row counts as new, so `created_at` is the time of this replacement, also for a value
  // that was bound before.
  const now = Date.now()
  for (const [position, value] of values.entries()) insert.run(workspaceId, value, position, now, now)
}

/**
 * Sorted by type, so the order doesn't depend on the order in which the channels were saved.
 */
export const readChannelRows = (connection: Connection, workspaceId: string): ChannelRow[] =>
  connection
    .prepare<[string], ChannelRow>(
      'SELECT * FROM workspace_channel_configs WHERE workspace_id = ? ORDER BY channel_type',
    )
    .all(workspaceId)

/**
 * The rows must be the partner's complete set, as any channel left out is gone afterwards. Unlike
 * bindings, they bring their own times, so a channel can keep its `created_at`.
 */
export function replaceChannelRows(connection: Connection, workspaceId: string, rows: readonly ChannelRow[]): void {
  connection.prepare('DELETE FROM workspace_channel_configs WHERE workspace_id = ?').run(workspaceId)
  const insert = connection.prepare(
    `INSERT INTO workspace_channel_configs (
      workspace_id, channel_type, enabled, configuration_json, credential_asset_id, created_at, updated_at
    ) VALUES (@workspaceId, @channel_type, @enabled, @configuration_json, @credential_asset_id, @created_at, @updated_at)`,
  )
  for (const row of rows) insert.run({ ...row, workspaceId })
}

/**
 * Names the damaged column in the error and keeps the parser's error as its cause. Only the syntax
 * is checked: the result is unknown, and `toProfileColumns` casts it without looking at its shape.
 */
export function parseColumn(label: string, text: string): unknown {
  try {
    return JSON.parse(text)
  } catch (cause) {
    throw new Error(`Corrupt SQLite JSON for ${label}: ${errorText(cause)}`, { cause })
  }
}
