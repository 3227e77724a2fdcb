import type { RunQueueItem, RunTriggerType } from '../../../common/apps/run-queue'

/** Which run goes before which. */
export const ExecutionPolicy = {
  /** Somebody waits for these. */
  isHighPriorityTrigger: (triggerType: RunTriggerType): boolean => triggerType !== 'scheduled',

  /** Behind the last run that somebody waits for, ahead of the scheduled ones that follow it. */
  getPriorityInsertIndex: (waiting: readonly RunQueueItem[]): number =>
    waiting.findLastIndex(item => ExecutionPolicy.isHighPriorityTrigger(item.triggerType)) + 1,

  canScheduleWhenIdle: (hasRunning: boolean, waitingQueueLength: number): boolean =>
    !hasRunning && waitingQueueLength === 0,
}

/** The runs of one partner, of which one at a time is in progress. */
export class RunQueue {
  private waitingQueue: RunQueueItem[] = []
  private runningItem: RunQueueItem | undefined

  enqueuePriority(item: RunQueueItem): void {
    this.waitingQueue.splice(ExecutionPolicy.getPriorityInsertIndex(this.waitingQueue), 0, item)
  }

  /** At the end, whoever started it. */
  enqueueScheduled(item: RunQueueItem): void {
    this.waitingQueue.push(item)
  }

  /** Says whether the item was taken. */
  enqueueScheduledIfIdle(item: RunQueueItem): boolean {
    if (!ExecutionPolicy.canScheduleWhenIdle(this.runningItem !== undefined, this.waitingQueue.length)) return false
    this.enqueueScheduled(item)
    return true
  }

  /** Only waiting runs can be cancelled. */
  cancel(itemId: string): boolean {
    const index = this.waitingQueue.findIndex(item => item.id === itemId)
    if (index >= 0) this.waitingQueue.splice(index, 1)
    return index >= 0
  }

  cancelWaitingScheduled(): void {
    this.waitingQueue = this.waitingQueue.filter(item => item.triggerType !== 'scheduled')
  }

  startNext(): RunQueueItem | undefined {
    if (this.runningItem) return undefined
    this.runningItem = this.waitingQueue.shift()
    if (this.runningItem) this.runningItem.status = 'running'
    return this.runningItem
  }

  completeRunning(): void {
    this.runningItem = undefined
  }

  getRunningItem(): RunQueueItem | undefined {
    return this.runningItem
  }

  /** The running item first. */
  getSnapshot(): RunQueueItem[] {
    return [...(this.runningItem ? [this.runningItem] : []), ...this.waitingQueue]
  }
}
