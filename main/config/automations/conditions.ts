/*
 * Decides whether an event meets the conditions of an automation. All conditions in the list must
 * hold. Each goes to the evaluator for its kind, and logical ones come back here for their parts
 * with the depth raised by one. Time conditions read a clock in the chosen zone, state conditions
 * read the event's payload, and nothing is kept between calls.
 */
import type { AutomationCondition, LogicalCondition, StateCondition, TimeCondition } from './automations-schema'

/** Conditions nested this deep never hold. */
export const MAX_CONDITION_DEPTH_EXCLUSIVE = 8

/**
 * The keys serve two sources: the weekdays of a configuration and the lower-cased English short
 * names that `Intl` produces.
 */
const WEEKDAY_MAP: Readonly<Record<string, number>> = { mon: 1, tue: 2, wed: 3, thu: 4, fri: 5, sat: 6, sun: 7 }

/** Where an event carries the old and the new value of a field. */
const TRANSITION_FIELDS: ReadonlyMap<string, { from: string; to: string }> = new Map([
  ['permissionMode', { from: 'oldMode', to: 'newMode' }],
  ['sessionStatus', { from: 'oldState', to: 'newState' }],
])

export interface ConditionContext {
  payload: Readonly<Record<string, unknown>>
  /** The automation's own time zone, for time conditions without one. */
  matcherTimezone?: string
  /**
   * Each time condition reads the clock for itself when this is missing. Passing it makes them all
   * judge the same instant.
   */
  now?: Date
}

/**
 * An empty list holds.
 */
export const evaluateConditions = (conditions: readonly AutomationCondition[], context: ConditionContext): boolean =>
  conditions.every(condition => evaluateCondition(condition, context, 0))

function evaluateCondition(condition: AutomationCondition, context: ConditionContext, depth: number): boolean {
  // Conditions of the list itself have depth 0, so 7 is the deepest level still evaluated. This
  // also bounds the recursion.
  if (depth >= MAX_CONDITION_DEPTH_EXCLUSIVE) return false
  switch (condition.condition) {
    case 'time':
      return evaluateTimeCondition(condition, context)
    case 'state':
      return evaluateStateCondition(condition, context)
    default:
      return evaluateLogicalCondition(condition, context, depth)
  }
}

function evaluateLogicalCondition(
  { condition, conditions }: LogicalCondition,
  context: ConditionContext,
  depth: number,
): boolean {
  const holds = (part: AutomationCondition) => evaluateCondition(part, context, depth + 1)
  if (condition === 'and') return conditions.every(holds)
  // For 'or' some part must hold, for 'not' none may. With parts true and false, `some` is true,
  // so 'or' holds and 'not' doesn't.
  return conditions.some(holds) === (condition === 'or')
}

function evaluateTimeCondition(
  { after, before, weekday, timezone }: TimeCondition,
  { now = new Date(), matcherTimezone }: ConditionContext,
): boolean {
  const clock = getTimeInTimezone(now, timezone ?? matcherTimezone)
  // An empty list of weekdays restricts nothing, just like a missing one.
  if (weekday?.length && !weekday.some(day => WEEKDAY_MAP[day] === clock.weekday)) return false
  const time = clock.hours * 60 + clock.minutes
  // The start is included and the end is not: 09:00 to 17:00 holds from minute 540 up to 1019.
  const isAfter = after === undefined || time >= parseTimeToMinutes(after)
  const isBefore = before === undefined || time < parseTimeToMinutes(before)
  // A window such as 22:00 to 06:00 goes over midnight.
  const isOvernight =
    after !== undefined && before !== undefined && parseTimeToMinutes(after) > parseTimeToMinutes(before)
  // For 22:00 to 06:00 the bounds are 1320 and 360. At 02:00, minute 120, only `isBefore` is true,
  // which is enough; at noon neither is. Equal bounds don't count as overnight and never hold.
  return isOvernight ? isAfter || isBefore : isAfter && isBefore
}

function evaluateStateCondition(condition: StateCondition, { payload }: ConditionContext): boolean {
  const { field, value, from, to, contains, not_value } = condition
  // Own properties only, so a field named like an inherited member, such as `constructor`, reads
  // as undefined.
  const read = (key: string): unknown => (Object.hasOwn(payload, key) ? payload[key] : undefined)
  if (from !== undefined || to !== undefined) {
    // For `sessionStatus`, `to: 'done'` is compared with the payload's `newState`. A field without
    // such a pair is read under its own name for both sides.
    const keys = TRANSITION_FIELDS.get(field) ?? { from: field, to: field }
    return (to === undefined || read(keys.to) === to) && (from === undefined || read(keys.from) === from)
  }
  const current = read(field)
  if (contains !== undefined) return Array.isArray(current) && current.includes(contains)
  // A field that the payload lacks doesn't count as different, so the condition fails.
  if (not_value !== undefined) return current !== undefined && current !== not_value
  return value !== undefined && current === value
}

/** Hours, minutes and weekday (Monday is 1) on the clock of the zone, or of this machine when there is no such zone. */
export function getTimeInTimezone(date: Date, timeZone?: string): { hours: number; minutes: number; weekday: number } {
  const parts = clockFormat(timeZone).formatToParts(date)
  const read = (type: Intl.DateTimeFormatPartTypes) => parts.find(part => part.type === type)?.value ?? ''
  // "Mon" becomes 'mon' and then 1. The fallback 0 equals no weekday in the map.
  const weekday = WEEKDAY_MAP[read('weekday').slice(0, 3).toLowerCase()] ?? 0
  return { hours: Number(read('hour')), minutes: Number(read('minute')), weekday }
}

function clockFormat(timeZone: string | undefined): Intl.DateTimeFormat {
  // With `hour12: false` midnight would be hour 24.
  const clock = { hour: 'numeric', minute: 'numeric', weekday: 'short', hourCycle: 'h23' } as const
  // The constructor throws on a zone it doesn't know. Without a zone it uses the machine's.
  try {
    return new Intl.DateTimeFormat('en-US', { ...clock, timeZone })
  } catch {
    return new Intl.DateTimeFormat('en-US', clock)
  }
}

/**
 * "22:30" gives 1350. An empty or missing part counts as 0.
 */
export function parseTimeToMinutes(time: string): number {
  const [hours, minutes] = time.split(':')
  return Number(hours || 0) * 60 + Number(minutes || 0)
}
