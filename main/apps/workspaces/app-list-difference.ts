/*
 * Compares a freshly listed set of app instances with the database and reports the difference,
 * writing nothing itself. A first pass checks the entries, groups them by partner and compares
 * their apps with the stored rows. A second pass walks the listed partners together with those
 * that have apps installed, and diffs the apps of a partner where something differs. The first
 * error ends the whole comparison, so a caller gets a complete difference or none.
 */
import { isDeepStrictEqual } from 'node:util'
import type { WorkspaceAppChanges, WorkspaceCacheAppInstance } from '../../../common/apps/workspace-apps'
import type { Connection, DatabaseRuntime } from '../../store/database-runtime'
import { readAppInstances } from './app-instance-rows'
import { diffAppRevisions } from './toolset-revision'
import { requireFilledText } from './workspace-sync'

/** An app as stored. All partners that have it share the row. */
export interface AppRow {
  id: string
  name: string
  version: string | null
  source: 'store' | 'local'
  manifest: string | null
  iconUrl: string | null
}

/** The apps of a partner, each with the cloud's code for where it came from. */
type Sources = Map<string, number>

/** What a new list of apps changes. */
export interface AppListDifference {
  newApps: AppRow[]
  changedApps: AppRow[]
  /** The partners whose apps are not the stored ones, with all of their apps. */
  partners: { workspaceId: string; sources: Sources; revision: string }[]
  /** Those whose agents find other apps than before. */
  changedIds: string[]
  /**
   * Keyed by partner id, and only where the revision itself moved. A partner can be in `partners`
   * and not here: revisions leave out `source`, so an app that merely went from 0 to 1 doesn't
   * count.
   */
  changes: WorkspaceAppChanges
}

interface ComparedApp {
  row: AppRow
  isNew: boolean
  /**
   * Also true for a new app, which is why `changedApps` asks for `!isNew` as well.
   */
  isChanged: boolean
  /** Another name, version or manifest changes what agents find. */
  isRevised: boolean
}

/** Fails when any entry is bad. Such a list can hold megabytes, so it is read in small steps. */
export async function findAppListDifference(
  database: DatabaseRuntime,
  instances: readonly WorkspaceCacheAppInstance[],
  pause: () => Promise<void>,
): Promise<AppListDifference> {
  const partnerIds = database.read(readPartnerIds)
  const listed = new Map<string, Sources>()
  // The last entry of an app decides for all partners that have it.
  const apps = new Map<string, ComparedApp>()
  for (const instance of instances) {
    const appId = requireFilledText('appCode', instance.appCode)
    const workspaceId = requireFilledText('wkpCode', instance.wkpCode)
    if (!partnerIds.has(workspaceId)) {
      throw new Error(`APP instance references unknown business workspace: ${workspaceId}`)
    }
    const sources: Sources = listed.get(workspaceId) ?? new Map()
    if (sources.has(appId)) throw new Error(`APP instance is listed twice: ${workspaceId}:${appId}`)
    // The code is kept per partner, while the shared row takes the source of the last entry. With
    // 1 for W1 and then 0 for W2, the row says 'local' but the maps still hold 1 and 0.
    listed.set(workspaceId, sources.set(appId, instance.source))
    // Runs even for an entry that a later one replaces, so a bad name or manifest fails the list
    // in either case.
    apps.set(
      appId,
      database.read(connection => compareApp(instance, appId, findApp(connection, appId))),
    )
    await pause()
  }

  const compared = [...apps.values()]
  const difference: AppListDifference = {
    newApps: compared.filter(app => app.isNew).map(app => app.row),
    changedApps: compared.filter(app => app.isChanged && !app.isNew).map(app => app.row),
    partners: [],
    changedIds: [],
    changes: {},
  }
  const installed = database.read(readInstalled)
  // A partner found only in `installed` has lost all its apps. An empty list therefore takes every
  // installed partner through the loop with an empty map.
  for (const workspaceId of new Set([...installed.keys(), ...listed.keys()])) {
    const before = installed.get(workspaceId)
    const sources: Sources = listed.get(workspaceId) ?? new Map()
    const ofPartner = [...sources.keys()].flatMap(appId => apps.get(appId) ?? [])
    // The order of the apps doesn't matter when maps are compared. A new icon alone reaches
    // `changedApps`, but the partner is skipped here.
    if (isDeepStrictEqual(before?.sources, sources) && !ofPartner.some(app => app.isRevised)) continue

    const newApps = ofPartner.map(({ row }) => ({
      appCode: row.id,
      wkpCode: workspaceId,
      appName: row.name,
      appVersion: row.version,
      manifest: row.manifest,
    }))
    const oldApps = database.read(connection => readAppInstances(connection, workspaceId))
    const change = diffAppRevisions(oldApps, newApps)
    const revision = change.newRevision
    difference.partners.push({ workspaceId, sources, revision })
    // Having no apps counts as having no revision, although diffAppRevisions gives a hash for an
    // empty list too. A partner that lost its last app is thus always among the changed ones.
    if (before?.revision !== (sources.size > 0 ? revision : undefined)) difference.changedIds.push(workspaceId)
    if (change.oldRevision !== revision) difference.changes[workspaceId] = change
    await pause()
  }
  return difference
}

