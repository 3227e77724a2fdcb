/*
 * Stores the settings of a workspace in one row and rebuilds them from it. Defaults with a column
 * of their own are spread over the columns, and the remaining ones go together into
 * `additional_json`, so loading has to merge the two again. Saving writes the complete row, so a
 * caller that wants to change one setting must pass the others along.
 */
import { z } from 'zod'
import type { TrustedDirectory } from '../../common/config/permissions'
import type { Connection } from './database-runtime'
import { keepWhatFits } from './keep-what-fits'
import { parseJson, textOrNull, toJson } from './stored-values'

/**
 * A plain text such as "/data" becomes `{ path: '/data', access: 'read' }`, so callers see only
 * the object form and an old entry never gains write access.
 */
const trustedDirectoriesSchema = z.array(
  z.union([
    // As earlier versions stored a folder.
    z.string().transform((path): TrustedDirectory => ({ path, access: 'read' })),
    z.object({ path: z.string(), access: z.enum(['read', 'read-write']) }),
  ]),
)

/** The part of a workspace's configuration that has a row of its own. */
export interface WorkspaceSettings {
  defaults: Record<string, unknown>
  localMcpServers: { enabled: boolean }
  trustedDirectories: TrustedDirectory[]
}

/**
 * Saving takes its column names from the keys of such an object, so each field must be spelled
 * exactly like its column.
 */
interface SettingsRow {
  default_model: string | null
  thinking_level: string | null
  default_llm_connection: string | null
  permission_mode: string
  file_permission_mode: string
  cyclable_permission_modes_json: string
  working_directory: string | null
  local_mcp_enabled: number
  color_theme: string | null
  trusted_directories_json: string
  additional_json: string
}

export function loadWorkspaceSettings(connection: Connection, workspaceId: string): WorkspaceSettings {
  const row = connection
    .prepare<[string], SettingsRow>('SELECT * FROM workspace_settings WHERE workspace_id = ?')
    .get(workspaceId)
  // A workspace without a row has local MCP servers on and no permission modes in its defaults,
  // whereas a stored row gives both modes.
  if (!row) return { defaults: {}, localMcpServers: { enabled: true }, trustedDirectories: [] }
  // Parses one JSON column and checks it against its schema. The label carries column and
  // workspace id, so an error tells which value is broken.
  const read = <T>(
    column: 'additional_json' | 'cyclable_permission_modes_json' | 'trusted_directories_json',
    schema: z.ZodType<T>,
  ) => {
    const label = `workspace_settings.${column}:${workspaceId}`
    return keepWhatFits(schema, parseJson(label, row[column]), label)
  }
  // The additional settings are spread first, so a value from a column wins over a key of the same
  // name in the JSON.
  return {
    defaults: {
      ...read('additional_json', z.record(z.string(), z.unknown())),
      ...(row.default_model !== null && { model: row.default_model }),
      ...(row.thinking_level !== null && { thinkingLevel: row.thinking_level }),
      ...(row.default_llm_connection !== null && { defaultLlmConnection: row.default_llm_connection }),
      permissionMode: row.permission_mode,
      filePermissionMode: row.file_permission_mode,
      cyclablePermissionModes: read('cyclable_permission_modes_json', z.array(z.string())) ?? [],
      ...(row.working_directory && { workingDirectory: row.working_directory }),
      ...(row.color_theme && { colorTheme: row.color_theme }),
    },
    localMcpServers: { enabled: row.local_mcp_enabled === 1 },
    trustedDirectories: read('trusted_directories_json', trustedDirectoriesSchema) ?? [],
  }
}

/** Replaces the whole row: what the settings don't carry goes back to its default. */
export function saveWorkspaceSettings(
  connection: Connection,
  workspaceId: string,
  settings: Partial<WorkspaceSettings>,
): void {
  // Takes out the defaults that have a column; the rest lands in `additional_json`. With `{ model:
  // 'm', x: 1 }`, "m" goes to `default_model` and `{"x":1}` is stored as JSON. A new column needs
  // its key here as well, or the value stays in the JSON.
  const {
    model,
    thinkingLevel,
    defaultLlmConnection,
    permissionMode,
    filePermissionMode,
    cyclablePermissionModes,
    workingDirectory,
    colorTheme,
    ...furtherDefaults
  } = settings.defaults ?? {}
  // `textOrNull` trims, and it turns blank or non-text values into null, which for the two
  // permission modes brings in the fallback. An empty list of cyclable modes is stored as such;
  // only a missing one gets the three modes. Local MCP servers are off only for an explicit false.
  const row: SettingsRow = {
    default_model: textOrNull(model),
    thinking_level: textOrNull(thinkingLevel),
    default_llm_connection: textOrNull(defaultLlmConnection),
    permission_mode: textOrNull(permissionMode) ?? 'allow-all',
    file_permission_mode: textOrNull(filePermissionMode) ?? 'default',
    cyclable_permission_modes_json: toJson('cyclable modes', cyclablePermissionModes ?? ['safe', 'ask', 'allow-all']),
    working_directory: textOrNull(workingDirectory),
    local_mcp_enabled: settings.localMcpServers?.enabled === false ? 0 : 1,
    color_theme: textOrNull(colorTheme),
    trusted_directories_json: toJson('trusted directories', settings.trustedDirectories ?? []),
    additional_json: toJson('workspace additional settings', furtherDefaults),
  }
  // The same list builds the columns, the named parameters and the update part, so they can't
  // drift apart. `workspace_id` is kept out of it because it is the conflict key and must not be
  // updated.
  const columns = [...Object.keys(row), 'updated_at']
  connection
    .prepare(
      `INSERT INTO workspace_settings (workspace_id, ${columns.join(', ')})
       VALUES (@workspace_id, ${columns.map(column => `@${column}`).join(', ')})
       ON CONFLICT (workspace_id) DO UPDATE SET ${columns.map(column => `${column} = excluded.${column}`).join(', ')}`,
    )
    .run({ ...row, workspace_id: workspaceId, updated_at: Date.now() })
}
