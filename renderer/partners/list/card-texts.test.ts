/*
 * Checks the short texts of a partner card: which conversations are named, which run comes next
 * and how its time is written.
 */
import { expect, it } from 'vitest'
import { formatNextSchedule, getNextScheduledRunAt, getRunningTaskPreviews } from './card-texts'

it('names the first conversations that are at work', () => {
  const task = (id: string, summary: string, status: 'running' | 'completed' = 'running') => ({ id, summary, status })
  const tasks = [
    task('a', '完成的', 'completed'),
    task('b', ` ${'长'.repeat(25)}`),
    task('c', ' \n '),
    task('d', '第三个'),
  ]
  // The finished task takes up no place, and d falls outside the default of two. Title b loses its
  // leading space and is cut from 25 letters to 24.
  expect(getRunningTaskPreviews(tasks)).toEqual([
    { id: 'b', title: `${'长'.repeat(24)}…` },
    { id: 'c', title: '进行中任务' },
  ])
})

it('finds the next run of the schedules that are on', () => {
  const now = Date.parse('2026-03-02T09:00:00Z')
  const schedule = (nextRunTime: string | null, enabled: 0 | 1 = 1) => ({ nextRunTime, enabled })
  const schedules = [
    schedule('2026-03-02T12:00:00Z'),
    schedule('2026-03-02T11:00:00Z'),
    schedule('2026-03-02T10:00:00Z', 0),
    schedule('2026-03-02T08:59:59Z'),
    schedule('soon'),
    schedule(null),
  ]
  // 10:00 is switched off, 08:59:59 is over, and the last two give no date, which leaves 11:00
  // before 12:00.
  expect(getNextScheduledRunAt(schedules, now)).toBe('2026-03-02T11:00:00.000Z')
  // A run due at this very moment still counts.
  expect(getNextScheduledRunAt([schedule('2026-03-02T09:00:00Z')], now)).toBe('2026-03-02T09:00:00.000Z')
  expect(getNextScheduledRunAt([schedule(null)], now)).toBeUndefined()
})

// The dates are built in local time, where month 2 is March, so the test does not depend on the
// time zone.
it.each([
  [new Date(2026, 2, 2, 18, 5), '18:05'],
  [new Date(2026, 2, 3, 9, 5), '3月3日 09:05'],
  [undefined, undefined],
])('tells when %s is', (time, text) => {
  expect(formatNextSchedule(time?.toISOString(), new Date(2026, 2, 2, 9))).toBe(text)
})
