/*
 * Pins down when automations fire, through the functions that production code calls and without a
 * bus or a store. The first group covers patterns, cron expressions and agent events; the second
 * evaluates conditions directly against made-up payloads and times. Tests that depend on the time
 * either fake the clock or pass a date.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import type { AutomationCondition, AutomationMatcher } from './automations-schema'
import { evaluateConditions } from './conditions'
import { matcherMatches, matcherMatchesSdk } from './matching'
import type { AppEvent } from './vocabulary'

// The cron test replaces the clock, and later tests must get the real one back even if it fails.
afterEach(() => {
  vi.useRealTimers()
})

/**
 * Fills in the required fields, so that each row names only what matters to it.
 */
const matches = (event: AppEvent, matcher: Partial<AutomationMatcher>, fields: object = {}) =>
  matcherMatches({ actions: [], ...matcher }, event, { workspaceId: 'ws', timestamp: 0, ...fields })

describe('an automation', () => {
  // Patterns are searched for anywhere, so "bug" is found in "debug" and "^bug" isn't. A pattern
  // that doesn't compile gives false and no error. LabelConfigChange offers an empty text, which
  // suits an automation without a pattern but not ".". A tick needs a cron expression, whatever
  // the pattern says.
  it.each<[AppEvent, Partial<AutomationMatcher>, object, boolean]>([
    ['LabelAdd', { matcher: 'bug' }, { label: 'debug' }, true],
    ['LabelAdd', { matcher: '^bug' }, { label: 'debug' }, false],
    ['LabelAdd', { enabled: false }, { label: 'bug' }, false],
    ['LabelAdd', { matcher: '(' }, { label: '(' }, false],
    ['LabelConfigChange', {}, {}, true],
    ['LabelConfigChange', { matcher: '.' }, {}, false],
    ['FlagChange', { matcher: 'true' }, { isFlagged: true }, true],
    ['SessionStatusChange', { matcher: 'done' }, { newState: 'done' }, true],
    ['SchedulerTick', { matcher: '' }, {}, false],
    ['LabelAdd', { conditions: [{ condition: 'state', field: 'label', value: 'a' }] }, { label: 'b' }, false],
  ])('for %s with %j and %j: %s', (event, matcher, fields, expected) => {
    expect(matches(event, matcher, fields)).toBe(expected)
  })

  it('falls due in its minute by the clock of its zone, also when the tick comes late', () => {
    // 14:00:59.900 UTC is 09:00:59.900 in New York, which is still five hours behind on this date.
    // The minute is nearly over, yet 09:00 has to count and 09:01 must not.
    vi.useFakeTimers({ now: new Date('2026-03-02T14:00:59.900Z') })
    const due = (cron: string, timezone?: string) => matches('SchedulerTick', { cron, timezone })
    expect(due('0 9 * * *', 'America/New_York')).toBe(true)
    expect(due('1 9 * * *', 'America/New_York')).toBe(false)
    expect(due('0 9 * * *', 'UTC')).toBe(false)
    // A broken expression and an unknown zone count as not due; neither may throw.
    expect(due('nonsense')).toBe(false)
    expect(due('* * * * *', 'Mars/Base')).toBe(false)
  })

  it.each([
    ['is slow to match', `${'a?'.repeat(40)}${'a'.repeat(40)}$`],
    ['is slow to optimise', `${'a?'.repeat(80)}${'a'.repeat(80)}$`],
    ['is slow to compile', `${'('.repeat(3_000)}a${')?'.repeat(3_000)}b`],
  ])('gives a pattern up that no check recognises and that %s', (_what, matcher) => {
    // The label has 39 times "a" before its "b", while the first two patterns need at least 40 and
    // 80 up to the end, so trying all ways to share out the letters is in vain. The third would
    // find its "b", so false can't mean a plain mismatch there.
    expect(matches('LabelAdd', { matcher }, { label: `${'a'.repeat(39)}b` })).toBe(false)
  })

  it('may wait for what an agent does', () => {
    // PreToolUse is tested against the tool's name but Notification against its message, which
    // this input lacks.
    expect(matcherMatchesSdk({ matcher: 'Bash', actions: [] }, 'PreToolUse', { tool_name: 'Bash' })).toBe(true)
    expect(matcherMatchesSdk({ matcher: 'Bash', actions: [] }, 'Notification', { tool_name: 'Bash' })).toBe(false)
  })
})

