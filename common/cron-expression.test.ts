/*
 * Pins down how cron texts are read and which instant comes next, in UTC, in zones that change
 * their clocks and by the machine's own clock. Tables of cases hold an expression, a starting
 * instant and the expected one. The current time is used only where the result can't depend on it.
 */
import { describe, expect, it } from 'vitest'
import { nextRunTime, parseCronExpression } from './cron-expression'

describe('cron expressions', () => {
  // The leap day needs the full eight years of search, since 2100 has no 29 February.
  it.each([
    ['every minute, strictly later', '* * * * *', '2026-03-05T09:00:00Z', '2026-03-05T09:01:00.000Z'],
    ['a second before the minute', '0 9 * * *', '2026-03-05T08:59:59Z', '2026-03-05T09:00:00.000Z'],
    ['weekdays only', '0 9 * * 1-5', '2026-03-06T09:00:00Z', '2026-03-09T09:00:00.000Z'],
    ['names, and 7 as Sunday', '30 6 * Apr 7', '2026-03-06T09:00:00Z', '2026-04-05T06:30:00.000Z'],
    ['lists and steps', '5,50-59/5 */6 * * *', '2026-03-05T12:51:00Z', '2026-03-05T12:55:00.000Z'],
    ['either day when both are named', '0 0 13 * fri', '2026-03-05T12:00:00Z', '2026-03-06T00:00:00.000Z'],
    ['a leap day', '0 0 29 2 *', '2096-03-01T00:00:00Z', '2104-02-29T00:00:00.000Z'],
  ])('finds the next time: %s', (_case, expression, after, expected) => {
    expect(nextRunTime(expression, new Date(after), 'UTC')?.toISOString()).toBe(expected)
  })

  it('gives nothing for a day that never comes', () => {
    expect(nextRunTime('0 0 30 2 *', new Date(), 'UTC')).toBeUndefined()
  })

  // On 8 March 02:30 doesn't exist; read with the old offset of -5 hours it is 07:30Z, which the
  // clock shows as 03:30. On 1 November 01:30 comes at 05:30Z and 06:30Z, and the fixed hour drops
  // the second.
  it.each([
    ['an ordinary day', '0 9 * * *', '2026-07-01T00:00:00Z', '2026-07-01T13:00:00.000Z'],
    [
      'a reading that is skipped runs after the change',
      '30 2 * * *',
      '2026-03-08T05:00:00Z',
      '2026-03-08T07:30:00.000Z',
    ],
    ['a reading that comes twice runs once', '30 1 * * *', '2026-11-01T05:30:00Z', '2026-11-02T06:30:00.000Z'],
    ['but every ten minutes goes on', '*/10 * * * *', '2026-11-01T05:50:00Z', '2026-11-01T06:00:00.000Z'],
  ])('follows the clock of the zone: %s', (_case, expression, after, expected) => {
    expect(nextRunTime(expression, new Date(after), 'America/New_York')?.toISOString()).toBe(expected)
  })

  // At 01:00Z the clock jumps from 23:00 to midnight, so the run of the 28th falls at 00:30 on the
  // 29th. A search that began with the 29th would miss it.
  it('finds a run that a skipped hour has moved past midnight', () => {
    const next = nextRunTime('30 23 * * *', new Date('2026-03-29T01:29:59Z'), 'America/Nuuk')
    expect(next?.toISOString()).toBe('2026-03-29T01:30:00.000Z')
  })

  it("goes by this machine's clock without a zone", () => {
    // Months count from 0 here, so 5 is June.
    expect(nextRunTime('15 10 * * *', new Date(2026, 5, 1, 10, 15))).toEqual(new Date(2026, 5, 2, 10, 15))
  })

  it('refuses what it cannot read, with the reason', () => {
    const refused = [
      '',
      '* * * *',
      '0 0 9 * * *',
      '60 * * * *',
      '* * 0 * *',
      '*/0 * * * *',
      '5-1 * * * *',
      '*-5 * * * *',
    ]
    for (const expression of refused) expect(() => parseCronExpression(expression), expression).toThrow()
    expect(() => parseCronExpression('0 24 * * *')).toThrow('"24" is no valid hour')
    expect(() => nextRunTime('* * * * *', new Date(), 'Mars/Olympus')).toThrow()
  })
})

// Sunday ends a range as 7 but begins one as 0, so "SUN-SUN" stays one day instead of a whole
// week.
it.each([
  ['SAT-SUN', '6-7'],
  ['MON-SUN', '1-7'],
  ['SUN-SUN', '0'],
])('reads the days %s as %s', (named, counted) => {
  expect(parseCronExpression(`0 9 * * ${named}`)).toEqual(parseCronExpression(`0 9 * * ${counted}`))
})
