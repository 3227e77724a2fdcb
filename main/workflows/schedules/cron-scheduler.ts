/*
 * Keeps one job in memory for each enabled task with a valid expression, and a heartbeat timer
 * that wakes a scan. A scan reads the tasks from the store again, lets dueSlot tell for each what
 * was missed, what is due and what comes next, stores the next run and then starts the handler
 * without waiting for it. When the scan ends, even by an error, the nearest next run decides the
 * following heartbeat. setTriggerHandler has to come before activate, since a slot that falls due
 * without a handler is used up with a mere warning.
 */
import type { ScheduledTask } from '../../../common/workflows/scheduled-task'
import type { ShellSystem } from '../../../platform/desktop-shell/types'
import { log } from '../../logging/product-log'
import { CronPolicy, nextOccurrence } from './cron-policy'
import { dueSlot } from './due-slot'
import type { ScheduledTaskRepository, TaskTiming } from './scheduled-task-repository'
import { computeNextHeartbeatDelay, readSchedulerTiming, type SchedulerClock, systemClock } from './scheduler-timing'

const SCOPE = '[NodeCronScheduler]'
const RESUME_SCAN_DELAY_MS = 5_000

/** All times are milliseconds. */
interface ScheduledJob {
  taskName: string
  registeredAt: number
  /**
   * Null when the expression has no further run. The heartbeat then treats it as infinitely far
   * away.
   */
  lastKnownNextRun: number | null
  /** The store refused the next run, so its own is behind. */
  isNextRunUnsaved: boolean
  /**
   * The time at which the slot was due, not the time it started. Comparing it with a slot from
   * dueSlot is what stops a second dispatch within the trigger window.
   */
  lastDispatchedSlotAt?: number
  /**
   * This and the two times below serve only the log line made by describe.
   */
  lastTriggerStartedAt?: number
  lastTriggerCompletedAt?: number
  lastMissedAt?: number
}

export interface SchedulerSurroundings {
  clock?: SchedulerClock
  power: Pick<ShellSystem, 'onSuspend' | 'onResume'>
  /** Logs every heartbeat too. */
  verbose?: boolean
}

/** Hands each slot of the user's enabled tasks to the trigger handler, once and in time or not at all. */
export class NodeCronScheduler {
  private readonly timing = readSchedulerTiming()
  private readonly clock: SchedulerClock
  private readonly jobs = new Map<string, ScheduledJob>()
  private handler: ((taskId: string) => Promise<unknown>) | undefined
  private cancelHeartbeat: (() => void) | undefined
  private isActive = false
  private cancelZoneCheck: (() => void) | undefined
  /**
   * The handler is called inside the scan and may call addJob or updateJob before its first await.
   * The nested scan is then skipped, and the outer one still sets the heartbeat for the new job
   * when it ends.
   */
  private isScanning = false
  private isPowerBound = false

  constructor(
    private readonly tasks: Pick<ScheduledTaskRepository, 'listEnabledScheduledTasks' | 'updateNextRunTime'>,
    private readonly surroundings: SchedulerSurroundings,
  ) {
    this.clock = surroundings.clock ?? systemClock()
  }

  setTriggerHandler(handler: (taskId: string) => Promise<unknown>): void {
    this.handler = handler
  }

  init(): void {
    this.bindPowerEvents()
    this.followTimeZone()
    const config = Object.entries(this.timing).map(([name, value]) => `${name}=${value}`)
    log.info(`${SCOPE} init config ${config.join(' ')}`)
    this.reload()
  }

  activate(): void {
    if (this.isActive) return
    this.isActive = true
    this.reload()
  }

  /** Triggers that have started run on. */
  suspend(): void {
    this.isActive = false
    // Cleared before the call below, which cancels the heartbeat and sets no new one when there
    // are no jobs.
    this.jobs.clear()
    this.scheduleNextHeartbeat('sync')
  }

  reload(): void {
    if (!this.isActive) return
    log.info(`${SCOPE} reload start`)
    const tasks = this.tasks.listEnabledScheduledTasks()
    // Jobs whose task is no longer enabled stay in the map here. The scan at the end removes them.
    for (const task of tasks) this.register(task)
    log.info(`${SCOPE} initialized ${tasks.length} scheduled jobs`)
    this.scanDueTasks('scheduler-reload')
  }

  addJob(task: ScheduledTask): void {
    if (this.isActive && task.enabled && this.register(task)) this.scanDueTasks('job-added')
  }

  updateJob(task: ScheduledTask): void {
    if (task.enabled) this.addJob(task)
    else this.removeJob(task.id)
  }

  removeJob(taskId: string): void {
    this.jobs.delete(taskId)
    this.scheduleNextHeartbeat('sync')
  }

