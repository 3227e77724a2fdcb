/*
 * Drives NodeCronScheduler with a ScheduledTaskRepository on a test database and a fake clock that
 * starts at 08:58:30 in Shanghai. The scheduling tests add a task, sign in, move the time by pass
 * or jump, and compare the run times noted by the trigger, some also the warnings about missed
 * slots.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { log } from '../../logging/product-log'
import { openPartners } from '../testing'
import { nextOccurrence } from './cron-policy'
import { NodeCronScheduler } from './cron-scheduler'
import { ScheduledTaskRepository } from './scheduled-task-repository'
import { computeNextHeartbeatDelay, readSchedulerTiming, systemClock } from './scheduler-timing'

const SECOND = 1_000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE

let tasks: ScheduledTaskRepository
let user: string
/** When the trigger was called, in local time. */
let runs: string[]
const missed = () => vi.mocked(log.warn).mock.calls.filter(([line]) => String(line).includes('missed execution'))
/**
 * The Swedish format reads 2026-10-20 08:59:00, and the slice cuts off the year and its dash.
 */
const local = () => new Date().toLocaleString('sv').slice(5)
const pass = (ms: number) => vi.advanceTimersByTime(ms)
/** The clock moves and no timer notices, as in sleep. */
const jump = (ms: number) => vi.setSystemTime(Date.now() + ms)

beforeEach(async () => {
  user = 'ann'
  runs = []
  tasks = new ScheduledTaskRepository((await openPartners()).database, () => user)
  vi.stubEnv('TZ', 'Asia/Shanghai')
  vi.useFakeTimers({ now: new Date('2026-10-20T08:58:30+08:00') })
  vi.spyOn(log, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

function addTask(cronExpr: string) {
  const nextRunTime = new Date(nextOccurrence(cronExpr, Date.now()) ?? 0).toISOString()
  return tasks.createScheduledTask({ wkpCode: 'W1', appCode: 'A', cronExpr, nextRunTime })
}

/** As after a start of the program. Its triggers never end. */
function signIn() {
  const never = () => () => {}
  const scheduler = new NodeCronScheduler(tasks, { power: { onResume: never, onSuspend: never } })
  scheduler.setTriggerHandler(id => {
    runs.push(local())
    tasks.updateLastRunTime(id, new Date().toISOString())
    return new Promise(() => {})
  })
  // Without init there is no zone check, so the heartbeat is the scheduler's only timer. The test
  // that expects zero timers relies on this.
  scheduler.activate()
  return scheduler
}

it('runs each slot at its time while the last one still goes on, and not again after a crash', () => {
  addTask('* * * * *')
  const crashing = signIn()
  // This leads to 09:00:05. The second scheduler shares no memory with the first, so only the
  // stored times keep it from running 09:00 again.
  pass(95 * SECOND)
  crashing.suspend()
  signIn()
  pass(MINUTE)
  expect(runs).toEqual(['10-20 08:59:00', '10-20 09:00:00', '10-20 09:01:00'])
})

it.each([
  [59, 1, 0],
  [60, 0, 1],
])('at a sign-in %i s after the time: %i runs and %i warnings', (late, runCount, warningCount) => {
  addTask('0 9 * * *')
  signIn().suspend()
  // The slot is 90 seconds away, so the sign-in comes at 09:00:59, still within the window, or at
  // 09:01:00, just outside.
  pass((90 + late) * SECOND)
  signIn()
  pass(HOUR)
  expect([runs.length, missed().length]).toEqual([runCount, warningCount])
})

it('passes all slots of a night at once', () => {
  addTask('* * * * *')
  signIn()
  jump(8 * HOUR)
  // The heartbeat at 16:58:35 runs the slot of 16:58, 35 seconds late, and covers the 479 slots
  // from 08:59 to 16:57 with one warning that names the first.
  pass(35 * SECOND)
  expect(missed()).toEqual([[expect.stringContaining('dueAt=2026-10-20T00:59:00.000Z')]])
  expect(runs).toEqual(['10-20 16:58:35', '10-20 16:59:00'])
})

it.each([
  ['two hours runs nothing twice', 2 * HOUR, ['10-20 09:00:00', '10-21 09:00:00']],
  ['a year begins anew', 365 * 24 * HOUR, ['10-20 09:00:00', '10-21 09:00:00']],
])('a clock set back by %s', (_, setback, expected) => {
  addTask('0 9 * * *')
  signIn()
  pass(2 * MINUTE)
  // It is 09:00:30 and tomorrow's run is stored. Two hours back, 09:00 comes again and must stay
  // silent. A year back, the stored run is far ahead, and the second run expected is that of 21
  // October 2025, whose year local hides.
  jump(-setback)
  pass(27 * HOUR)
  expect(runs).toEqual(expected)
})

it('keeps to the local time of a new place, and runs once in an hour that comes twice', () => {
  addTask('0 9 * * *')
  addTask('30 2 25 10 *')
  vi.stubEnv('TZ', 'Europe/Berlin')
  // Now it is 02:58:30 in Berlin. The second task was stored for 02:30 in Shanghai, which is 20:30
  // in Berlin the evening before, and must not run then.
  jump(4 * 24 * HOUR)
  signIn()
  pass(28 * HOUR)
  expect(runs).toEqual(['10-24 09:00:00', '10-25 02:30:00'])
})

it('looks for a new time zone while there is no task', () => {
  const never = () => () => {}
  const clock = { ...systemClock(), refreshTimeZone: vi.fn() }
  new NodeCronScheduler(tasks, { clock, power: { onResume: never, onSuspend: never } }).init()
  pass(HOUR)
  clock.refreshTimeZone.mockClear()
  pass(MINUTE)
  expect(clock.refreshTimeZone).toHaveBeenCalled()
})

it('runs a slot once although its next run cannot be stored', () => {
  addTask('* * * * *')
  vi.spyOn(tasks, 'updateNextRunTime').mockImplementation(() => expect.fail('The disk is full.'))
  signIn()
  // The row keeps 08:59 as its next run throughout, so the later slots rest on what the job itself
  // remembers.
  pass(3 * MINUTE)
  expect(runs).toEqual(['10-20 08:59:00', '10-20 09:00:00', '10-20 09:01:00'])
  expect(missed()).toEqual([])
})

it("runs nothing of another user's, and keeps no timer for it", () => {
  addTask('* * * * *')
  const scheduler = signIn()
  user = 'bob'
  scheduler.reload()
  expect(vi.getTimerCount()).toBe(0)
  expect(tasks.listScheduledTasks().totalCount).toBe(0)
})

it('wakes sooner the nearer a run is', () => {
  const timing = readSchedulerTiming({ KORVANE_SCHEDULER_IDLE_HEARTBEAT_MS: '0.5' })
  // With 75 seconds left the wait is 15, which ends 60 before the run. From there the steps are 5
  // seconds, or what is left if that is less, but at least 1.
  const delays = [600, 75, 61, 60, 3, 0.4, -5].map(left => computeNextHeartbeatDelay(left * SECOND, timing) / SECOND)
  expect(delays).toEqual([30, 15, 1, 5, 3, 1, 1])
})
