import { type AppRunResult, TERMINAL_STATUSES } from '../../../common/apps/app-runs'
import { errorText } from '../../../common/error-text'
import type { WorkflowRunStep } from '../../../common/workflows/workflow-run'
import { log } from '../../logging/product-log'
import type { FollowedTask, StepOutcome } from './workflow-runs'

export const POLL_INTERVAL_MS = 2_000
export const POLL_TIMEOUT_MS = 600_000

const NO_REASON = '应用没有运行成功，也没有留下原因。详情请看“运行日志”。'
const NOT_FOUND = '任务不存在，可能已被移出队列'
/** For a run that gives no reason of its own. */
const REASON_OF_STATUS = new Map([
  ['cancelled', '应用的运行已取消'],
  ['partial', '应用只完成了一部分。详情请看“运行日志”。'],
  ['not_found', NOT_FOUND],
])

/** How an app run has ended, and what its step notes of it. */
export interface TaskEnd {
  outcome: StepOutcome
  details: Pick<WorkflowRunStep, 'appRunTaskId' | 'receipt'>
}

/** Asks for the results of app runs until each has been taken. */
export class TaskFollower {
  private readonly timers = new Set<NodeJS.Timeout>()
  private isStopped = false

  constructor(
    private readonly readResult: (task: FollowedTask) => Promise<AppRunResult | null>,
    /** When it fails, the next poll tries again. */
    private readonly takeEnd: (task: FollowedTask, end: TaskEnd) => void,
  ) {}

  follow(task: FollowedTask): void {
    // Not by the wall clock: a night with the lid closed is no time in which the app could have worked.
    const startedAt = performance.now()
    this.repeat(`taskId=${task.taskId}`, async () => {
      const end = await this.findEnd(task, startedAt)
      if (end && !this.isStopped) this.takeEnd(task, end)
      return end !== undefined
    })
  }

  /** Tries at once, and again after each interval until the attempt says that it is done. */
  repeat(subject: string, attempt: () => Promise<boolean>): void {
    if (this.isStopped) return
    void attempt()
      .catch(error => {
        log.error(`[workflow] outcome not saved, trying again ${subject}:`, error)
        return false
      })
      .then(isDone => {
        if (isDone || this.isStopped) return
        const timer = setTimeout(() => {
          this.timers.delete(timer)
          this.repeat(subject, attempt)
        }, POLL_INTERVAL_MS).unref()
        this.timers.add(timer)
      })
  }

  stop(): void {
    this.isStopped = true
    for (const timer of this.timers) clearTimeout(timer)
    this.timers.clear()
  }

  private async findEnd(task: FollowedTask, startedAt: number): Promise<TaskEnd | undefined> {
    const failure = (error: string) => ({ outcome: { error }, details: { appRunTaskId: task.taskId } })
    try {
      const result = await this.readResult(task)
      // It was taken out of the queue, or its start has failed.
      if (!result) return failure(NOT_FOUND)
      // The receipt is there before the run has ended, but its files are taken over only afterwards.
      if (TERMINAL_STATUSES.has(result.status)) {
        return { outcome: judge(result), details: { appRunTaskId: task.taskId, receipt: result.receipt ?? undefined } }
      }
    } catch (error) {
      return failure(errorText(error))
    }
    const elapsed = performance.now() - startedAt
    return elapsed > POLL_TIMEOUT_MS ? failure(`Task timed out after ${Math.round(elapsed / 1000)}s`) : undefined
  }
}

function judge({ receipt, status: runStatus }: AppRunResult): StepOutcome {
  const status = receipt?.status ?? runStatus
  return status === 'success' || status === 'completed'
    ? { outputs: receipt?.outputs ?? {} }
    : { error: receipt?.summary.error || (REASON_OF_STATUS.get(status) ?? NO_REASON) }
}
