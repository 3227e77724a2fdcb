/*
 * Carries out changes to scheduled tasks and keeps the database, the cron scheduler and the
 * listeners in step. A change is checked first, then stored, then passed to the scheduler and at
 * last announced with a rising version number. The next run is computed here whenever a task is
 * created, switched on or given another rhythm. Triggering itself is handed on to the trigger
 * object built from the same parts.
 */
import { EventEmitter } from '../../../common/event-emitter'
import type { Failure, Outcome } from '../../../common/ipc/contract'
import type {
  ScheduledTask,
  ScheduledTaskChange,
  ScheduledTaskInput,
  ScheduledTaskPage,
  ScheduledTaskQuery,
} from '../../../common/workflows/scheduled-task'
import { CronPolicy, nextOccurrence } from './cron-policy'
import type { NodeCronScheduler } from './cron-scheduler'
import { INVALID_CRON, normalizeCreateInput, normalizeUpdateInput } from './scheduled-task-input'
import type { ScheduledTaskRepository, ScheduledTaskWrite } from './scheduled-task-repository'
import { type ScheduledAiRuntime, type ScheduledTriggerParts, ScheduledTriggers } from './scheduled-triggers'

const NO_TASK = { success: false, error: '任务不存在' } as const
const LONGEST_PREVIEW = 20

type TaskOutcome = Outcome<{ data: ScheduledTask }>

export interface ScheduledTaskParts extends ScheduledTriggerParts {
  scheduler: Pick<NodeCronScheduler, 'addJob' | 'updateJob' | 'removeJob'>
}

/** The one way to make, change and delete scheduled tasks. Input that makes no sense fails with a text for the user. */
export class ScheduledTaskService {
  private readonly events = new EventEmitter()
  private readonly tasks: ScheduledTaskRepository
  private readonly scheduler: ScheduledTaskParts['scheduler']
  private readonly triggers: ScheduledTriggers
  /**
   * Begins at the clock and not at 0, so that versions after a restart are higher than earlier
   * ones as long as the clock hasn't gone back.
   */
  private eventVersion = Date.now()

  constructor(parts: ScheduledTaskParts) {
    this.tasks = parts.tasks
    this.scheduler = parts.scheduler
    this.triggers = new ScheduledTriggers(parts)
  }

  /**
   * Arrow members keep their `this`, so they can be handed over as bare callbacks.
   */
  setAiRuntime = (runtime: ScheduledAiRuntime) => this.triggers.setAiRuntime(runtime)
  activate = () => this.triggers.activate()
  suspend = () => this.triggers.suspend()
  handleTriggeredTask = (taskId: string) => this.triggers.handleTriggeredTask(taskId)

  on(event: 'changed', listener: (change: ScheduledTaskChange) => void): void {
    this.events.on(event, listener)
  }

  off(event: 'changed', listener: (change: ScheduledTaskChange) => void): void {
    this.events.off(event, listener)
  }

  listTasks(query?: ScheduledTaskQuery): { success: true } & ScheduledTaskPage {
    return { success: true, ...this.tasks.listScheduledTasks(query) }
  }

  getTask(id: string): TaskOutcome {
    const data = this.tasks.getScheduledTaskById(id)
    return data ? { success: true, data } : NO_TASK
  }

  validateCronExpr(cronExpr: string): { success: true; valid: boolean } {
    return { success: true, valid: CronPolicy.isValid(cronExpr) }
  }

  getNextRunPreview(cronExpr: string, count = 5): ({ success: true } | Failure) & { data: string[] } {
    if (!CronPolicy.isValid(cronExpr)) return { success: false, error: INVALID_CRON, data: [] }
    const data: string[] = []
    let time = nextOccurrence(cronExpr, Date.now())
    // The count is tested only after a push, so a count of 0 still gives one time, and 50 stops at
    // 20. An expression that has no further occurrence ends the list early.
    while (time !== null) {
      data.push(new Date(time).toISOString())
      time = data.length < Math.min(count, LONGEST_PREVIEW) ? nextOccurrence(cronExpr, time) : null
    }
    return { success: true, data }
  }

  createTask(input: ScheduledTaskInput): { success: true; data: ScheduledTask } {
    const checked = normalizeCreateInput(input)
    // The job is added only once the task is stored, so a failing insert leaves no job for a task
    // that doesn't exist.
    const data = this.tasks.createScheduledTask({ ...checked, nextRunTime: firstRunTime(checked.cronExpr) })
    this.scheduler.addJob(data)
    this.announce('create', data)
    return { success: true, data }
  }

  updateTask(id: string, changes: ScheduledTaskInput): TaskOutcome {
    const current = this.tasks.getScheduledTaskById(id)
    if (!current) return NO_TASK
    const checked = normalizeUpdateInput(changes, current)
    // The next run is counted anew when a task that ends up enabled was off before or has a new
    // expression. Renaming a running task keeps its stored time, and so does changing the
    // expression of one that stays off.
    const startsAnew =
      (changes.enabled ?? current.enabled) && (!current.enabled || checked.cronExpr !== current.cronExpr)
    return this.store('update', id, startsAnew ? { ...checked, nextRunTime: firstRunTime(checked.cronExpr) } : checked)
  }

  /** What fell due while a task was off isn't missed: it begins from now. */
  toggleTask(id: string, enabled: boolean | number): TaskOutcome {
    const current = this.tasks.getScheduledTaskById(id)
    if (!current) return NO_TASK
    // Switching off leaves the stored next run alone, as switching on replaces it anyway.
    return this.store(
      'toggle',
      id,
      enabled ? { enabled: 1, nextRunTime: firstRunTime(current.cronExpr) } : { enabled: 0 },
    )
  }

  deleteTask(id: string): { success: boolean } {
    // Read before the deletion, because the announcement needs the partner's code afterwards.
    const task = this.tasks.getScheduledTaskById(id)
    const success = this.tasks.deleteScheduledTask(id)
    // The job goes even if no row was deleted, so that the scheduler keeps none for a task that is
    // already gone.
    this.scheduler.removeJob(id)
    if (task && success) this.announce('delete', task)
    return { success }
  }

  /**
   * The order matters: the scheduler gets the task as it was read back, and a listener that
   * reloads on the event finds the new state.
   */
  private store(action: 'update' | 'toggle', id: string, changes: ScheduledTaskWrite): TaskOutcome {
    const data = this.tasks.updateScheduledTask(id, changes)
    if (!data) return NO_TASK
    this.scheduler.updateJob(data)
    this.announce(action, data)
    return { success: true, data }
  }

  private announce(action: ScheduledTaskChange['action'], { id: taskId, wkpCode }: ScheduledTask): void {
    // Two changes within one millisecond still get different versions: at time 1000, the first may
    // be 1000 and the second becomes 1001. Listeners can thus tell which of two events is newer.
    this.eventVersion = Math.max(this.eventVersion + 1, Date.now())
    this.events.emit('changed', { action, taskId, wkpCode, version: this.eventVersion } satisfies ScheduledTaskChange)
  }
}

/**
 * Undefined means that the expression has no coming occurrence. A new task is then stored with no
 * next run.
 */
function firstRunTime(cronExpr: string): string | undefined {
  const time = nextOccurrence(cronExpr, Date.now())
  return time === null ? undefined : new Date(time).toISOString()
}
