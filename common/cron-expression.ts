// Not by cron-parser: it loses a run that a skipped hour moves past midnight, and takes "* * * *" for a valid text.
const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE
/** The rarest date, 29 February, can be eight years away. */
const SEARCHED_DAYS = 8 * 366 + 1

const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']
const WEEKDAYS = ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat']

interface FieldRule {
  label: string
  min: number
  max: number
  names?: readonly string[]
}

const FIELD_RULES = {
  minutes: { label: 'minute', min: 0, max: 59 },
  hours: { label: 'hour', min: 0, max: 23 },
  daysOfMonth: { label: 'day of month', min: 1, max: 31 },
  months: { label: 'month', min: 1, max: 12, names: MONTHS },
  // Both 0 and 7 are Sunday.
  daysOfWeek: { label: 'day of week', min: 0, max: 7, names: WEEKDAYS },
} as const satisfies Record<string, FieldRule>

interface Field {
  values: ReadonlySet<number>
  /** A field that begins with "*" doesn't restrict by itself. */
  isOpen: boolean
}

export type CronExpression = Record<keyof typeof FIELD_RULES, Field>

/** Reads the five fields: minute, hour, day of month, month, day of week. Fails with the reason. */
export function parseCronExpression(expression: string): CronExpression {
  const texts = expression.trim().split(/\s+/)
  if (texts.length !== 5) throw new Error('A cron expression has five fields')
  const [minute, hour, dayOfMonth, month, dayOfWeek] = texts as [string, string, string, string, string]
  return {
    minutes: parseField(minute, FIELD_RULES.minutes),
    hours: parseField(hour, FIELD_RULES.hours),
    daysOfMonth: parseField(dayOfMonth, FIELD_RULES.daysOfMonth),
    months: parseField(month, FIELD_RULES.months),
    daysOfWeek: parseField(dayOfWeek, FIELD_RULES.daysOfWeek),
  }
}

/**
 * The first time after the given instant at which the expression falls due, by the clock of the zone or else of
 * this machine. Nothing when no such day exists. Fails for an invalid expression and an unknown zone.
 */
export function nextRunTime(expression: string, after: Date, timeZone?: string): Date | undefined {
  const cron = parseCronExpression(expression)
  const offsetAt = clockOffset(timeZone)
  const start = after.getTime()
  // Clock readings are counted as if they were UTC, so that days and hours can be added without surprises.
  const firstDay = Math.floor((start + offsetAt(start)) / DAY) * DAY
  // From the day before: where the clock skips its last hour, that day's runs fall after midnight.
  for (let count = -1; count < SEARCHED_DAYS; count++) {
    const day = firstDay + count * DAY
    if (!isDueOnDay(cron, new Date(day))) continue
    const next = runTimesOfDay(cron, day, offsetAt, start).filter(time => time > start)
    if (next.length > 0) return new Date(Math.min(...next))
  }
  return undefined
}

function parseField(text: string, rule: FieldRule): Field {
  const values = new Set<number>()
  for (const part of text.toLowerCase().split(',')) {
    const [, first = '', last, step] = /^(\*|\w+)(?:-(\w+))?(?:\/(\d+))?$/.exec(part) ?? []
    const from = first === '*' ? rule.min : readValue(first, rule)
    // "5/10" means every tenth from 5 on.
    const end = first === '*' || (step && !last) ? rule.max : readValue(last ?? first, rule)
    // At the end of a range, as in "SAT-SUN", Sunday is the seventh day.
    const to = last === 'sun' && from > 0 ? rule.max : end
    const width = Number(step ?? 1)
    if (!(from <= to && width > 0) || (first === '*' && last)) throw invalidField(text, rule)
    for (let value = from; value <= to; value += width) values.add(value)
  }
  if (rule === FIELD_RULES.daysOfWeek && values.has(7)) values.add(0)
  return { values, isOpen: text.startsWith('*') }
}

function readValue(text: string, rule: FieldRule): number {
  const named = rule.names?.indexOf(text) ?? -1
  const value = named >= 0 ? named + (rule.min === 1 ? 1 : 0) : /^\d+$/.test(text) ? Number(text) : Number.NaN
  if (!(value >= rule.min && value <= rule.max)) throw invalidField(text, rule)
  return value
}

const invalidField = (text: string, rule: FieldRule) => new Error(`"${text}" is no valid ${rule.label}`)

/** When both the day of the month and the day of the week are restricted, one of them is enough. */
function isDueOnDay({ daysOfMonth, months, daysOfWeek }: CronExpression, day: Date): boolean {
  if (!months.values.has(day.getUTCMonth() + 1)) return false
  const dayOfMonth = daysOfMonth.values.has(day.getUTCDate())
  const dayOfWeek = daysOfWeek.values.has(day.getUTCDay())
  return daysOfMonth.isOpen || daysOfWeek.isOpen ? dayOfMonth && dayOfWeek : dayOfMonth || dayOfWeek
}

/** Hours that are over by `start` are left out. */
function runTimesOfDay(
  { minutes, hours }: CronExpression,
  day: number,
  offsetAt: (time: number) => number,
  start: number,
): number[] {
  // Taken well outside the day, whatever the zone: a change of the clock lies between the two.
  const before = offsetAt(day - DAY)
  const after = offsetAt(day + 2 * DAY)
  const times: number[] = []
  for (const hour of hours.values) {
    if (day + (hour + 1) * 60 * MINUTE - Math.min(before, after) <= start) continue
    for (const minute of minutes.values) {
      const reading = day + (hour * 60 + minute) * MINUTE
      const early = reading - before
      const late = reading - after
      if (before === after) {
        times.push(early)
        continue
      }
      const isReadBefore = offsetAt(early) === before
      const isReadAfter = offsetAt(late) === after
      // A reading that the clock skips stands for a time just after the change.
      if (isReadBefore || !isReadAfter) times.push(early)
      // One that comes twice counts twice only where the hour is open, as in "every ten minutes".
      if (isReadAfter && (!isReadBefore || hours.isOpen)) times.push(late)
    }
  }
  return times
}

/** How far the clock is ahead of UTC at a time, in milliseconds. */
function clockOffset(timeZone: string | undefined): (time: number) => number {
  if (!timeZone) return time => -new Date(time).getTimezoneOffset() * MINUTE
  const format = new Intl.DateTimeFormat('en-US', { timeZone, timeZoneName: 'longOffset' })
  return time => {
    const name = format.formatToParts(time).find(part => part.type === 'timeZoneName')?.value ?? ''
    const [, sign, hours = 0, minutes = 0] = /GMT([+-])(\d+):(\d+)/.exec(name) ?? []
    return (sign === '-' ? -1 : 1) * (Number(hours) * 60 + Number(minutes)) * MINUTE
  }
}