describe('conditions', () => {
  const holds = (condition: AutomationCondition, payload: Record<string, unknown> = {}, now?: Date) =>
    evaluateConditions([condition], { payload, matcherTimezone: 'UTC', now })

  // Each row lists times that hold and times that don't. "after" is inclusive and "before"
  // exclusive; 22:00 to 06:00 runs over midnight, and equal bounds leave nothing. An empty list of
  // weekdays sets no limit. The condition's own zone wins over the automation's: 12:00 UTC is
  // 20:00 in Shanghai.
  it.each([
    [{ after: '22:00', before: '06:00' }, ['23:30', '05:59', '00:00'], ['06:00', '21:59']],
    [{ after: '09:00', before: '09:00' }, [], ['09:00', '10:00']],
    [{ after: '09:00' }, ['09:00'], ['08:59']],
    [{ before: '17:00' }, ['16:59'], ['17:00']],
    [{ weekday: [] }, ['12:00'], []],
    [{ weekday: ['sun' as const] }, ['12:00'], []],
    [{ weekday: ['mon' as const] }, [], ['12:00']],
    [{ after: '20:00', timezone: 'Asia/Shanghai' }, ['12:00'], ['11:59']],
  ])('on the time: %j', (window, inside, outside) => {
    // 1 March 2026 is a Sunday, on which the weekday rows rely.
    const at = (time: string) => holds({ condition: 'time', ...window }, {}, new Date(`2026-03-01T${time}:00Z`))
    // Comparing the filtered list with the whole one makes a failure show which times went wrong.
    expect(inside.filter(at)).toEqual(inside)
    expect(outside.filter(at)).toEqual([])
  })

  it('on the state', () => {
    // There is no permissionMode here: a transition of that field is read from oldMode and
    // newMode.
    const payload = { oldMode: 'ask', newMode: 'safe', labels: ['a'], count: 1, nothing: null }
    const state = (condition: object) => holds({ condition: 'state', field: 'count', ...condition }, payload)
    const held = [
      { value: 1 },
      { not_value: 2 },
      { field: 'nothing', value: null },
      { field: 'labels', contains: 'a' },
      { field: 'permissionMode', from: 'ask', to: 'safe' },
    ]
    // Values are compared with their type, so 1 is not "1". A field that is missing or merely
    // inherited fails even "not_value".
    const failed = [
      { value: '1' },
      { contains: '1' },
      { field: 'missing', not_value: 2 },
      { field: 'toString', not_value: 2 },
      { field: 'permissionMode', from: 'ask', to: 'allow-all' },
    ]
    expect(held.filter(state)).toEqual(held)
    expect(failed.filter(state)).toEqual([])
  })

  it('combined, up to the deepest level', () => {
    const yes: AutomationCondition = { condition: 'state', field: 'a', value: 1 }
    const no: AutomationCondition = { condition: 'state', field: 'a', value: 2 }
    const combined = (condition: 'and' | 'or' | 'not', ...conditions: AutomationCondition[]) =>
      holds({ condition, conditions }, { a: 1 })
    // "not" holds only if none of its conditions does, so one that holds among several is enough
    // to make it false.
    expect([combined('and', yes, no), combined('or', no, yes), combined('not', no, yes), combined('not', no)]).toEqual([
      false,
      true,
      false,
      true,
    ])
    const nest = (depth: number): AutomationCondition =>
      depth === 0 ? yes : { condition: 'and', conditions: [nest(depth - 1)] }
    // The innermost condition is true in both cases. Seven levels of "and" keep that result, and
    // the eighth passes the limit and makes it false.
    expect([holds(nest(7), { a: 1 }), holds(nest(8), { a: 1 })]).toEqual([true, false])
  })
})
