/*
 * Cancels a single run by its task id, or stops a partner's run and closes its Chrome. Cancelling
 * reads the run's status first and takes one of two ways: a queued run leaves the queue, a running
 * one has its partner's executor stopped. Either way a cancelled result is then stored in the
 * status reader, which asks it before the other sources. Refusals come back as answers with a
 * message and store nothing.
 */
import { ACTIVE_STATUSES, type AppCancelResult, type AppRunStatusRecord } from '../../../common/apps/app-runs'
import type { BrowserOutcome } from '../../../common/ipc/channels/system'
import { endChrome, findChrome } from '../../../platform/chrome/running-chrome'
import type { ExecutionService } from '../queue/execution-service'
import type { WorkspaceReadModel } from './read-model'
import { receiptOfFailure } from './run-results'
import type { RunStatusReader } from './run-status'

/** What ending a run needs of the browser service. */
export interface RunBrowser {
  stopActuator(partner: { wkpCode: string }): Promise<BrowserOutcome>
}

/** Ends runs before their time, and the Chrome that they leave. */
export class RunCancellation {
  constructor(
    private readonly statuses: RunStatusReader,
    private readonly model: WorkspaceReadModel,
    private readonly execution: Pick<ExecutionService, 'cancel'>,
    private readonly browser: RunBrowser,
  ) {}

  async cancelApp(id: string): Promise<AppCancelResult> {
    const taskId = id.trim()
    const before = this.statuses.getAppRunStatus(taskId)
    const answer = (cancelled: boolean, message: string) => ({
      taskId,
      cancelled,
      previousStatus: before?.status ?? null,
      message,
    })
    if (!before) return answer(false, '任务不存在')
    const { status, source, wkpCode } = before
    // A run of which only its log knows has no executor. The partner's present one would be another run's.
    if (!ACTIVE_STATUSES.has(status) || source === 'log' || !wkpCode) return answer(false, '任务已结束，无需取消')

    if (status === 'queued') {
      if (!this.execution.cancel(wkpCode, taskId).success) return answer(false, '取消排队任务失败')
      this.remember(before, '已取消排队任务')
      return answer(true, '已取消排队任务')
    }
    // The stop names only the partner, not the task, so the checks above must have settled that
    // the run is still active there.
    const stop = await this.browser.stopActuator({ wkpCode })
    if (stop.status !== 'success') return answer(false, stop.message || '停止任务失败')
    // Read again because the run may have changed or gained a log during the stop. The earlier
    // record serves if nothing is found now.
    this.remember(this.statuses.getAppRunStatus(taskId) ?? before, '用户主动停止运行中的任务')
    return answer(true, '已停止运行中的任务')
  }

  async stopWorkspaceBrowser(
    { wkpCode, profile }: { wkpCode: string; profile: string },
    ownTaskIds?: readonly string[],
  ): Promise<BrowserOutcome> {
    const running = this.model.runningInstances().find(run => run.wkpCode === wkpCode)
    // Without a list of own tasks whichever run is found is stopped. With a list, only a run named
    // in it is, so an empty list stops none.
    if (running && (ownTaskIds?.includes(running.taskId) ?? true)) {
      const { status, message } = await this.browser.stopActuator({ wkpCode })
      if (status !== 'success') return { status: 'error', message }
    }
    const chrome = profile ? await findChrome(profile) : null
    // The queue is read after the stop, and whatever it still holds keeps Chrome open.
    if (chrome && this.model.queueOf(wkpCode).length === 0) await endChrome(chrome)
    return { status: 'success' }
  }

  /**
   * The status says cancelled while the receipt says failed with a cancelled mark in its summary.
   * Queue item and instance are cleared, since the record would otherwise go on showing them as
   * live.
   */
  private remember(record: AppRunStatusRecord, reason: string): void {
    this.statuses.rememberCancelledResult({
      ...record,
      status: 'cancelled',
      source: record.runLog ? 'log' : record.source,
      queuePosition: null,
      queueItem: null,
      runningInstance: null,
      logContent: null,
      receipt: receiptOfFailure(record, reason, { cancelled: true }),
    })
  }
}
