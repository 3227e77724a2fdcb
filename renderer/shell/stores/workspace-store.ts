import type { CloudAppRow } from '../../../common/cloud/apps'
import { errorText } from '../../../common/error-text'
import { workspaceFolders } from '../../../common/ipc/channels/system'
import { call } from '../bridge/call'
import { getAllAppList } from '../cloud/apps'
import { attachApps, listAppInstances, type WorkspaceAppInstance, type WorkspaceItem } from '../cloud/partner-records'
import { getAllWorkspaceList } from '../cloud/partners'
import { syncAppSchemas } from './app-schemas'
import { buildCacheRows } from './cache-rows'
import { PageStore } from './page-store'

export type { WorkspaceAppInstance, WorkspaceItem } from '../cloud/partner-records'

const DEFAULT_MAX_AGE = 60_000

export interface WorkSpaceState {
  workspaceItems: WorkspaceItem[]
  appItems: CloudAppRow[]
  /** The first load is running. The lists stay visible during later ones. */
  loading: boolean
  refreshing: boolean
  /** Whether a load has ever succeeded. */
  initialized: boolean
  /** The cloud's lists have changed since they were read. */
  dirty: boolean
  /** Milliseconds; 0 for never. */
  lastFetchedAt: number
  errorMessage: string
  /** Why the main process could not store the last list of partners. It knows no others. */
  notStored: string
}

/** The user's partners and apps, as the cloud lists them. */
export class WorkSpaceStore extends PageStore<WorkSpaceState> {
  private running?: Promise<void>

  constructor() {
    super({
      workspaceItems: [],
      appItems: [],
      loading: false,
      refreshing: false,
      initialized: false,
      dirty: true,
      lastFetchedAt: 0,
      errorMessage: '',
      notStored: '',
    })
  }

  /** For selects. A new list at each look: make it in the view from the picked `workspaceItems`. */
  get workspaceOptions() {
    return this.state.workspaceItems.map(({ wkpCode, wkpName }) => ({ value: wkpCode, label: wkpName }))
  }

  /** For pickers; the same holds. */
  get workspaceSelectItems() {
    return this.state.workspaceItems.map(({ wkpCode, wkpName, ownerDir }) => ({ wkpCode, wkpName, ownerDir }))
  }

  bootstrap() {
    return this.ensureFresh(true)
  }

  /** Loads unless the lists are fresh. A load that is running is joined, also by a forced call. */
  async ensureFresh(force = false, maxAge = DEFAULT_MAX_AGE) {
    const { initialized, dirty, lastFetchedAt } = this.state
    if (!force && initialized && !dirty && Date.now() - lastFetchedAt <= maxAge) return
    this.running ??= this.load().finally(() => {
      this.running = undefined
    })
    await this.running
  }

  markDirty() {
    this.set(next => {
      next.dirty = true
    })
  }

  /** After each change that a page makes in the cloud. */
  invalidateAndRefresh() {
    this.markDirty()
    return this.ensureFresh(true)
  }

  private async load() {
    const wasDirty = this.state.dirty
    this.set(next => {
      next[next.initialized ? 'refreshing' : 'loading'] = true
      next.errorMessage = ''
      // A mark that is set from now on concerns what this load may have missed.
      next.dirty = false
    })
    try {
      const [partners, apps] = await Promise.all([getAllWorkspaceList(), getAllAppList()])
      const instances = listAppInstances(apps)
      this.set(next => {
        next.workspaceItems = attachApps(partners, instances)
        next.appItems = apps
        next.initialized = true
        next.lastFetchedAt = Date.now()
      })
      const notStored = await remember(partners, instances)
      this.set(next => {
        next.notStored = notStored
      })
      if (apps.length > 0) syncAppSchemas(apps).catch(error => console.error('Sync app schemas error:', error))
    } catch (error) {
      this.set(next => {
        next.dirty ||= wasDirty
        next.errorMessage = error instanceof Error ? error.message : '加载工作区数据失败'
      })
      throw error
    } finally {
      this.set(next => {
        next.loading = false
        next.refreshing = false
      })
    }
  }
}

/**
 * Both lists are complete: whatever is missing counts as deleted. Apps follow their partners. Answers why the partners
 * could not be stored.
 */
async function remember(partners: readonly WorkspaceItem[], boundApps: readonly WorkspaceAppInstance[]) {
  const { workspaces, appInstances, leftOut } = buildCacheRows(partners, boundApps)
  if (leftOut.length > 0) console.warn('Left out of the partner cache:', leftOut)
  const syncs = [
    call(workspaceFolders.syncWorkspaces, { workspaces }),
    call(workspaceFolders.syncAppInstances, { appInstances }),
  ]
  const faults = (await Promise.allSettled(syncs)).map(sync =>
    sync.status === 'rejected' ? errorText(sync.reason) : sync.value.success ? '' : sync.value.error,
  )
  for (const fault of faults) if (fault) console.error('Sync partner cache error:', fault)
  return faults[0] ?? ''
}

export const workSpaceStore = new WorkSpaceStore()
