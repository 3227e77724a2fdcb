import type { WorkspaceAppCapability } from '../../../common/apps/workspace-apps'
import type { AppManifestService } from '../../apps/bridge/app-manifest-service'
import type { WorkspaceBridgeService } from '../../apps/bridge/workspace-bridge-service'
import { appToolsetRevision } from '../../apps/workspaces/toolset-revision'
import { rankEntries } from './app-score'
import { type AppCatalogEntry, buildEntry } from './catalog-entry'

const CATALOG_CACHE_TTL_MS = 30_000

/** The apps of each partner for agents. What their manifests say is cached, what they are doing never. */
export class AppCatalogService {
  private readonly cache = new Map<string, { signature: string; expiresAt: number; entries: AppCatalogEntry[] }>()

  constructor(
    private readonly bridge: Pick<WorkspaceBridgeService, 'getWorkspaceDetail'>,
    private readonly manifests: Pick<AppManifestService, 'getAppManifest'>,
  ) {}

  /** Those without a valid manifest too. */
  listEntries(wkpCode: string): AppCatalogEntry[] {
    const apps = this.appsOf(wkpCode)
    if (apps.length === 0) return []
    const signature = JSON.stringify(
      apps.map(app => [app.appCode, app.appName, app.appVersion, app.source, app.manifest, app.updatedAt]),
    )
    let cached = this.cache.get(wkpCode)
    if (cached?.signature !== signature || cached.expiresAt <= Date.now()) {
      const entries = apps.map(app => buildEntry(app, this.manifestOf(app.appCode)))
      cached = { signature, expiresAt: Date.now() + CATALOG_CACHE_TTL_MS, entries }
      this.cache.set(wkpCode, cached)
    }
    return cached.entries.map((entry, place) => ({ ...entry, app: apps[place] ?? entry.app }))
  }

  /** The callable apps that fit a goal or keyword, the best first. */
  search(wkpCode: string, text: string): AppCatalogEntry[] {
    const callable = this.listEntries(wkpCode).filter(({ manifestValidation }) => manifestValidation.valid)
    return rankEntries(callable, text)
  }

  getEntry(wkpCode: string, appCode: string): AppCatalogEntry | null {
    return this.listEntries(wkpCode).find(entry => entry.appCode === appCode) ?? null
  }

  /**
   * From the apps as they are stored, like the revision that a sync announces. The entries' manifests are normalised,
   * and would give another one for older and unreadable manifests.
   */
  getWorkspaceRevision(wkpCode: string): string {
    return appToolsetRevision(this.appsOf(wkpCode))
  }

  /** Without a code, that of all partners. */
  clearCache(wkpCode?: string): void {
    if (wkpCode) this.cache.delete(wkpCode)
    else this.cache.clear()
  }

  private appsOf(wkpCode: string): WorkspaceAppCapability[] {
    return this.bridge.getWorkspaceDetail(wkpCode)?.apps ?? []
  }

  private manifestOf(appCode: string): Record<string, unknown> | null {
    const found = this.manifests.getAppManifest(appCode)
    return found.success ? found.data.manifest : null
  }
}
