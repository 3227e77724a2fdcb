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
import type { Infrastructure } from './infrastructure'
import type { Repositories } from './repositories'

export type Services = ReturnType<typeof createServices>

/** What the pages and the partners can do with the account, its apps and their runs. */
export function createServices(
  { settingsRepository, authRepository, workspaceCache, runLogRepository }: Repositories,
  { queueAdapter }: Infrastructure,
  storage: AppStorageLayout,
) {
  const ports = new WorkspaceRemoteDebugPortService(workspaceCache)
  const executionService = new ExecutionService(queueAdapter, ports)
  const runLogService = new RunLogService(runLogRepository)
  const areProfilesInUse = () => queueAdapter.getAllQueues().some(({ queue }) => queue.length > 0)
  const cloud = new HttpRequestClient()
  return {
    executionService,
    runLogService,
    authService: new AuthService(authRepository),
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
      deliveryRoot: storage.artifactsRootDir,
    }),
  }
}