  /** Never fails, and never waits for a trigger: that of a prompt lasts a whole turn. */
  scanDueTasks(source: string): void {
    if (!this.isActive) return
    if (this.isScanning) {
      this.detail(`skip due scan source=${source} reason=scan-in-progress`)
      return
    }
    this.isScanning = true
    try {
      // Comes before the scan, since every occurrence in it is computed in local time.
      this.clock.refreshTimeZone()
      this.scan(source, this.clock.now())
    } catch (error) {
      log.error(`${SCOPE} due scan failed source=${source}:`, error)
    } finally {
      this.isScanning = false
      // Runs after a failed scan too, so one error of the store does not end the scheduling while
      // jobs exist.
      this.scheduleNextHeartbeat('scan-finished')
    }
  }

  private scan(source: string, now: number): void {
    const tasks = this.tasks.listEnabledScheduledTasks()
    this.detail(`due scan start source=${source} taskCount=${tasks.length} now=${iso(now)}`)
    const enabled = new Set(tasks.map(({ id }) => id))
    for (const id of this.jobs.keys()) if (!enabled.has(id)) this.jobs.delete(id)

    const occurrenceOf = rememberingOccurrences()
    for (const task of tasks) {
      // A handler started earlier in this loop may have called suspend. Going on would register
      // jobs again in a map that was just cleared.
      if (!this.isActive) return
      // A task may be enabled in the store without addJob having been called. canRegister is asked
      // first because register warns, and a bad expression would otherwise fill the log with every
      // scan.
      const job = this.jobs.get(task.id) ?? (CronPolicy.canRegister(task) && this.register(task))
      if (!job) continue
      // If the store refused 09:01 after the slot of 09:00 ran, the row still says 09:00. Only the
      // remembered time then keeps that slot from counting as open.
      const stored = job.isNextRunUnsaved ? job.lastKnownNextRun : timeOf(task.nextRunTime)
      const { missedSince, run, next } = dueSlot({
        now,
        stored,
        lastRun: timeOf(task.lastRunTime),
        windowMs: this.timing.triggerWindowMs,
        next: after => occurrenceOf(task.cronExpr, after),
      })
      const label = `task=${task.id} taskName=${job.taskName} source=${source}`
      const isMissed = missedSince !== undefined && missedSince !== job.lastDispatchedSlotAt
      const isDue = run !== undefined && run !== job.lastDispatchedSlotAt

      // The next run is stored before this one starts, so a crash in between runs nothing twice.
      if (isDue) job.lastDispatchedSlotAt = run
      job.lastKnownNextRun = next
      // Compared with the row and not with the remembered time, so a write that failed is tried
      // again at the next scan.
      if (next !== timeOf(task.nextRunTime)) {
        this.persistNextRun(
          task.id,
          job,
          isDue ? 'window-dispatched' : isMissed ? 'window-missed' : 'bootstrap-next-run',
        )
      }
      // Missed and due can both hold in one scan: after a sleep from 08:58 to 16:58 the slots
      // since 08:59 are reported once and that of 16:58 still runs.
      if (isMissed) {
        job.lastMissedAt = now
        log.warn(`${SCOPE} missed execution ${label} dueAt=${iso(missedSince)} now=${iso(now)} nextRun=${iso(next)}`)
        const state = `cron="${task.cronExpr}" lastRun=${task.lastRunTime ?? 'none'} registeredAt=${iso(job.registeredAt)}`
        log.info(`${SCOPE} task snapshot reason=execution-missed ${state} ${describe(task.id, job)}`)
      }
      if (isDue) {
        job.lastTriggerStartedAt = now
        log.info(`${SCOPE} triggering ${label} dueAt=${iso(run)} driftMs=${now - run} nextRun=${iso(next)}`)
        void this.trigger(task.id, job, run)
      } else if (run !== undefined) {
        this.detail(`${label} result=already-dispatched`)
      }
    }
  }

  private register(task: TaskTiming): ScheduledJob | undefined {
    const { id, cronExpr } = task
    if (!CronPolicy.canRegister(task)) {
      log.warn(`${SCOPE} invalid cron expression for task ${id}: "${cronExpr}"`)
      this.jobs.delete(id)
      return undefined
    }
    // Assigns into the existing job instead of replacing it. A reload thus keeps
    // lastDispatchedSlotAt, and a trigger still under way notes its end on the job that is in the
    // map.
    const job = Object.assign(this.jobs.get(id) ?? { registeredAt: this.clock.now() }, {
      taskName: task.taskName || task.targetName,
      lastKnownNextRun: timeOf(task.nextRunTime),
      isNextRunUnsaved: false,
    })
    this.jobs.set(id, job)
    const times = `nextRun=${iso(job.lastKnownNextRun)} registeredAt=${iso(job.registeredAt)}`
    log.info(`${SCOPE} registered job task=${id} taskName=${job.taskName} cron="${cronExpr}" ${times}`)
    return job
  }

