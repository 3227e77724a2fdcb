import { runQueue } from '../../../common/ipc/channels/apps'
import type { ExecutionService } from '../../apps/queue/execution-service'
import { handleFamily } from '../../desktop/handle-family'
import { outcomeOf } from '../outcome'

const { enqueueFirst, ...queues } = runQueue

export function registerQueueIpc(service: ExecutionService): void {
  handleFamily(queues, {
    get: (_context, partner) => outcomeOf(queues.get, () => service.getQueue(partner.wkpCode)),
    getAll: () => outcomeOf(queues.getAll, () => service.getAllQueues()),
    cancel: (_context, { wkpCode, itemId }) => service.cancel(wkpCode, itemId),
  })
}

/** Apart from the others, since a run that nobody can execute would be lost without a word. */
export function registerRunStartIpc(service: ExecutionService): void {
  handleFamily(
    { enqueueFirst },
    {
      enqueueFirst: (_context, run) =>
        outcomeOf(enqueueFirst, () => service.enqueueFirst({ ...run, triggerType: run.triggerType ?? 'manual' })),
    },
  )
}
