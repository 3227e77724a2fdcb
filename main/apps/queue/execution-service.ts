import type { RunQueueItem, RunQueueRequest, RunQueueSnapshot } from '../../../common/apps/run-queue'
import type { WorkspaceRemoteDebugPortService } from '../workspaces/remote-debug-ports'
import type { ElectronQueueRuntime } from './queue-runtime'

type Refusal = { success: false; error: string }

/** The one way for an app run into its partner's queue. */
export class ExecutionService {
  constructor(
    private readonly queues: ElectronQueueRuntime,
    private readonly ports: Pick<WorkspaceRemoteDebugPortService, 'resolveUsableRemoteDebugPort'>,
  ) {}

  /** Goes ahead of the scheduled runs that wait. */
  async enqueueFirst(request: RunQueueRequest): Promise<{ success: true; item: RunQueueItem } | Refusal> {
    const refusal = refuseIncomplete(request)
    return refusal ?? { success: true, item: this.queues.enqueueFirst(await this.withPort(request)) }
  }

  async enqueue(request: RunQueueRequest): Promise<{ success: true; item: RunQueueItem } | Refusal> {
    const refusal = refuseIncomplete(request)
    return refusal ?? { success: true, item: this.queues.enqueue(await this.withPort(request)) }
  }

  /** `executed` tells whether the partner was idle and took the run. */
  async enqueueIfIdle(request: RunQueueRequest): Promise<{ success: true; executed: boolean } | Refusal> {
    const refusal = refuseIncomplete(request)
    if (refusal) return refusal
    if (!this.isIdle(request.wkpCode)) return { success: true, executed: false }
    return { success: true, executed: this.queues.enqueueIfIdle(await this.withPort(request)) }
  }

  getQueue(wkpCode: string): { success: true; queue: RunQueueItem[] } {
    return { success: true, queue: this.queues.getQueue(wkpCode) }
  }

  getAllQueues(): { success: true; queues: RunQueueSnapshot[] } {
    return { success: true, queues: this.queues.getAllQueues() }
  }

  /** Takes back a waiting run; one in progress is stopped by its executor. */
  cancel(wkpCode: string, itemId: string): { success: boolean } {
    return { success: this.queues.cancel(wkpCode, itemId) }
  }

  /** A run that starts now needs a port that works now. Behind other runs the partner's Chrome may still hold it. */
  private async withPort(request: RunQueueRequest): Promise<RunQueueRequest & { remoteDebugPort: number }> {
    const requireAvailable = this.isIdle(request.wkpCode)
    const remoteDebugPort = await this.ports.resolveUsableRemoteDebugPort(request.wkpCode, { requireAvailable })
    return { ...request, remoteDebugPort }
  }

  private isIdle(wkpCode: string): boolean {
    return this.queues.getQueue(wkpCode).length === 0
  }
}

function refuseIncomplete(request: RunQueueRequest): Refusal | undefined {
  const missing = (['appCode', 'wkpCode', 'appName'] as const).find(name => !request[name])
  return missing && { success: false, error: `缺少 ${missing} 参数` }
}
