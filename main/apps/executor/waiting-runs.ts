import { APP_STATUS, type RunLogRecord } from '../../../common/apps/run-log'
import type { RunQueueItem } from '../../../common/apps/run-queue'
import { log } from '../../logging/product-log'
import type { RunLogRepository } from '../run-logs/run-log-repository'

/**
 * The lines of waiting runs in the run log. The queue lives in memory: when the program is killed, they are all that is
 * left of such a run.
 */
export class WaitingRuns {
  private readonly lines = new Map<string, { wkpCode: string; line: RunLogRecord }>()

  constructor(
    private readonly runLogs: Pick<RunLogRepository, 'createRunLog' | 'deleteRunLog'>,
    private readonly logPathOf: (item: RunQueueItem) => string,
  ) {}

  /** A run that waits no more has a line of its own, or was taken back. Trouble here ends no run. */
  readonly follow = (wkpCode: string, waiting: RunQueueItem[]): void => {
    try {
      for (const item of waiting) if (!this.lines.has(item.id)) this.lines.set(item.id, this.lineOf(item))
      for (const [id, { line, ...run }] of this.lines) {
        if (run.wkpCode !== wkpCode || waiting.some(item => item.id === id)) continue
        this.runLogs.deleteRunLog(line.logId, line.userId)
        this.lines.delete(id)
      }
    } catch (error) {
      log.error('[ActuatorServer] the run log of waiting runs is not up to date:', error)
    }
  }

  private lineOf(item: RunQueueItem) {
    const { wkpCode, appName, triggerType, scheduledTaskId } = item
    const run = { appName, triggerType, scheduledTaskId, status: APP_STATUS.WAITING, path: this.logPathOf(item) }
    return { wkpCode, line: this.runLogs.createRunLog(run) }
  }
}
