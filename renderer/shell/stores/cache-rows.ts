import type { WorkspaceCacheAppInstance, WorkspaceCacheWorkspace } from '../../../common/apps/workspace-apps'
import { workspaceFolderName } from '../../../common/apps/workspace-folder'
import type { WorkspaceAppInstance, WorkspaceItem } from '../cloud/partner-records'
import { normalizeOptionalJson, normalizeOptionalText, readNumber, readString } from '../cloud/read-fields'

export interface CacheRows {
  workspaces: WorkspaceCacheWorkspace[]
  appInstances: WorkspaceCacheAppInstance[]
  /** Codes of partners that no conversation can use, and "partner|app" of such bindings. */
  leftOut: string[]
}

/**
 * What the main process remembers of the cloud's lists. It refuses a whole list for one bad entry, and then no new
 * partner could chat and no app run, so only entries that it takes are handed over.
 */
export function buildCacheRows(
  partners: readonly WorkspaceItem[],
  boundApps: readonly WorkspaceAppInstance[],
): CacheRows {
  const leftOut: string[] = []
  const workspaces = new Map<string, WorkspaceCacheWorkspace>()
  const folders = new Set<string>()
  for (const { wkpCode, wkpName, wkpIcon, ownerDir = '' } of partners) {
    const folder = workspaceFolderName(ownerDir)
    if (wkpCode && folder && !folders.has(folder)) {
      folders.add(folder)
      workspaces.set(wkpCode, { wkpCode, wkpName, wkpIcon: wkpIcon ?? null, ownerDir })
    } else if (!workspaces.has(wkpCode)) leftOut.push(wkpCode)
  }

  const appInstances = new Map<string, WorkspaceCacheAppInstance>()
  // A partner's own list doesn't tell who has made an app. An own one may upload files, so it counts as a stranger's.
  const ownLists = partners.flatMap(({ appInstanceList }) => appInstanceList.map(app => ({ ...app, source: 1 })))
  for (const app of boundApps.length > 0 ? boundApps : ownLists) {
    const appCode = normalizeOptionalText(app.appCode)
    const pair = `${app.wkpCode}|${appCode ?? ''}`
    if (!appCode || !workspaces.has(app.wkpCode)) leftOut.push(pair)
    else if (!appInstances.has(pair)) appInstances.set(pair, toRow(app, appCode))
  }
  return { workspaces: [...workspaces.values()], appInstances: [...appInstances.values()], leftOut }
}

const toRow = (app: WorkspaceAppInstance, appCode: string): WorkspaceCacheAppInstance => ({
  appCode,
  wkpCode: app.wkpCode,
  appName: normalizeOptionalText(app.appName) ?? appCode,
  appIcon: readString(app.appIcon) ?? null,
  appVersion: readString(app.appVersion) ?? null,
  source: readNumber(app.source) ?? 0,
  manifest: normalizeOptionalJson(app.manifest) ?? null,
})
