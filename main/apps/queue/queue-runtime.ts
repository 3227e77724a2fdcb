import { randomUUID } from 'node:crypto'
import type { RunQueueItem, RunQueueRequest, RunQueueSnapshot } from '../../../common/apps/run-queue'
import { pushes } from '../../../common/ipc/channels/pushes'
import { pushToPages } from '../../desktop/push'
import { log } from '../../logging/product-log'
import { RunQueue } from './run-queue'

/** Prepares the run and launches its process before it returns; throws when that fails. */
export type RunExecutor = (item: RunQueueItem) => void

/** A checked request that knows where its partner's Chrome listens. */
type QueuedRequest = RunQueueRequest & { remoteDebugPort: number }

/** The run queues of all partners. They live in memory: of what waits when the program quits, only the run log tells. */
export class ElectronQueueRuntime {
  private readonly queues = new Map<string, RunQueue>()
  private executor: RunExecutor | undefined
  private onWaiting: (wkpCode: string, waiting: RunQueueItem[]) => void = () => {}
  /** Scheduled runs work in the signed-in user's name. */
  private scheduledAllowed = false

  setExecutor(executor: RunExecutor): void {
    this.executor = executor
  }

  /** Hears of the partner's runs that still wait, after every change. */
  watchWaiting(onWaiting: (wkpCode: string, waiting: RunQueueItem[]) => void): void {
    this.onWaiting = onWaiting
  }

  setScheduledAllowed(allowed: boolean): void {
    this.scheduledAllowed = allowed
  }

  /** Ahead of the scheduled runs that wait. */
  enqueueFirst(request: QueuedRequest): RunQueueItem {
    const item = createQueueItem(request)
    this.queueOf(item.wkpCode).enqueuePriority(item)
    this.announceAndStart(item.wkpCode)
    return item
  }

  enqueue(request: QueuedRequest): RunQueueItem {
    this.refuseScheduledWhileSignedOut(request)
    const item = createQueueItem(request)
    this.queueOf(item.wkpCode).enqueueScheduled(item)
    this.announceAndStart(item.wkpCode)
    return item
  }

  /** Says whether the run was taken. */
  enqueueIfIdle(request: QueuedRequest): boolean {
    this.refuseScheduledWhileSignedOut(request)
    const item = createQueueItem(request)
    if (!this.queueOf(item.wkpCode).enqueueScheduledIfIdle(item)) return false
    this.announceAndStart(item.wkpCode)
    return true
  }

  cancel(wkpCode: string, itemId: string): boolean {
    const isCancelled = this.queueOf(wkpCode).cancel(itemId)
    if (isCancelled) this.announce(wkpCode)
    return isCancelled
  }

  cancelWaitingScheduled(): void {
    for (const [wkpCode, queue] of this.queues) {
      queue.cancelWaitingScheduled()
      this.announce(wkpCode)
    }
  }

  /** Whoever ends a run calls this exactly once for it. The next run starts before this returns. */
  onTaskComplete(wkpCode: string): void {
    log.info(`[ElectronQueueRuntime] run complete wkpCode=${wkpCode}`)
    this.queueOf(wkpCode).completeRunning()
    this.announceAndStart(wkpCode)
  }

  getQueue(wkpCode: string): RunQueueItem[] {
    return this.queueOf(wkpCode).getSnapshot()
  }

  getAllQueues(): RunQueueSnapshot[] {
    return [...this.queues].map(([wkpCode, queue]) => ({ wkpCode, queue: queue.getSnapshot() }))
  }

  private announceAndStart(wkpCode: string): void {
    this.pushQueue(wkpCode)
    const queue = this.queueOf(wkpCode)
    // A run that can't start makes room for the next one.
    for (let item = queue.startNext(); item; item = queue.startNext()) {
      log.info(`[ElectronQueueRuntime] start id=${item.id} appCode=${item.appCode} wkpCode=${wkpCode}`)
      try {
        if (!this.executor) throw new Error('executor not set!')
        this.executor(item)
      } catch (error) {
        log.error('[ElectronQueueRuntime] executor error:', error)
        if (queue.getRunningItem() === item) queue.completeRunning()
      }
      this.pushQueue(wkpCode)
    }
    this.tellOfWaiting(wkpCode)
  }

  private announce(wkpCode: string): void {
    this.pushQueue(wkpCode)
    this.tellOfWaiting(wkpCode)
  }

  private tellOfWaiting(wkpCode: string): void {
    const waiting = this.getQueue(wkpCode).filter(({ status }) => status === 'waiting')
    this.onWaiting(wkpCode, waiting)
  }

  private pushQueue(wkpCode: string): void {
    pushToPages(pushes.runQueueUpdated, { wkpCode, queue: this.getQueue(wkpCode) })
  }

  private refuseScheduledWhileSignedOut(request: RunQueueRequest): void {
    if (request.triggerType === 'scheduled' && !this.scheduledAllowed) throw new Error('登录状态不可用')
  }

  private queueOf(wkpCode: string): RunQueue {
    let queue = this.queues.get(wkpCode)
    if (!queue) {
      queue = new RunQueue()
      this.queues.set(wkpCode, queue)
    }
    return queue
  }
}

export const electronQueueRuntime = new ElectronQueueRuntime()

function createQueueItem(request: QueuedRequest): RunQueueItem {
  return {
    ...request,
    runParams: request.runParams || '{}',
    userDir: request.userDir ?? '',
    is_close_chrome: request.is_close_chrome === undefined || Number(request.is_close_chrome) !== 0 ? 1 : 0,
    id: randomUUID(),
    addedAt: new Date().toISOString(),
    status: 'waiting',
  }
}
