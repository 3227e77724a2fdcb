/*
 * This code writes the cloud's list of partners into the workspaces table. Each entry is checked,
 * its folder claimed and its row inserted or updated; afterwards active partners that were not
 * listed are marked deleted. Rows are never removed, so a partner that returns finds its old row
 * again. A bad entry throws midway, after earlier ones are written, and only the caller's
 * transaction can undo those.
 */
import type { WorkspaceCacheWorkspace } from '../../../common/apps/workspace-apps'
import { sha256 } from '../../../platform/sha256'
import type { Connection } from '../../store/database-runtime'
import { textOrNull } from '../../store/stored-values'
import { resolveUserVisibleWorkspacePath } from './workspace-paths'

/** Makes the stored partners those of the list. One bad entry refuses the whole list, so call it in a transaction. */
export function syncWorkspaces(
  connection: Connection,
  workspaces: readonly WorkspaceCacheWorkspace[],
  deliveryRoot: string,
): void {
  const now = Date.now()
  // Finds the row only if it is active and nothing in it would change. The icon is compared with
  // IS because = is never true for NULL, so partners without an icon would always look changed.
  const isKnown = connection.prepare(
    `SELECT 1 FROM workspaces
     WHERE id = @id AND workspace_kind = 'business' AND status = 'active' AND name = @name AND root_path = @rootPath
       AND owner_dir = @ownerDir AND icon_url IS @iconUrl`,
  )
  // On a conflict created_at and the remote debug port are not touched, so a returning partner
  // keeps both, while deleted_at is cleared.
  const upsert = connection.prepare(
    `INSERT INTO workspaces (id, business_code, name, slug, status, created_at, updated_at, deleted_at, workspace_kind,
                             root_path, owner_dir, icon_url)
     VALUES (@id, @id, @name, @slug, 'active', @now, @now, NULL, 'business', @rootPath, @ownerDir, @iconUrl)
     ON CONFLICT (id) DO UPDATE SET
       business_code = excluded.business_code, name = excluded.name, slug = excluded.slug, status = excluded.status,
       updated_at = excluded.updated_at, deleted_at = NULL, workspace_kind = excluded.workspace_kind,
       root_path = excluded.root_path, owner_dir = excluded.owner_dir, icon_url = excluded.icon_url`,
  )
  const addSettings = connection.prepare(
    'INSERT INTO workspace_settings (workspace_id, updated_at) VALUES (?, ?) ON CONFLICT DO NOTHING',
  )
  const listedIds = workspaces.map(({ wkpCode, wkpName, wkpIcon, ownerDir }) => {
    const id = requireFilledText('wkpCode', wkpCode)
    const rootPath = resolveWorkspaceRoot(id, ownerDir, deliveryRoot)
    const partner = { id, name: requireFilledText('wkpName', wkpName), rootPath, ownerDir, iconUrl: wkpIcon ?? null }
    // A partner marked deleted fails the status test above, so it goes through the upsert and
    // becomes active again even if its data is the same.
    if (isKnown.get(partner)) return id
    // Must run before the upsert. Earlier entries are already stored, so a second partner of the
    // same list with the same folder is caught here too.
    freeFolder(connection, rootPath, id, now)
    upsert.run({ ...partner, slug: businessSlug(connection, id), now })
    addSettings.run(id, now)
    return id
  })
  // Entries skipped as known were not written, so this gives them the time of this sync as well.
  connection
    .prepare("UPDATE workspaces SET updated_at = ? WHERE workspace_kind = 'business' AND status = 'active'")
    .run(now)
  // The ids travel as one JSON parameter, so the list may have any length. An empty list becomes
  // [] and deletes all partners. Those deleted earlier are left out and keep their first
  // deleted_at.
  connection
    .prepare(
      `UPDATE workspaces SET status = 'deleted', deleted_at = @now, updated_at = @now
       WHERE workspace_kind = 'business' AND status <> 'deleted' AND id NOT IN (SELECT value FROM json_each(@listedIds))`,
    )
    .run({ now, listedIds: JSON.stringify(listedIds) })
  noteSyncCompleted(connection, 'business_workspace')
}

/** Names the partners' folders anew and lets all partners count as changed. Call it in a transaction. */
export function rebaseWorkspaceRoots(connection: Connection, deliveryRoot: string): void {
  const update = connection.prepare('UPDATE workspaces SET root_path = ?, updated_at = ? WHERE id = ?')
  const partners = connection
    .prepare<[], { id: string; ownerDir: string | null }>(
      `SELECT id, owner_dir AS ownerDir FROM workspaces WHERE workspace_kind = 'business' AND status <> 'deleted'`,
    )
    .all()
  // The folder is worked out from the stored owner directory by the same rule as in a sync. A
  // partner without one throws and ends the whole run.
  for (const { id, ownerDir } of partners) update.run(resolveWorkspaceRoot(id, ownerDir, deliveryRoot), Date.now(), id)
}

function resolveWorkspaceRoot(id: string, ownerDir: string | null, deliveryRoot: string): string {
  const rootPath = resolveUserVisibleWorkspacePath(ownerDir ?? '', deliveryRoot)
  if (!rootPath) throw new Error(`Workspace ${id} is missing ownerDir`)
  return rootPath
}

/** A partner takes its folder over from a local workspace, whose conversations stay; from another partner never. */
function freeFolder(connection: Connection, rootPath: string, id: string, now: number): void {
  // The partner's own row is excluded, so an update does not collide with itself. Deleted
  // workspaces no longer hold their folder.
  const holder = connection
    .prepare<[string, string], { id: string; kind: string }>(
      `SELECT id, workspace_kind AS kind FROM workspaces WHERE root_path = ? AND id <> ? AND status <> 'deleted'`,
    )
    .get(rootPath, id)
  if (!holder) return
  if (holder.kind !== 'local') throw new Error(`Workspace rootPath collision: ${rootPath}`)
  connection
    .prepare("UPDATE workspaces SET status = 'deleted', deleted_at = @now, updated_at = @now WHERE id = @id")
    .run({ now, id: holder.id })
}

/** Slugs are unique over all workspaces ever. */
function businessSlug(connection: Connection, id: string): string {
  // For example "a b/c" becomes business-a-b-c, and so does "a-b-c". Whichever comes second gets
  // ten characters of the hash of its id appended. The hash depends on the id alone, so a repeated
  // sync gives the same suffix.
  const slug = `business-${id.replace(/[^A-Za-z0-9_-]/g, '-').replace(/-+/g, '-')}`
  const isTaken = connection.prepare('SELECT 1 FROM workspaces WHERE slug = ? AND id <> ?').get(slug, id)
  return isTaken ? `${slug}-${sha256(id).slice(0, 10)}` : slug
}

/**
 * Checks at run time what the types only promise about data from the cloud. The error names the
 * field and ends the whole sync.
 */
export function requireFilledText(field: string, value: unknown): string {
  const text = textOrNull(value)
  if (text === null) throw new Error(`${field} must be a non-empty string`)
  return text
}

/**
 * Writes a key such as business_workspace_sync_completed. A repeat only renews its time, so the
 * key tells a list that was empty from one that never came.
 */
export function noteSyncCompleted(connection: Connection, list: 'business_workspace' | 'business_app_instance'): void {
  connection
    .prepare(
      `INSERT INTO app_meta (key, value_json, updated_at) VALUES (?, 'true', ?)
       ON CONFLICT (key) DO UPDATE SET value_json = excluded.value_json, updated_at = excluded.updated_at`,
    )
    .run(`${list}_sync_completed`, Date.now())
}
