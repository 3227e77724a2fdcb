import type { WorkspaceAppChanges, WorkspaceCacheAppInstance } from '../../../common/apps/workspace-apps'
import type { Connection } from '../../store/database-runtime'
import { groupByWorkspace, readAppInstances } from './app-instance-rows'
import { appToolsetRevision, diffAppRevisions } from './toolset-revision'
import { noteSyncCompleted, requireFilledText } from './workspace-sync'

const STALE_REASON = 'workspace-app-bindings-changed'

/**
 * Makes the apps of all partners those of the list, marks the sessions of each partner whose apps changed, and tells
 * the changes. One bad entry refuses the whole list, so call it in a transaction.
 */
export function syncAppInstances(
  connection: Connection,
  instances: readonly WorkspaceCacheAppInstance[],
): WorkspaceAppChanges {
  const now = Date.now()
  const oldApps = groupByWorkspace(readAppInstances(connection))
  const oldRevisions = readBoundRevisions(connection)
  storeInstances(connection, instances, now)
  // Read back, since partners with the same app share its row: what counts is what agents will see.
  const newApps = groupByWorkspace(readAppInstances(connection))
  const bind = connection.prepare(
    `INSERT INTO workspace_app_bindings (workspace_id, app_id, capability_revision, created_at, updated_at)
     SELECT workspace_id, app_id, @revision, @now, @now FROM app_instances WHERE workspace_id = @workspaceId`,
  )
  for (const [workspaceId, apps] of newApps) bind.run({ workspaceId, revision: appToolsetRevision(apps), now })

  const changedIds = changedKeys(oldRevisions, readBoundRevisions(connection))
  markSessionsStale(connection, changedIds, now)
  noteSyncCompleted(connection, 'business_app_instance')
  const changes = changedIds.map(id => [id, diffAppRevisions(oldApps.get(id) ?? [], newApps.get(id) ?? [])] as const)
  return Object.fromEntries(changes.filter(([, change]) => change.oldRevision !== change.newRevision))
}

function storeInstances(connection: Connection, instances: readonly WorkspaceCacheAppInstance[], now: number): void {
  const ofPartners = "workspace_id IN (SELECT id FROM workspaces WHERE workspace_kind = 'business')"
  connection.prepare(`DELETE FROM workspace_app_bindings WHERE ${ofPartners}`).run()
  connection.prepare(`DELETE FROM app_instances WHERE ${ofPartners}`).run()
  const findWorkspace = connection.prepare(
    "SELECT 1 FROM workspaces WHERE id = ? AND workspace_kind = 'business' AND status <> 'deleted'",
  )
  const upsertApp = connection.prepare(
    `INSERT INTO apps (id, name, version, source, manifest_json, icon_url, created_at, updated_at)
     VALUES (@id, @name, @version, @source, @manifest, @iconUrl, @now, @now)
     ON CONFLICT (id) DO UPDATE SET
       name = excluded.name, version = excluded.version, source = excluded.source,
       manifest_json = excluded.manifest_json, icon_url = excluded.icon_url, updated_at = excluded.updated_at`,
  )
  const insertInstance = connection.prepare(
    `INSERT INTO app_instances (id, app_id, workspace_id, source, created_at, updated_at)
     VALUES (@id, @appId, @workspaceId, @source, @now, @now)`,
  )
  for (const { appCode, wkpCode, appName, appVersion, appIcon, source, manifest } of instances) {
    const appId = requireFilledText('appCode', appCode)
    const workspaceId = requireFilledText('wkpCode', wkpCode)
    if (!findWorkspace.get(workspaceId)) {
      throw new Error(`APP instance references unknown business workspace: ${workspaceId}`)
    }
    upsertApp.run({
      id: appId,
      name: requireFilledText('appName', appName),
      version: appVersion ?? null,
      source: source === 1 ? 'store' : 'local',
      manifest: manifestText(appId, manifest),
      iconUrl: appIcon ?? null,
      now,
    })
    insertInstance.run({ id: `${workspaceId}:${appId}`, appId, workspaceId, source, now })
  }
}

function manifestText(appId: string, manifest: unknown): string | null {
  if (manifest === null || manifest === undefined) return null
  if (typeof manifest !== 'string') throw new Error(`APP manifest ${appId} must be a string, null, or undefined`)
  const text = manifest.trim()
  if (!text) return null
  try {
    JSON.parse(text)
  } catch (cause) {
    const reason = cause instanceof Error ? cause.message : cause
    throw new Error(`APP manifest ${appId} must be valid JSON: ${reason}`, { cause })
  }
  return text
}

/** By workspace, the revision of its apps that all its bindings carry. */
const readBoundRevisions = (connection: Connection): Map<string, string> =>
  new Map(
    connection
      .prepare<[], [string, string]>('SELECT DISTINCT workspace_id, capability_revision FROM workspace_app_bindings')
      .raw()
      .all() as [string, string][],
  )

const changedKeys = (before: ReadonlyMap<string, string>, after: ReadonlyMap<string, string>): string[] =>
  [...new Set([...before.keys(), ...after.keys()])].filter(key => before.get(key) !== after.get(key))

function markSessionsStale(connection: Connection, workspaceIds: readonly string[], now: number): void {
  const ofWorkspaces = 'workspace_id IN (SELECT value FROM json_each(@ids)) AND deleted_at IS NULL'
  const input = { ids: JSON.stringify(workspaceIds), reason: STALE_REASON, now }
  connection
    .prepare(
      `UPDATE sessions SET app_toolset_stale = 1, app_toolset_stale_reason = @reason, app_toolset_stale_at = @now
       WHERE ${ofWorkspaces}`,
    )
    .run(input)
  connection
    .prepare(
      `UPDATE session_tool_snapshots SET stale = 1, stale_reason = @reason, updated_at = @now
       WHERE stale = 0 AND session_id IN (SELECT id FROM sessions WHERE ${ofWorkspaces})`,
    )
    .run(input)
}
