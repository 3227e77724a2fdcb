import type { ApplicationSettings } from '../../../common/apps/account'
import type {
  AppCancelResult,
  AppOutputProducer,
  AppRunPreparation,
  AppRunRequest,
  AppRunResult,
  AppRunStatusRecord,
  AppRunSubmission,
} from '../../../common/apps/app-runs'
import type { RunLogQuery } from '../../../common/apps/run-log'
import type { RunQueueItem } from '../../../common/apps/run-queue'
import type {
  AppGoalRoute,
  AppManifestDetail,
  AppRecommendation,
  RunningAppInstance,
  WorkspaceAppCapability,
  WorkspaceBridgeDetail,
  WorkspaceBridgeSnapshot,
  WorkspaceBridgeSummary,
  WorkspaceRunStatus,
} from '../../../common/apps/workspace-apps'
import type { BrowserOutcome } from '../../../common/ipc/channels/system'
import type { ExecutionService } from '../queue/execution-service'
import type { RunLogService } from '../run-logs/run-log-service'
import type { SchemaService } from '../schemas/schema-service'
import type { WorkspaceCacheRepository } from '../workspaces/workspace-cache-repository'
import { resolveUserVisibleWorkspacePath, resolveWorkspaceChromeUserDataPath } from '../workspaces/workspace-paths'
import type { AppManifestService } from './app-manifest-service'
import { recommendApps, routeGoal } from './app-recommendation'
import { searchApps } from './app-search'
import { CompletionPolling } from './completion-polling'
import { refuseLostInputs } from './lost-inputs'
import { type RunningApps, WorkspaceReadModel } from './read-model'
import { type RunBrowser, RunCancellation } from './run-cancellation'
import { normalizeRunParams, type TemplateSource } from './run-params-template'
import { prepareAppRun } from './run-preparation'
import { type ContentOutputApplier, RunResults } from './run-results'
import { RunStatusReader } from './run-status'
import { RunSubmission } from './run-submission'
import type { WorkspaceBridgeSessionBridge } from './session-bridge'

export interface WorkspaceBridgeParts {
  cache: WorkspaceCacheRepository
  execution: Pick<ExecutionService, 'getAllQueues' | 'enqueue' | 'enqueueFirst' | 'cancel'>
  runLogs: RunLogService
  manifests: AppManifestService
  flows: Pick<SchemaService, 'getSchemaContent'>
  /** Where the user finds the folders of the partners. */
  deliveryRoot: string
  runningApps: RunningApps
  browser: RunBrowser
  cloud: TemplateSource
  settings: { getSetting(): Pick<ApplicationSettings, 'workspace_root_path' | 'data_dir'> }
  sessionBridge: WorkspaceBridgeSessionBridge
}

export interface WorkspaceFolder {
  wkpCode: string
  folder: string | null
}

/** The one place where the rest of the program sees the user's digital partners, their apps and the runs of these. */
export class WorkspaceBridgeService {
  private readonly model: WorkspaceReadModel
  private readonly statuses: RunStatusReader
  private readonly results: RunResults
  private readonly cancellation: RunCancellation
  private readonly submission: RunSubmission

  constructor(private readonly parts: WorkspaceBridgeParts) {
    const { cache, execution, runLogs, settings, sessionBridge } = parts
    this.model = new WorkspaceReadModel(cache, execution, parts.runningApps)
    this.statuses = new RunStatusReader(this.model, runLogs, cache)
    this.results = new RunResults(this.statuses, runLogs, () => settings.getSetting().data_dir)
    this.cancellation = new RunCancellation(this.statuses, this.model, execution, parts.browser)
    const polling = new CompletionPolling(this.statuses, this.results, sessionBridge)
    this.submission = new RunSubmission(this.model, execution, sessionBridge, polling)
  }

  listWorkspaces(): WorkspaceBridgeSummary[] {
    return this.model.listSummaries()
  }

  /** Whether the account's last list holds the partner. */
  hasWorkspace(wkpCode: string): boolean {
    const { cache } = this.parts
    return cache.hasWorkspace(wkpCode) && !cache.isOfAnotherAccount()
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
    return searchApps(this.model.findDetail(wkpCode)?.apps ?? [], keyword, this.manifestOf)
  }

