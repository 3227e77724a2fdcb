/*
 * Answers where a run stands by asking four sources in a fixed order and taking the first that
 * knows the task. Each source builds the same kind of record, with null for what it can't tell.
 * Results of cancelled runs are held here in memory, put in by the code that cancels, and come
 * before the other sources. The run log is the poorest source, so the app's identity has to be
 * inferred from its path and name.
 */
import type { AppRunResult, AppRunStatus, AppRunStatusRecord } from '../../../common/apps/app-runs'
import { APP_STATUS, type AppStatus, type RunLogRecord } from '../../../common/apps/run-log'
import { log } from '../../logging/product-log'
import type { RunLogService } from '../run-logs/run-log-service'
import type { WorkspaceCacheRepository } from '../workspaces/workspace-cache-repository'
import type { WorkspaceReadModel } from './read-model'

/**
 * A log status that is not listed here is read as running, so a log that was never closed looks
 * like a run at work.
 */
const FINAL_STATUSES: Partial<Record<AppStatus, AppRunStatus>> = {
  [APP_STATUS.SUCCESS]: 'completed',
  [APP_STATUS.FAILED]: 'failed',
  [APP_STATUS.CANCELLED]: 'cancelled',
}

/**
 * Spread this before the known fields. Placed after them, it would set them back to null.
 */
export const NOTHING_KNOWN = {
  wkpCode: null,
  appCode: null,
  appName: null,
  queuePosition: null,
  queueItem: null,
  runningInstance: null,
  runLog: null,
}

type Identity = Pick<AppRunStatusRecord, 'wkpCode' | 'appCode' | 'appName'>

export const debugWorkflowPanel = (message: string, details: object): void =>
  log.info(`[workflow-panel] ${message}`, details)

/** Where a run stands, wherever it is: in its queue, with the executor, or only in its run log. */
export class RunStatusReader {
  /** A run that was cancelled while it waited leaves no other trace. */
  private readonly cancelOverrides = new Map<string, AppRunResult>()

  constructor(
    private readonly model: WorkspaceReadModel,
    private readonly runLogs: Pick<RunLogService, 'listLogs'>,
    private readonly cache: Pick<WorkspaceCacheRepository, 'getAppInstances'>,
  ) {}

  getAppRunStatus(id: string): AppRunStatusRecord | null {
    const taskId = id.trim()
    if (!taskId) return null
    // The order decides the answer. A cancelled run may still have a log that says otherwise, so
    // the override comes first, and the queue comes before the log because it knows position and
    // partner. They are functions so that a later source isn't read once an earlier one has
    // answered.
    const sources = {
      'cancel override': () => this.fromCancel(taskId),
      queue: () => this.fromQueue(taskId),
      'run log': () => this.fromRunLog(taskId),
      'running instance': () => this.fromExecutor(taskId),
    }
    for (const [name, ask] of Object.entries(sources)) {
      const record = ask()
      if (!record) continue
      const { status, source, wkpCode, appCode, runLog } = record
      const details = { taskId, status, source, wkpCode, appCode, logStatus: runLog?.status, logPath: runLog?.path }
      debugWorkflowPanel(`getAppRunStatus resolved from ${name}`, details)
      return record
    }
    debugWorkflowPanel('getAppRunStatus unresolved', { taskId })
    return null
  }

  /**
   * Stored under the id in the result, which must be the trimmed one, since lookups trim theirs. A
   * second result for the same task replaces the first.
   */
  rememberCancelledResult(result: AppRunResult): void {
    this.cancelOverrides.set(result.taskId, result)
  }

  findCancelledResult(taskId: string): AppRunResult | undefined {
    return this.cancelOverrides.get(taskId)
  }

  private fromCancel(taskId: string): AppRunStatusRecord | undefined {
    const result = this.findCancelledResult(taskId)
    if (!result) return undefined
    // Takes the log text and the receipt out, so that a status carries neither.
    const { logContent, receipt, ...status } = result
    return status
  }

  private fromQueue(taskId: string): AppRunStatusRecord | undefined {
    const item = this.model.findQueueTask(taskId)
    if (!item) return undefined
    const isRunning = item.status === 'running'
    return {
      taskId,
      status: isRunning ? 'running' : 'queued',
      source: isRunning ? 'runtime' : 'queue',
      ...identityOf(item),
      queuePosition: this.model.queuePositionOf(item.wkpCode, taskId),
      queueItem: item,
      runningInstance: this.model.findRunningInstance(taskId),
      runLog: null,
    }
  }

  private fromRunLog(taskId: string): AppRunStatusRecord | undefined {
    // The search result is checked again, and the first log with the id in its path or log id is
    // taken.
    const runLog = this.runLogs
      .listLogs({ search: taskId, pageSize: 100 })
      .data.find(({ path, logId }) => path.includes(taskId) || logId.includes(taskId))
    if (!runLog) return undefined
    const status = FINAL_STATUSES[runLog.status] ?? 'running'
    // The inferred identity and the log must follow the empty defaults to survive them.
    return { taskId, status, source: 'log', ...NOTHING_KNOWN, ...this.inferAppIdentity(runLog, taskId), runLog }
  }

  private fromExecutor(taskId: string): AppRunStatusRecord | undefined {
    const runningInstance = this.model.findRunningInstance(taskId)
    if (!runningInstance) return undefined
    const identity = identityOf(runningInstance)
    return { taskId, status: 'running', source: 'runtime', ...NOTHING_KNOWN, ...identity, runningInstance }
  }

  /** A run log names no partner, and the app's code only in the name of its folder. */
  private inferAppIdentity({ path, appName }: RunLogRecord, taskId: string): Identity {
    // For task "t42" and path "logs/APP7_t42/run.log" the cut is at 9, which leaves "logs/APP7"
    // and so "APP7". Without a match -1 is raised to 0, the slice is empty and the code null. A
    // slice up to -1 would keep almost the whole path.
    const folderEnd = Math.max(path.indexOf(`_${taskId}`), 0)
    const appCode = path.slice(0, folderEnd).split(/[\\/]/).at(-1)?.trim() || null
    const apps = this.cache.getAppInstances()
    const matches = [apps.filter(app => app.appCode === appCode), apps.filter(app => app.appName === appName)]
    // Code is tried before name, and only a single hit counts. Two partners can have the same app,
    // and picking one could blame the wrong partner. If the code fits two apps and the name one,
    // the name decides.
    const only = matches.find(({ length }) => length === 1)?.[0]
    return only ? identityOf(only) : { wkpCode: null, appCode, appName }
  }
}

const identityOf = ({ wkpCode, appCode, appName }: Identity): Identity => ({ wkpCode, appCode, appName })
