import type { WorkspaceAppChanges, WorkspaceCacheAppInstance } from '../../../common/apps/workspace-apps'
import type { Connection, DatabaseRuntime } from '../../store/database-runtime'
import { markAppToolsetsStale } from '../../store/stale-app-toolsets'
import { timeSlices } from '../../store/time-slices'
import { type AppListDifference, type AppRow, findAppListDifference } from './app-list-difference'
import { noteSyncCompleted } from './workspace-sync'

const STALE_REASON = 'workspace-app-bindings-changed'

/**
 * Makes the apps of all partners those of the list, marks the sessions of each partner whose apps changed, and tells
 * the changes. One bad entry refuses the whole list.
 */
export async function syncAppInstances(
  database: DatabaseRuntime,
  instances: readonly WorkspaceCacheAppInstance[],
): Promise<WorkspaceAppChanges> {
  const pause = timeSlices()
  const difference = await findAppListDifference(database, instances, pause)
  // Nobody sees an app that no partner has yet, so the first list of an account need not be stored in one go.
  for (const app of difference.newApps) {
    database.transaction(connection => storeApps(connection, [app]))
    await pause()
  }
  database.transaction(connection => storeDifference(connection, difference))
  return difference.changes
}

function storeApps(connection: Connection, apps: readonly AppRow[]): void {
  const upsert = connection.prepare(
    `INSERT INTO apps (id, name, version, source, manifest_json, icon_url, created_at, updated_at)
     VALUES (@id, @name, @version, @source, @manifest, @iconUrl, @now, @now)
     ON CONFLICT (id) DO UPDATE SET
       name = excluded.name, version = excluded.version, source = excluded.source,
       manifest_json = excluded.manifest_json, icon_url = excluded.icon_url, updated_at = excluded.updated_at`,
  )
  for (const app of apps) upsert.run({ ...app, now: Date.now() })
}

function storeDifference(
  connection: Connection,
  { changedApps, partners, changedIds }: Omit<AppListDifference, 'newApps'>,
): void {
  const now = Date.now()
  storeApps(connection, changedApps)
  const removeBindings = connection.prepare('DELETE FROM workspace_app_bindings WHERE workspace_id = ?')
  const removeInstances = connection.prepare('DELETE FROM app_instances WHERE workspace_id = ?')
  const insertInstance = connection.prepare(
    `INSERT INTO app_instances (id, app_id, workspace_id, source, created_at, updated_at)
     VALUES (@id, @appId, @workspaceId, @source, @now, @now)`,
  )
  const insertBinding = connection.prepare(
    `INSERT INTO workspace_app_bindings (workspace_id, app_id, capability_revision, created_at, updated_at)
     VALUES (@workspaceId, @appId, @revision, @now, @now)`,
  )
  for (const { workspaceId, sources, revision } of partners) {
    removeBindings.run(workspaceId)
    removeInstances.run(workspaceId)
    for (const [appId, source] of sources) {
      insertInstance.run({ id: `${workspaceId}:${appId}`, appId, workspaceId, source, now })
      insertBinding.run({ workspaceId, appId, revision, now })
    }
  }
  // Lists are in the order of these times, so an app that was only confirmed gets the new one, too.
  connection
    .prepare(
      `UPDATE app_instances SET updated_at = ?
       WHERE workspace_id IN (SELECT id FROM workspaces WHERE workspace_kind = 'business')`,
    )
    .run(now)
  markSessionsStale(connection, changedIds, now)
  noteSyncCompleted(connection, 'business_app_instance')
}

function markSessionsStale(connection: Connection, workspaceIds: readonly string[], now: number): void {
  const ofWorkspaces = 'workspace_id IN (SELECT value FROM json_each(@ids)) AND deleted_at IS NULL'
  const input = { ids: JSON.stringify(workspaceIds), reason: STALE_REASON, staleAt: now }
  markAppToolsetsStale(connection, ofWorkspaces, input)
}