  /** For whoever has a goal in words and needs the app for it. */
  recommendApps(wkpCode: string, goal: string): AppRecommendation[] {
    return recommendApps(this.model.findDetail(wkpCode)?.apps ?? [], goal, this.manifestOf)
  }

  /** The same with the next step to take. */
  routeGoal(wkpCode: string, goal: string): AppGoalRoute {
    return routeGoal(goal, this.recommendApps(wkpCode, goal))
  }

  private readonly manifestOf = (appCode: string) => {
    const found = this.parts.manifests.getAppManifest(appCode)
    return found.success ? found.data.manifest : undefined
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
    return this.model.queuePositionOf(wkpCode, taskId)
  }

  findRunningInstance(taskId: string): RunningAppInstance | null {
    return this.model.findRunningInstance(taskId)
  }

  /** Says which required inputs are missing. Only values by name count, not structured parameters. */
  prepareAppRun({
    wkpCode,
    appCode,
    runParams,
  }: Pick<AppRunRequest, 'wkpCode' | 'appCode' | 'runParams'>): AppRunPreparation {
    this.requireApp(wkpCode, appCode)
    const app = this.getAppManifest(wkpCode, appCode)
    if (!app) throw new Error('工作区应用不存在')
    return prepareAppRun(app, runParams)
  }

  /** The JSON text that a run of the app would get for these values. Fails for one that would get lost. */
  async normalizeAppRunParams({ appCode, runParams }: Pick<AppRunRequest, 'appCode' | 'runParams'>): Promise<string> {
    const normalized = await normalizeRunParams(this.parts.cloud, appCode, runParams)
    const app = this.parts.manifests.getAppManifest(appCode)
    if (app.success) await refuseLostInputs(app.data.manifest, runParams, normalized, () => this.readFlow(appCode))
    return normalized
  }

  /** Answers as soon as the run is in its queue. */
  async runApp(request: AppRunRequest): Promise<AppRunSubmission> {
    const app = this.requireApp(request.wkpCode, request.appCode)
    const userDir = this.profileOf(request.wkpCode)
    if (!userDir) throw new Error('工作区缺少本地目录，当前无法执行应用')
    return this.submission.submit(request, app, userDir, await this.normalizeAppRunParams(request))
  }

  getAppRunStatus(taskId: string): AppRunStatusRecord | null {
    return this.statuses.getAppRunStatus(taskId)
  }

  /** The files of a run that has ended go into the content of the given conversation. With files but without one, it fails. */
  getAppRunResult(taskId: string, sessionId = '', producer: AppOutputProducer = 'app'): Promise<AppRunResult | null> {
    return this.results.getAppRunResult(taskId, sessionId, producer)
  }

  setContentOutputApplier(applier: ContentOutputApplier): void {
    this.results.setContentOutputApplier(applier)
  }

  cancelApp(taskId: string): Promise<AppCancelResult> {
    return this.cancellation.cancelApp(taskId)
  }

  /**
   * Stops the partner's run and closes its Chrome, unless the next run or the user works in it. With `ownTaskIds`,
   * a run that isn't among them goes on: the partner may have begun somebody else's meanwhile.
   */
  stopWorkspaceBrowser(wkpCode: string, ownTaskIds?: readonly string[]): Promise<BrowserOutcome> {
    return this.cancellation.stopWorkspaceBrowser({ wkpCode, profile: this.profileOf(wkpCode) }, ownTaskIds)
  }

  /** Nothing for an app whose flow isn't on this machine, or is damaged. */
  private async readFlow(appCode: string): Promise<unknown> {
    try {
      const file = await this.parts.flows.getSchemaContent(appCode)
      return file.success ? JSON.parse(file.content) : undefined
    } catch {
      return undefined
    }
  }

  private requireApp(wkpCode: string, appCode: string): WorkspaceAppCapability {
    const app = this.getAppCapability(wkpCode, appCode)
    if (!app) throw new Error(this.parts.cache.getWorkspace(wkpCode) ? '工作区应用不存在' : '工作区不存在')
    return app
  }

  /** Empty for a partner without a folder. */
  private profileOf(wkpCode: string): string {
    const { cache, settings } = this.parts
    return resolveWorkspaceChromeUserDataPath(
      cache.getOwnerDir(wkpCode) ?? '',
      settings.getSetting().workspace_root_path,
    )
  }
}
