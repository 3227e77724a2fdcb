/*
 * Tests that a cron expression survives the trip through the form, and that odd form states still
 * build a valid one. Schedules are compared by their next times, since buildCron may write the
 * same schedule as another text.
 */
import { CronExpressionParser } from 'cron-parser'
import { expect, it } from 'vitest'
import {
  buildCron,
  type CronFormState,
  DEFAULT_FREQUENCY,
  describeCron,
  describeRestart,
  parseCronToForm,
} from './cron-form'

/**
 * A fixed start makes both sides count from the same moment.
 */
const nextTimes = (cron: string) =>
  CronExpressionParser.parse(cron, { currentDate: '2026-03-01T00:00:30' })
    .take(8)
    .map(time => time.getTime())

// '00 09 * * *' comes back as '0 9 * * *', with the same times. A weekday of 7 opens as advanced
// because the weekly form knows only 0 to 6.
it.each([
  ['00 09 * * *', 'daily', '每天 09:00'],
  ['30 18 * * 0', 'weekly', '每周日 18:30'],
  ['*/05 * * * *', 'interval', '每 05 分钟'],
  ['*/45 * * * *', 'interval', '每 45 分钟（每小时从 0 分重新计算）'],
  ['0 */3 * * *', 'interval', '每 3 小时'],
  ['0 */5 * * *', 'interval', '每 5 小时（每天从 0 点重新计算）'],
  ['*/60 * * * *', 'advanced', '每 60 分钟'],
  ['0 */24 * * *', 'advanced', '每 24 小时'],
  ...['0 9 * * 7', '0 9 * * 1-5', '0 9 * * MON', '0 9 * 1 *', '30 */3 * * *', '*/5 * 1 * *', '0 0 9 * * *'].map(
    cron => [cron, 'advanced', '自定义'],
  ),
])('opens %s on the tab "%s" and writes it back with the same times', (cron, mode, words) => {
  const form = parseCronToForm(cron)
  expect(form.mode).toBe(mode)
  expect(nextTimes(buildCron(form))).toEqual(nextTimes(cron))
  expect(describeCron(cron) + describeRestart(cron)).toBe(words)
})

// Times that don't parse, '24:00' among them, fall back to 09:00. A step of 2.7 is cut to 2, and
// the default step of 30 to 23 once the unit is hours.
it.each<[Partial<CronFormState>, string]>([
  [{ dailyTime: '' }, '0 9 * * *'],
  [{ mode: 'weekly', weekTime: '24:00', weekDay: 0 }, '0 9 * * 0'],
  [{ mode: 'interval', intervalValue: Number.NaN }, '*/1 * * * *'],
  [{ mode: 'interval', intervalValue: 2.7, intervalUnit: 'hour' }, '0 */2 * * *'],
  [{ mode: 'interval', intervalUnit: 'hour' }, '0 */23 * * *'],
])('builds a valid expression of %o', (change, cron) => {
  expect(buildCron({ ...DEFAULT_FREQUENCY, ...change })).toBe(cron)
})
