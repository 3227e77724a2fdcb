/*
 * Connects the scheduled task channels to their service and passes the service's `changed` events
 * on to the windows. Requests other than the list go through `outcomeOf`, which is given the
 * channel concerned.
 */
import { scheduledTask as channels } from '../../../common/ipc/channels/apps'
import { pushes } from '../../../common/ipc/channels/pushes'
import type { ScheduledTaskChange } from '../../../common/workflows/scheduled-task'
import { handleFamily } from '../../desktop/handle-family'
import { pageErrorText } from '../../desktop/page-error-text'
import { pushToWindows } from '../../desktop/push'
import type { ScheduledTaskService } from '../../workflows/schedules/scheduled-task-service'
import { outcomeOf } from '../outcome'

/**
 * Kept as one function for the whole module, because `off` can only remove the very function that
 * `on` was given.
 */
const pushChange = (change: ScheduledTaskChange) => pushToWindows(pushes.scheduledTaskChanged, change)

export function registerScheduledTaskIpc(service: ScheduledTaskService): void {
  // Removing before adding keeps a second registration on the same service from pushing each
  // change twice.
  service.off('changed', pushChange)
  service.on('changed', pushChange)
  handleFamily(channels, {
    // Pages ask for the list all the time, so its failures stay out of the log.
    list: (_context, query) => {
      try {
        return service.listTasks(query)
      } catch (error) {
        return { success: false as const, error: pageErrorText(error) }
      }
    },
    get: (_context, task) => outcomeOf(channels.get, () => service.getTask(task.id)),
    // The default comes before the spread, so `valid` is false when the outcome brings no `valid`
    // of its own, as after a failure.
    validateCron: async (_context, input) => ({
      valid: false,
      ...(await outcomeOf(channels.validateCron, () => service.validateCronExpr(input.cronExpr))),
    }),
    // In the same way, `data` stays an empty list unless the outcome brings its own.
    previewNextRuns: async (_context, input) => ({
      data: [],
      ...(await outcomeOf(channels.previewNextRuns, () => service.getNextRunPreview(input.cronExpr, input.count))),
    }),
    create: (_context, task) => outcomeOf(channels.create, () => service.createTask(task)),
    update: (_context, task) => outcomeOf(channels.update, () => service.updateTask(task.id, task)),
    delete: (_context, task) => outcomeOf(channels.delete, () => service.deleteTask(task.id)),
    toggle: (_context, task) => outcomeOf(channels.toggle, () => service.toggleTask(task.id, task.enabled)),
  })
}
