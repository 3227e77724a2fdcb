import type { RunQueueSnapshot } from '../../../common/apps/run-queue'
import { log } from '../../logging/product-log'

/** Whatever works in the user's name while the user is away. */
export interface UnattendedWork {
  runQueues: {
    setScheduledAllowed(allowed: boolean): void
    cancelWaitingScheduled(): void
    getAllQueues(): RunQueueSnapshot[]
  }
  /** Ends the app run of a partner. */
  executor: { stopInstance(wkpCode: string): Promise<unknown> }
  scheduler: { activate(): void; suspend(): void }
  /** Suspending also ends the sessions that prompts have started. */
  scheduledTasks: { activate(): void; suspend(): Promise<void> }
  /** Through it people reach partners by chat. */
  gateway: { start(): Promise<void>; stop(): Promise<void> }
}

/** Lets unattended work run only while the cloud has confirmed the user's login. */
export class SignedInGate {
  private isOpen = false

  constructor(private readonly work: UnattendedWork) {}

  async open(): Promise<void> {
    const { runQueues, scheduledTasks, scheduler, gateway } = this.work
    this.isOpen = true
    runQueues.setScheduledAllowed(true)
    scheduledTasks.activate()
    scheduler.activate()
    await gateway.start()
    // The user may have signed out while the gateway connected.
    if (!this.isOpen) await gateway.stop()
  }

  async close(): Promise<void> {
    this.isOpen = false
    await this.stopScheduledWork()
    await this.work.gateway.stop()
  }

  /** Closes without waiting. False when the gate was closed already. */
  slam(): boolean {
    if (!this.isOpen) return false
    this.isOpen = false
    this.stopScheduledWork().catch(error => log.error('[auth] scheduled work stop failed', error))
    this.work.gateway.stop().catch(error => log.error('[auth] gateway stop failed', error))
    return true
  }

  /** Nothing here waits before everything has been told, so whatever comes next finds the user signed out. */
  private async stopScheduledWork(): Promise<void> {
    const { runQueues, executor, scheduledTasks, scheduler } = this.work
    scheduler.suspend()
    const sessionsEnd = scheduledTasks.suspend()
    runQueues.setScheduledAllowed(false)
    runQueues.cancelWaitingScheduled()
    const runsEnd = runQueues
      .getAllQueues()
      .filter(({ queue }) =>
        queue.some(({ status, triggerType }) => status === 'running' && triggerType === 'scheduled'),
      )
      .map(async ({ wkpCode }) => {
        try {
          await executor.stopInstance(wkpCode)
        } catch (error) {
          log.error('[auth] task stop failed', error)
        }
      })
    await Promise.all([sessionsEnd, ...runsEnd])
  }
}
