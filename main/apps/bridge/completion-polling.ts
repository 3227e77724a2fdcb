import { type AppRunResult, type AppRunStatusRecord, TERMINAL_STATUSES } from '../../../common/apps/app-runs'
import { errorText } from '../../../common/error-text'
import { log } from '../../logging/product-log'
import { type RunResults, receiptOfFailure } from './run-results'
import { NOTHING_KNOWN, type RunStatusReader } from './run-status'
import type { WorkspaceBridgeSessionBridge } from './session-bridge'

const TASK_POLL_INTERVAL_MS = 3_000
/** For a run of which only its log still says that it works. One that waits or runs may take its time. */
const TASK_POLL_TIMEOUT_MS = 3_600_000

type FollowedRun = Pick<AppRunStatusRecord, 'taskId' | 'wkpCode' | 'appCode' | 'appName'>

/** Follows the runs that conversations have started, and hands each result back once. */
export class CompletionPolling {
  constructor(
    private readonly statuses: RunStatusReader,
    private readonly results: RunResults,
    private readonly sessionBridge: WorkspaceBridgeSessionBridge,
  ) {}

  startTaskCompletionPolling(run: FollowedRun, startedAt = Date.now()): void {
    const finalize = () =>
      this.poll(run, startedAt).catch(error =>
        log.error(`[workspace-bridge] failed to finalize taskId=${run.taskId}:`, error),
      )
    setTimeout(finalize, TASK_POLL_INTERVAL_MS).unref()
  }

  private async poll(run: FollowedRun, startedAt: number): Promise<void> {
    const { taskId } = run
    const binding = this.sessionBridge.getBinding(taskId)
    if (!binding) return
    const record = this.statuses.getAppRunStatus(taskId)
    if (!record || TERMINAL_STATUSES.has(record.status)) {
      const result = await this.handOver(taskId, binding.sessionId)
      await this.sessionBridge.notifyTaskComplete(taskId, result ?? resultOfLostRun(run))
    } else if (record.source === 'log' && Date.now() - startedAt > TASK_POLL_TIMEOUT_MS) {
      log.warn(`[workspace-bridge] task polling timeout for taskId=${taskId}`)
    } else {
      this.startTaskCompletionPolling(run, startedAt)
    }
  }

  /** The agent hears of the run even when its files can't be taken over. */
  private async handOver(taskId: string, sessionId: string): Promise<AppRunResult | null> {
    try {
      return await this.results.getAppRunResult(taskId, sessionId, 'app')
    } catch (error) {
      log.error(`[workspace-bridge] failed to finalize taskId=${taskId}:`, error)
      const result = await this.results.readAppRunResult(taskId)
      result?.receipt?.warnings.unshift(`结果文件未能保存到会话：${errorText(error)}`)
      return result
    }
  }
}

/** The user has taken it out of the queue, or has deleted its run log. */
function resultOfLostRun(run: FollowedRun): AppRunResult {
  const record: AppRunStatusRecord = { ...NOTHING_KNOWN, ...run, status: 'failed', source: 'queue' }
  return { ...record, logContent: null, receipt: receiptOfFailure(record, '任务不存在，可能已被移出队列') }
}
