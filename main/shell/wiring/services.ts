/*
 * Assembles the services for the account, its apps and their runs from the repositories and the
 * queue and scheduler adapters. The order follows the needs: the port service comes before the
 * execution service, and the app run services before the browser, which uses their executor. The
 * workspace bridge takes parts from all of these. Shared instances matter here, since queues,
 * ports and running apps are state that several services have to see alike.
 */
import { AuthService } from '../../account/auth-service'
import { SettingsService } from '../../account/settings-service'
import { AppManifestService } from '../../apps/bridge/app-manifest-service'
import { WorkspaceBridgeService } from '../../apps/bridge/workspace-bridge-service'
import { ExecutionService } from '../../apps/queue/execution-service'
import { RunLogService } from '../../apps/run-logs/run-log-service'
import { WorkspaceRemoteDebugPortService } from '../../apps/workspaces/remote-debug-ports'
import { WorkspaceService } from '../../apps/workspaces/workspace-service'
import { HttpRequestClient } from '../../cloud/cloud-http-client'
import { SocketService } from '../../cloud/cloud-socket'
import { AssetUploadService } from '../../cloud/uploads'
import { UtilityService } from '../../cloud/utility-service'
import type { AppStorageLayout } from '../../store/storage-layout'
import { createAppRunServices } from './app-run-services'
import { createBrowserServices } from './browser'
import type { Infrastructure } from './infrastructure'
import type { Repositories } from './repositories'
import { createScheduledTaskService } from './schedules'

export type Services = ReturnType<typeof createServices>

/** What the pages and the partners can do with the account, its apps and their runs. */
export function createServices(
  repositories: Repositories,
  { queueAdapter, schedulerAdapter }: Infrastructure,
  storage: AppStorageLayout,
) {
  const { settingsRepository, authRepository, workspaceCache, runLogRepository } = repositories
  // One instance serves execution, the browser and the workspace service, so they work from the
  // same record of ports.
  const ports = new WorkspaceRemoteDebugPortService(workspaceCache)
  const executionService = new ExecutionService(queueAdapter, ports)
  const runLogService = new RunLogService(runLogRepository)
  const cloud = new HttpRequestClient()
  const appRuns = createAppRunServices(repositories, queueAdapter, cloud, storage)
  const browser = createBrowserServices(repositories, storage, {
    executor: appRuns.actuatorServer,
    execution: executionService,
    ports,
  })
  // Asked at the moment of need, because both answers change while the program runs. With the
  // browser closed and two queues of lengths 0 and 2 it is true; with both empty, or with no queue
  // at all, it is false.
  const areProfilesInUse = () =>
    browser.playwrightService.isBrowserOpen || queueAdapter.getAllQueues().some(({ queue }) => queue.length > 0)
  // The names written out after the two spreads would replace equal names from them, so a new
  // service needs a name of its own.
  return {
    ...appRuns,
    ...browser,
    executionService,
    runLogService,
    scheduledTaskService: createScheduledTaskService(repositories, schedulerAdapter, executionService),
    authService: new AuthService(authRepository, {
      // The cache drops the other accounts before the scheduler reloads, so a task that fires
      // right after the reload does not meet their workspaces there.
      reload() {
        workspaceCache.forgetOtherAccounts()
        schedulerAdapter.reload()
      },
    }),
    settingsService: new SettingsService(settingsRepository),
    workspaceService: new WorkspaceService(settingsRepository, workspaceCache, ports, areProfilesInUse),
    assetUploadService: new AssetUploadService(cloud),
    utilityService: new UtilityService(cloud),
    socketService: new SocketService(),
    workspaceBridgeService: new WorkspaceBridgeService({
      cache: workspaceCache,
      execution: executionService,
      runLogs: runLogService,
      manifests: new AppManifestService(workspaceCache),
      flows: appRuns.schemaService,
      deliveryRoot: storage.artifactsRootDir,
      runningApps: appRuns.actuatorServer,
      browser: browser.playwrightService,
      cloud,
      settings: settingsRepository,
      sessionBridge: appRuns.sessionBridge,
    }),
  }
}
