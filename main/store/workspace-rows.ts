/*
 * Maps workspaces between their table rows and the configuration's `Workspace` objects. Reading
 * leaves out deleted rows and rows without a folder; writing checks that the folder is free,
 * settles the slug and then inserts or updates by id. Deletion only sets a status, so a deleted
 * row still holds its slug and can be made active again by a later write.
 */
import { z } from 'zod'
import type { Workspace } from '../../common/config/stored-config'
import { log } from '../logging/product-log'
import type { Connection } from './database-runtime'
import { keepWhatFits } from './keep-what-fits'
import { parseJson, requireText, requireTimestamp, toJson } from './stored-values'

interface WorkspaceRow {
  id: string
  name: string
  slug: string
  root_path: string | null
  created_at: number
  last_accessed_at: number | null
  icon_url: string | null
  mcp_url: string | null
  mcp_auth_type: string | null
  remote_server_json: string | null
}

/** Every workspace that isn't deleted, the one opened last first. */
export function listWorkspaces(connection: Connection): Workspace[] {
  // Creation time and id settle ties, so the order is the same on each read. `toWorkspace` gives
  // undefined for a row it can't use, and `flatMap` drops it by way of the empty list.
  return connection
    .prepare<[], WorkspaceRow>(
      `SELECT id, name, slug, root_path, created_at, last_accessed_at, icon_url, mcp_url, mcp_auth_type,
              remote_server_json
       FROM workspaces WHERE status <> 'deleted'
       ORDER BY last_accessed_at DESC NULLS LAST, created_at, id`,
    )
    .all()
    .flatMap(row => toWorkspace(row) ?? [])
}

function toWorkspace(row: WorkspaceRow): Workspace | undefined {
  // An empty path counts as missing too. The row is logged and skipped, so the other workspaces
  // still load.
  if (!row.root_path) {
    log.warn(`[storage] Workspace ${row.id} is missing root_path`)
    return undefined
  }
  // Names column and row, so that an error about the stored JSON leads to the workspace it belongs
  // to.
  const label = `workspaces.remote_server_json:${row.id}`
  const remoteServer =
    row.remote_server_json &&
    keepWhatFits(z.record(z.string(), z.unknown()), parseJson(label, row.remote_server_json), label)
  // Empty columns leave their property out instead of setting it to null. Last access is compared
  // with null, so a time of 0 is kept, while the text fields are also left out when empty.
  return {
    id: row.id,
    name: row.name,
    slug: row.slug,
    rootPath: row.root_path,
    createdAt: row.created_at,
    ...(row.last_accessed_at !== null && { lastAccessedAt: row.last_accessed_at }),
    ...(row.icon_url && { iconUrl: row.icon_url }),
    ...(row.mcp_url && { mcpUrl: row.mcp_url }),
    ...(row.mcp_auth_type && { mcpAuthType: row.mcp_auth_type }),
    ...(remoteServer && { remoteServer }),
  }
}

interface WorkspaceWrite {
  /** How errors call the record that the entry comes from. */
  label?: string
  /**
   * Left out, it becomes the current time.
   */
  updatedAt?: number
  /** Set for a source that doesn't carry last access, icon, address and remote server: a stored row keeps its own. */
  keepsEntryFields?: boolean
}

/** Writes a workspace as active, which also brings back a deleted one. Kind, code and owner folder stay as stored. */
export function upsertWorkspace(connection: Connection, workspace: Workspace, write: WorkspaceWrite = {}): void {
  const { label = 'workspace', keepsEntryFields = false } = write
  const id = requireText('workspace.id', workspace.id)
  const rootPath = requireText('workspace.rootPath', workspace.rootPath)
  // A folder belongs to one workspace at a time. The workspace's own row is excluded, so saving it
  // again passes, and a deleted row doesn't block its former folder.
  const otherOwner = connection
    .prepare("SELECT 1 FROM workspaces WHERE root_path = ? AND id <> ? AND status <> 'deleted'")
    .get(rootPath, id)
  if (otherOwner) throw new Error(`Workspace rootPath is already owned by a different workspace: ${rootPath}`)

  const entryFields = ['last_accessed_at', 'icon_url', 'mcp_url', 'mcp_auth_type', 'remote_server_json']
  // These columns are overwritten when the id exists already. `created_at` is not among them, so
  // the first creation time stays. With `keepsEntryFields` the entry columns are left out here
  // too, but a new row still gets them from the INSERT.
  const updated = ['name', 'slug', 'updated_at', 'root_path', ...(keepsEntryFields ? [] : entryFields)]
  connection
    .prepare(
      `INSERT INTO workspaces (id, name, slug, status, created_at, updated_at, workspace_kind, root_path,
                               ${entryFields.join(', ')})
       VALUES (@id, @name, @slug, 'active', @createdAt, @updatedAt, 'local', @rootPath,
               @lastAccessedAt, @iconUrl, @mcpUrl, @mcpAuthType, @remoteServer)
       ON CONFLICT (id) DO UPDATE SET status = 'active', deleted_at = NULL,
         ${updated.map(column => `${column} = excluded.${column}`).join(', ')}`,
    )
    .run({
      id,
      rootPath,
      name: requireText('workspace.name', workspace.name),
      slug: uniqueSlug(connection, requireText('workspace.slug', workspace.slug), id),
      createdAt: requireTimestamp(`${label}.createdAt`, workspace.createdAt),
      updatedAt: requireTimestamp(`${label}.updatedAt`, write.updatedAt ?? Date.now()),
      lastAccessedAt: workspace.lastAccessedAt ?? null,
      iconUrl: workspace.iconUrl ?? null,
      mcpUrl: workspace.mcpUrl ?? null,
      mcpAuthType: workspace.mcpAuthType ?? null,
      remoteServer: workspace.remoteServer ? toJson('workspace.remoteServer', workspace.remoteServer) : null,
    })
}

/** Slugs are unique over all workspaces ever, so a taken one gets a piece of the workspace's id. */
function uniqueSlug(connection: Connection, slug: string, workspaceId: string): string {
  // Deleted rows count as well, since there is no condition on status. The workspace's own row
  // doesn't, so it keeps its slug when saved again.
  const isTaken = connection.prepare('SELECT 1 FROM workspaces WHERE slug = ? AND id <> ?').get(slug, workspaceId)
  if (!isTaken) return slug
  // Slug "notes" with id "ws_01-A" becomes "notes-ws_01-A". At most 12 characters of the id are
  // used, after removing those outside the allowed set; if none are left, the word "workspace"
  // stands in.
  return `${slug}-${workspaceId.replace(/[^A-Za-z0-9_-]/g, '').slice(0, 12) || 'workspace'}`
}

/** One without a folder is in no list, so nobody has taken it out. */
export function removeOtherLocalWorkspaces(connection: Connection, keptIds: readonly string[]): void {
  connection
    .prepare(
      `UPDATE workspaces SET status = 'deleted', deleted_at = @now, updated_at = @now
       WHERE workspace_kind = 'local' AND status <> 'deleted' AND root_path IS NOT NULL AND id NOT IN (SELECT value FROM json_each(@keptIds))`,
    )
    .run({ now: Date.now(), keptIds: JSON.stringify(keptIds) })
}
