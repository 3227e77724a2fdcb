/*
 * Reads which partner has which app and groups such entries by partner. Both queries leave out
 * deleted workspaces and those that are not of the business kind. The full one joins the apps for
 * their names and manifests, the short one spares that cost where the codes are enough.
 */
import type { BusinessAppInstance } from '../../../common/apps/workspace-apps'
import type { Connection } from '../../store/database-runtime'

/** Says which app a partner has, and nothing about the app. */
export type InstalledApp = Pick<BusinessAppInstance, 'wkpCode' | 'appCode'>

/** The apps of all present partners, or of one. For all of them, these are megabytes of manifests. */
export function readAppInstances(connection: Connection, wkpCode?: string): BusinessAppInstance[] {
  // The extra condition and the argument list depend on the same test, since the number of
  // placeholders must equal the number of arguments. The latest entries come first, and the codes
  // decide between equal times.
  return connection
    .prepare<string[], Omit<BusinessAppInstance, 'updatedAt'> & { updatedAt: number }>(
      `SELECT i.app_id AS appCode, i.workspace_id AS wkpCode, w.name AS wkpName, a.name AS appName,
              a.icon_url AS appIcon, a.version AS appVersion, i.source, a.manifest_json AS manifest,
              i.updated_at AS updatedAt
       FROM app_instances i JOIN apps a ON a.id = i.app_id JOIN workspaces w ON w.id = i.workspace_id
       WHERE w.workspace_kind = 'business' AND w.status <> 'deleted' ${wkpCode === undefined ? '' : 'AND w.id = ?'}
       ORDER BY i.updated_at DESC, i.workspace_id, i.app_id`,
    )
    .all(...(wkpCode === undefined ? [] : [wkpCode]))
    .map(row => ({ ...row, updatedAt: new Date(row.updatedAt).toISOString() }))
}

export const readInstalledApps = (connection: Connection): InstalledApp[] =>
  connection
    .prepare<[], InstalledApp>(
      `SELECT i.workspace_id AS wkpCode, i.app_id AS appCode
       FROM app_instances i JOIN workspaces w ON w.id = i.workspace_id
       WHERE w.workspace_kind = 'business' AND w.status <> 'deleted'`,
    )
    .all()

/**
 * Entries keep their order within a group, so a sorted list gives sorted groups. A partner without
 * apps has no key.
 */
export function groupByWorkspace<A extends { wkpCode: string }>(apps: readonly A[]): Map<string, A[]> {
  const groups = new Map<string, A[]>()
  for (const app of apps) {
    const group = groups.get(app.wkpCode)
    if (group) group.push(app)
    else groups.set(app.wkpCode, [app])
  }
  return groups
}
