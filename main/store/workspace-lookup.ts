/*
 * Turns a text from a caller into a workspace that isn't deleted, trying it as id, business code
 * and root path. The lookup itself returns undefined when nothing matches; the resolver on top
 * trims the text, runs the lookup in a database read and throws instead.
 */
import type { Connection, DatabaseRuntime } from './database-runtime'

export interface LiveWorkspace {
  id: string
  businessCode: string | null
  kind: 'local' | 'business'
  rootPath: string | null
}

/**
 * Only these fixed column names are put into the SQL text, while the locator is bound as a value.
 */
const COLUMNS = { id: 'id', businessCode: 'business_code', rootPath: 'root_path' } as const

export type WorkspaceKey = keyof typeof COLUMNS

/** The workspace, unless deleted, that the locator names by one of the given keys. An earlier key wins. */
export function findLiveWorkspace(
  connection: Connection,
  locator: string,
  keys: readonly WorkspaceKey[] = ['id', 'businessCode', 'rootPath'],
): LiveWorkspace | undefined {
  // One query runs per key and the first hit ends the search. A text that is the id of one
  // workspace and the business code of another gives the first.
  for (const key of keys) {
    const row = connection
      .prepare<[string], LiveWorkspace>(
        `SELECT id, business_code AS businessCode, workspace_kind AS kind, root_path AS rootPath
         FROM workspaces WHERE ${COLUMNS[key]} = ? AND status <> 'deleted'`,
      )
      .get(locator)
    if (row) return row
  }
  return undefined
}

export function resolveManagedWorkspaceId(database: DatabaseRuntime, locator: string): string {
  const trimmed = locator.trim()
  if (!trimmed) throw new Error('Workspace locator is required')
  const workspace = database.read(connection => findLiveWorkspace(connection, trimmed))
  if (!workspace) throw new Error(`Workspace not found: ${locator}`)
  return workspace.id
}
