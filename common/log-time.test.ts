/*
 * Checks that `logTime` follows the zone in `TZ`, with one instant that falls in two different
 * months.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { logTime } from './log-time'

afterEach(() => vi.unstubAllEnvs())

it.each([
  ['Asia/Shanghai', '2026-02-01 00:05:09.012'],
  ['America/New_York', '2026-01-31 11:05:09.012'],
])('gives the day and time of %s', (zone, time) => {
  vi.stubEnv('TZ', zone)
  expect(logTime(new Date('2026-01-31T16:05:09.012Z'))).toBe(time)
})
