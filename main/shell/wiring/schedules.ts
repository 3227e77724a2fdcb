/*
 * Builds the cron scheduler and the scheduled task service and joins them, so that a due trigger
 * ends up in the service.
 */
import { desktopShell } from '../../../platform/desktop-shell/main'
import type { ExecutionService } from '../../apps/queue/execution-service'
import { NodeCronScheduler } from '../../workflows/schedules/cron-scheduler'
import { ScheduledTaskService } from '../../workflows/schedules/scheduled-task-service'
import type { Repositories } from './repositories'

export function createScheduler({ scheduledTaskRepository }: Repositories): NodeCronScheduler {
  const { app, system } = desktopShell()
  // Unpackaged builds are always verbose. A packaged one needs exactly "1" in the variable; "true"
  // leaves it quiet.
  const verbose = !app.isPackaged || process.env.KORVANE_SCHEDULER_VERBOSE_LOGS === '1'
  return new NodeCronScheduler(scheduledTaskRepository, { power: system, verbose })
}

export function createScheduledTaskService(
  repositories: Repositories,
  scheduler: NodeCronScheduler,
  execution: ExecutionService,
): ScheduledTaskService {
  const service = new ScheduledTaskService({
    tasks: repositories.scheduledTaskRepository,
    settings: repositories.settingsRepository,
    cache: repositories.workspaceCache,
    runLogs: repositories.runLogRepository,
    scheduler,
    execution,
  })
  // The service takes the scheduler in its constructor, so the way back can only be set
  // afterwards. The method is passed without its object and must therefore carry its own binding.
  scheduler.setTriggerHandler(service.handleTriggeredTask)
  return service
}
