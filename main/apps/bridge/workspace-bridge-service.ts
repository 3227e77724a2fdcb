import type { RunLogQuery } from '../../../common/apps/run-log'
import type { RunQueueItem } from '../../../common/apps/run-queue'
import type {
  AppManifestDetail,
  RunningAppInstance,
  WorkspaceAppCapability,
  WorkspaceBridgeDetail,
  WorkspaceBridgeSnapshot,
  WorkspaceBridgeSummary,
  WorkspaceRunStatus,
} from '../../../common/apps/workspace-apps'
import type { ExecutionService } from '../queue/execution-service'
import type { RunLogService } from '../run-logs/run-log-service'
import type { WorkspaceCacheRepository } from '../workspaces/workspace-cache-repository'
import { resolveUserVisibleWorkspacePath } from '../workspaces/workspace-paths'
import type { AppManifestService } from './app-manifest-service'
import { searchApps } from './app-search'
import { type RunningApps, WorkspaceReadModel } from './read-model'

export interface WorkspaceBridgeParts {
  cache: WorkspaceCacheRepository
  execution: Pick<ExecutionService, 'getAllQueues'>
  runLogs: RunLogService
  manifests: AppManifestService
  /** Where the user finds the folders of the partners. */
  deliveryRoot: string
  /** Absent as long as nothing can run apps. */
  runningApps?: RunningApps
}

export interface WorkspaceFolder {
  wkpCode: string
  folder: string | null
}

/** The one place where the rest of the program sees the user's digital partners, their apps and the runs of these. */
export class WorkspaceBridgeService {
  private readonly model: WorkspaceReadModel

  constructor(private readonly parts: WorkspaceBridgeParts) {
    this.model = new WorkspaceReadModel(parts.cache, parts.execution, parts.runningApps)
  }

  listWorkspaces(): WorkspaceBridgeSummary[] {
    return this.model.listSummaries()
  }

  getWorkspaceDetail(wkpCode: string): WorkspaceBridgeDetail | null {
    return this.model.findDetail(wkpCode)
  }

  getAppCapability(wkpCode: string, appCode: string): WorkspaceAppCapability | null {
    return this.model.findDetail(wkpCode)?.apps.find(app => app.appCode === appCode) ?? null
  }

  getWorkspaceStatus(wkpCode: string): WorkspaceRunStatus | null {
    return this.model.findStatus(wkpCode)
  }

  getSnapshot(logQuery: RunLogQuery = { pageNo: 1, pageSize: 20 }): WorkspaceBridgeSnapshot {
    return {
      generatedAt: new Date().toISOString(),
      workspaces: this.model.listDetails(),
      recentRunLogs: this.parts.runLogs.listLogs(logQuery).data,
    }
  }

  /** Null for an app that the partner doesn't have; fails when the app has no readable manifest. */
  getAppManifest(wkpCode: string, appCode: string): AppManifestDetail | null {
    const app = this.getAppCapability(wkpCode, appCode)
    const workspaceStatus = this.getWorkspaceStatus(wkpCode)
    if (!app || !workspaceStatus) return null
    const found = this.parts.manifests.getAppManifest(appCode)
    if (!found.success) throw new Error(found.error)
    return { ...found.data, wkpCode, wkpName: app.wkpName, appName: app.appName, app, workspaceStatus }
  }

  searchApps(wkpCode: string, keyword: string): WorkspaceAppCapability[] {
    return searchApps(this.model.findDetail(wkpCode)?.apps ?? [], keyword, appCode => {
      const found = this.parts.manifests.getAppManifest(appCode)
      return found.success ? found.data.manifest : undefined
    })
  }

  /** The folder in which the user finds the partner's files. */
  getWorkspaceLocalPath(wkpCode: string): string | null {
    return this.folderOf(this.parts.cache.getOwnerDir(wkpCode))
  }

  /** The same for all partners. */
  listWorkspaceFolders(): WorkspaceFolder[] {
    return this.parts.cache
      .getWorkspaces()
      .map(({ wkpCode, ownerDir }) => ({ wkpCode, folder: this.folderOf(ownerDir) }))
  }

  private folderOf(ownerDir: string | null): string | null {
    return resolveUserVisibleWorkspacePath(ownerDir ?? '', this.parts.deliveryRoot) || null
  }

  /** The runs of a partner, the one in progress first. */
  getQueueByWorkspace(wkpCode: string): RunQueueItem[] {
    return this.model.queueOf(wkpCode)
  }

  /** 1 for the run that starts next, null for one that doesn't wait. */
  getQueuePosition(wkpCode: string, taskId: string): number | null {
    const waiting = this.model.queueOf(wkpCode).filter(item => item.status === 'waiting')
    return waiting.findIndex(item => item.id === taskId) + 1 || null
  }

  findRunningInstance(taskId: string): RunningAppInstance | null {
    return this.model.runningInstances().find(instance => instance.taskId === taskId) ?? null
  }
}
