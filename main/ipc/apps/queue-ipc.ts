/*
 * Connects the run queue's channels to the execution service, wrapping the calls in `outcomeOf`
 * except for cancelling, whose answer goes back as the service gives it.
 */
import { runQueue } from '../../../common/ipc/channels/apps'
import type { ExecutionService } from '../../apps/queue/execution-service'
import { handleFamily } from '../../desktop/handle-family'
import { outcomeOf } from '../outcome'

export function registerQueueIpc(service: ExecutionService): void {
  handleFamily(runQueue, {
    // A run that names no trigger counts as manual; a given trigger type is kept.
    enqueueFirst: (_context, run) =>
      outcomeOf(runQueue.enqueueFirst, () =>
        service.enqueueFirst({ ...run, triggerType: run.triggerType ?? 'manual' }),
      ),
    get: (_context, partner) => outcomeOf(runQueue.get, () => service.getQueue(partner.wkpCode)),
    getAll: () => outcomeOf(runQueue.getAll, () => service.getAllQueues()),
    cancel: (_context, { wkpCode, itemId }) => service.cancel(wkpCode, itemId),
  })
}
