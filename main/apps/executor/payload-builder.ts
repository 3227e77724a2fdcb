import { rmSync } from 'node:fs'
import { join } from 'node:path'
import type { RunQueueItem } from '../../../common/apps/run-queue'
import { CHROME_MISSING } from '../../../platform/chrome/chrome-process'
import type { AppStorageLayout } from '../../store/storage-layout'
import { resolveLocalChromeExecutable } from '../browser/chrome-installation'
import type { AppSchemaRepository } from '../schemas/app-schema-repository'
import type { WorkspaceCacheRepository } from '../workspaces/workspace-cache-repository'
import { prepareAppRunArtifacts } from './run-artifacts'
import {
  createRunLogFile,
  generateTaskData,
  type PreparedExecutionPayload,
  type RunLogPlace,
  runLogPlace,
} from './task-file'

/** Gathers what this machine knows of a run that starts now, and has its task file written. */
export class ExecutionPayloadBuilder {
  private readonly taskFolder: string

  constructor(
    private readonly appSchemas: Pick<AppSchemaRepository, 'getAppSchema'>,
    private readonly apps: Pick<WorkspaceCacheRepository, 'isOwnApp'>,
    private readonly auth: { getUserProfile(): { id?: unknown } | null },
    private readonly storage: AppStorageLayout,
    private readonly findChrome = resolveLocalChromeExecutable,
  ) {
    this.taskFolder = join(storage.runtimeDir, 'app-runs')
  }

  build(item: RunQueueItem, dataDir: string): PreparedExecutionPayload {
    const workingDir = this.storage.workspaceWorkingDir(item.wkpCode, item.agentSessionId || 'workspace', item.id)
    const browserPath = this.findChrome()
    if (!browserPath) throw new Error(CHROME_MISSING)
    // Pages may hand the parameters over as a record.
    const paramsJson = typeof item.runParams === 'string' ? item.runParams : JSON.stringify(item.runParams)
    const userId = this.auth.getUserProfile()?.id
    return generateTaskData({
      item,
      ...prepareAppRunArtifacts(paramsJson, join(workingDir, 'outputs'), item.triggerType),
      appSchema: this.appSchemas.getAppSchema(item.appCode),
      isOwnApp: this.apps.isOwnApp(item.appCode, item.wkpCode),
      userId: typeof userId === 'string' ? userId : '',
      userDir: item.userDir || join(this.storage.workspacesDir, 'default'),
      dataDir: dataDir.trim() || this.defaultDataDir(),
      browserPath,
      taskPath: join(this.taskFolder, `${item.id}_runtime.t`),
    })
  }

  /** Where the log of a run will lie that still waits. */
  logPathOf(item: RunQueueItem, dataDir: string): string {
    return runLogPlace(dataDir.trim() || this.defaultDataDir(), item).runtimeLogPath
  }

  /** A log file for a run that could not be prepared. The chosen data folder may be the very reason. */
  createLogOfFailure(item: RunQueueItem, dataDir: string): RunLogPlace {
    try {
      return createRunLogFile(dataDir.trim() || this.defaultDataDir(), item)
    } catch {
      return createRunLogFile(this.defaultDataDir(), item)
    }
  }

  /** Only while nothing runs. A crash can leave some behind. */
  removeTaskFiles(): void {
    rmSync(this.taskFolder, { recursive: true, force: true })
  }

  private defaultDataDir(): string {
    return join(this.storage.runtimeDir, 'app-data')
  }
}
