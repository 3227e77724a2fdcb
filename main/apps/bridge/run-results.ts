import { readFile } from 'node:fs/promises'
import {
  type AppOutputProducer,
  type AppRunReceipt,
  type AppRunResult,
  type AppRunStatusRecord,
  TERMINAL_STATUSES,
} from '../../../common/apps/app-runs'
import { dataDirOfLog, parseReceipt, receiptPath } from '../executor/run-receipt'
import type { RunLogService } from '../run-logs/run-log-service'
import { debugWorkflowPanel, type RunStatusReader } from './run-status'

/** Takes the staged files of a run into a conversation's content, and gives the result with where they went. */
export type ContentOutputApplier = (run: {
  result: AppRunResult
  sessionId: string
  producer: AppOutputProducer
}) => Promise<AppRunResult>

/** What a run has left behind: its log, its receipt and its files. */
export class RunResults {
  private applier: ContentOutputApplier | undefined
  /** Only where the files went is kept. The rows can be many, and stay on disk. */
  private readonly applications = new Map<string, Promise<AppRunReceipt['stagedOutputs']>>()

  constructor(
    private readonly statuses: RunStatusReader,
    private readonly runLogs: Pick<RunLogService, 'getLogDetail'>,
    private readonly dataDir: () => string,
  ) {}

  setContentOutputApplier(applier: ContentOutputApplier): void {
    this.applier = applier
  }

  async getAppRunResult(taskId: string, sessionId: string, producer: AppOutputProducer): Promise<AppRunResult | null> {
    const result = await this.readAppRunResult(taskId)
    if (!result?.receipt?.stagedOutputs.length) return result
    const stagedOutputs = await this.applyOnce(result, sessionId.trim(), producer)
    return { ...result, receipt: { ...result.receipt, stagedOutputs } }
  }

  /** Leaves the files where they are. */
  async readAppRunResult(taskId: string): Promise<AppRunResult | null> {
    const cancelled = this.statuses.findCancelledResult(taskId.trim())
    if (cancelled) return cancelled
    const record = this.statuses.getAppRunStatus(taskId)
    if (!record) {
      debugWorkflowPanel('getAppRunResult unresolved: no status', { taskId })
      return null
    }
    const { status, source, runLog } = record
    const logFile = await this.runLogs.getLogDetail(runLog?.path ?? '')
    // The receipt is there a moment before the run ends, and its reader would miss the files.
    const receipt = TERMINAL_STATUSES.has(status) ? await this.readReceipt(record) : null
    debugWorkflowPanel('getAppRunResult resolved', {
      taskId,
      status,
      source,
      receiptStatus: receipt?.status,
      hasReceipt: receipt !== null,
      logStatus: runLog?.status,
      logPath: runLog?.path,
    })
    return { ...record, logContent: logFile.error ? null : logFile.content, receipt }
  }

  private async readReceipt({ taskId, runLog }: AppRunStatusRecord): Promise<AppRunReceipt | null> {
    if (/[\\/]|\.\./.test(taskId)) return null
    for (const folder of new Set([this.dataDir().trim(), runLog?.path && dataDirOfLog(runLog.path)])) {
      try {
        if (folder) return parseReceipt(await readFile(receiptPath(folder, taskId), 'utf8'), taskId)
      } catch {
        // A run that was stopped or has crashed leaves none.
      }
    }
    return null
  }

  private applyOnce(result: AppRunResult, sessionId: string, producer: AppOutputProducer) {
    const key = `${producer}:${sessionId}:${result.taskId}`
    const known = this.applications.get(key)
    if (known) return known
    if (!sessionId) throw new Error('APP durable outputs require an owning Session')
    if (!this.applier) throw new Error('Workspace content output applier is not configured')
    const application = this.applier({ result, sessionId, producer }).then(
      ({ receipt }) => receipt?.stagedOutputs ?? [],
    )
    this.applications.set(key, application)
    application.catch(() => this.applications.delete(key))
    return application
  }
}

/** For a run that ended without a receipt of its own. */
export const receiptOfFailure = (
  { taskId, appCode }: AppRunStatusRecord,
  reason: string,
  more: AppRunReceipt['summary'] = {},
): AppRunReceipt => ({
  taskId,
  appCode: appCode ?? '',
  executedAt: new Date().toISOString(),
  status: 'failed',
  summary: { intent: reason, error: reason, ...more },
  outputs: {},
  warnings: [],
  stagedOutputs: [],
})