const readPartnerIds = (connection: Connection): Set<string> =>
  new Set(
    connection
      .prepare<[], string>("SELECT id FROM workspaces WHERE workspace_kind = 'business' AND status <> 'deleted'")
      .pluck()
      .all(),
  )

const findApp = (connection: Connection, appId: string): AppRow | undefined =>
  connection
    .prepare<[string], AppRow>(
      'SELECT id, name, version, source, manifest_json AS manifest, icon_url AS iconUrl FROM apps WHERE id = ?',
    )
    .get(appId)

/** What each partner has, also those that are gone, with the revision that its bindings carry. */
function readInstalled(connection: Connection): Map<string, { sources: Sources; revision: string }> {
  // An instance without a binding drops out of this join. If the cloud still lists the app, the
  // maps differ and the partner is reported.
  const rows = connection
    .prepare<[], { workspaceId: string; appId: string; source: number; revision: string }>(
      `SELECT i.workspace_id AS workspaceId, i.app_id AS appId, i.source, b.capability_revision AS revision
       FROM app_instances i
       JOIN workspaces w ON w.id = i.workspace_id AND w.workspace_kind = 'business'
       JOIN workspace_app_bindings b ON b.workspace_id = i.workspace_id AND b.app_id = i.app_id`,
    )
    .all()
  const installed: ReturnType<typeof readInstalled> = new Map()
  for (const { workspaceId, appId, source, revision } of rows) {
    const sources: Sources = installed.get(workspaceId)?.sources ?? new Map()
    installed.set(workspaceId, { sources: sources.set(appId, source), revision })
  }
  return installed
}

function compareApp(
  { appName, appVersion, appIcon, source, manifest }: WorkspaceCacheAppInstance,
  id: string,
  stored: AppRow | undefined,
): ComparedApp {
  const row: AppRow = {
    id,
    name: requireFilledText('appName', appName),
    version: appVersion ?? null,
    source: source === 1 ? 'store' : 'local',
    manifest: manifestText(id, manifest, stored),
    iconUrl: appIcon ?? null,
  }
  // Without a stored row the name already differs from undefined, so a new app is revised and
  // `stored.version` is never reached.
  const isRevised = row.name !== stored?.name || row.version !== stored.version || row.manifest !== stored.manifest
  const isChanged = isRevised || row.source !== stored.source || row.iconUrl !== stored.iconUrl
  return { row, isNew: !stored, isChanged, isRevised }
}

/**
 * Text is trimmed but not reformatted. Going from `{"a":1}` to `{"a": 1}` counts as revised, yet
 * diffAppRevisions parses both and arrives at the same revision.
 */
function manifestText(appId: string, manifest: unknown, stored: AppRow | undefined): string | null {
  if (manifest === null || manifest === undefined) return null
  if (typeof manifest !== 'string') throw new Error(`APP manifest ${appId} must be a string, null, or undefined`)
  const text = manifest.trim()
  // What is stored was checked before.
  if (!text || text === stored?.manifest) return text || null
  try {
    JSON.parse(text)
  } catch (cause) {
    const reason = cause instanceof Error ? cause.message : cause
    throw new Error(`APP manifest ${appId} must be valid JSON: ${reason}`, { cause })
  }
  return text
}