  private persistNextRun(taskId: string, job: ScheduledJob, reason: string): void {
    const next = job.lastKnownNextRun
    try {
      // Null is passed on as such, because iso would turn it into the word none.
      this.tasks.updateNextRunTime(taskId, next === null ? null : iso(next))
      job.isNextRunUnsaved = false
      this.detail(`persisted nextRun task=${taskId} nextRun=${iso(next)} reason=${reason}`)
    } catch (error) {
      // The error stops here because the slot is already marked as dispatched. If it went up, the
      // scan would break off, this slot would not start and the remaining tasks would have to
      // wait.
      job.isNextRunUnsaved = true
      log.error(`${SCOPE} persist nextRun failed task=${taskId} reason=${reason}:`, error)
    }
  }

  private async trigger(taskId: string, job: ScheduledJob, dueAt: number): Promise<void> {
    const label = `task=${taskId} taskName=${job.taskName}`
    if (!this.handler) return log.warn(`${SCOPE} trigger handler missing for ${label}`)
    try {
      // The await also catches a rejection, which nobody else would see since scan does not keep
      // the promise. A failed trigger leaves lastTriggerCompletedAt as it was.
      await this.handler(taskId)
      job.lastTriggerCompletedAt = this.clock.now()
      log.info(`${SCOPE} trigger finished ${label} dueAt=${iso(dueAt)}`)
    } catch (error) {
      log.error(`${SCOPE} trigger task ${label} error:`, error)
    }
  }

  private scheduleNextHeartbeat(reason: string): void {
    this.cancelHeartbeat?.()
    this.cancelHeartbeat = undefined
    if (this.jobs.size === 0) return
    // A run 75 seconds away gives a wait of 15 seconds by the default timing, and one already past
    // gives 1 second.
    const nearest = Math.min(...[...this.jobs.values()].map(job => job.lastKnownNextRun ?? Number.POSITIVE_INFINITY))
    const delayMs = computeNextHeartbeatDelay(nearest - this.clock.now(), this.timing)
    this.detail(`schedule next heartbeat reason=${reason} delayMs=${delayMs}`)
    this.cancelHeartbeat = this.clock.after(delayMs, () => {
      if (this.surroundings.verbose) {
        this.detail(`heartbeat jobs=${this.jobs.size} ${[...this.jobs].map(entry => describe(...entry)).join(' | ')}`)
      }
      this.scanDueTasks(`scheduler-heartbeat:${reason}`)
    })
  }

  /** Also without any task: the first one is worded by the time that the program takes for local. */
  private followTimeZone(): void {
    // Cancelling first keeps a second init from starting a second chain of checks. suspend does
    // not end this chain.
    this.cancelZoneCheck?.()
    this.clock.refreshTimeZone()
    this.cancelZoneCheck = this.clock.after(this.timing.idleHeartbeatMs, () => this.followTimeZone())
  }

  /** Only a help: the heartbeat finds every slot without them. */
  private bindPowerEvents(): void {
    if (this.isPowerBound) return
    this.isPowerBound = true
    const { power } = this.surroundings
    power.onSuspend(() => log.warn(`${SCOPE} system suspend detected`))
    power.onResume(() => {
      log.warn(`${SCOPE} system resume detected, scheduling due scan`)
      // This timer is not cancelled by suspend; scanDueTasks returns at once if the scheduler is
      // no longer active.
      this.clock.after(RESUME_SCAN_DELAY_MS, () => this.scanDueTasks('system-resume'))
    })
  }

  private detail(line: string): void {
    if (this.surroundings.verbose) log.info(`${SCOPE} ${line}`)
  }
}

/** Many tasks share an expression. The answers hold for one scan only, since the time zone may change. */
function rememberingOccurrences(): typeof nextOccurrence {
  const known = new Map<string, number | null>()
  return (cronExpr, after) => {
    const key = `${after} ${cronExpr}`
    // Asks has and not the value, because null is a valid answer and would otherwise be computed
    // again for each task that shares the expression.
    if (!known.has(key)) known.set(key, nextOccurrence(cronExpr, after))
    return known.get(key) ?? null
  }
}

const timeOf = (text: string | null): number | null => (text === null ? null : Date.parse(text))

const iso = (time: number | null | undefined): string =>
  typeof time === 'number' ? new Date(time).toISOString() : 'none'

const describe = (taskId: string, job: ScheduledJob): string =>
  [
    taskId,
    job.taskName,
    `next=${iso(job.lastKnownNextRun)}`,
    `lastDispatch=${iso(job.lastDispatchedSlotAt)}`,
    `lastStart=${iso(job.lastTriggerStartedAt)}`,
    `lastFinish=${iso(job.lastTriggerCompletedAt)}`,
    `lastMissed=${iso(job.lastMissedAt)}`,
  ].join(':')
