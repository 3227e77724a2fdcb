/*
 * Checks how tasks are grouped by age, sorted and filtered, when a result counts as unseen, and
 * how the stored marks survive broken data. Times are built from fixed hours and the current time
 * is passed in, so the outcome does not depend on the clock or the time zone.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { getTaskGroup, groupTaskEntries, isUnseenResult, type TaskListEntry } from './task-entries'
import { createStateWithWatermark, ensureTaskViewState, markTaskViewed, parseTaskViewState } from './task-view-state'

const HOUR = 3_600_000
/**
 * Months count from zero in Date.UTC, so 2 is March.
 */
const at = (hour: number) => new Date(Date.UTC(2026, 2, 5, hour)).toISOString()

// Takes the false localStorage away again, so that it does not reach another test.
afterEach(() => vi.unstubAllGlobals())

it('groups by spans of 24 hours', () => {
  const now = Date.parse(at(0))
  // The edges matter: 23.9 hours is still today and 24 is yesterday; 191 hours is within the last
  // days and 192 is older. The time 30 hours ahead must not land in today.
  const hoursAgo = [-30, 0, 23.9, 24, 48, 8 * 24 - 1, 8 * 24]
  expect(hoursAgo.map(hours => getTaskGroup(new Date(now - hours * HOUR).toISOString(), now))).toEqual([
    '最近 7 天',
    '今天',
    '今天',
    '昨天',
    '最近 7 天',
    '最近 7 天',
    '更早',
  ])
  // A time that cannot be parsed falls into the oldest group.
  expect(getTaskGroup('never', now)).toBe('更早')
})

it('shows the newest first and leaves out groups without anything to show', () => {
  // The cast allows entries with no more than the fields that this test needs.
  const entry = (id: string, group: string, timestamp: number, unread = false) =>
    ({ id, group, timestamp, unread }) as TaskListEntry
  // c and d share the time 7 and keep their given order, before b with 5. With attention only, b
  // alone is left and the older group vanishes.
  const entries = [entry('a', '更早', 1), entry('b', '今天', 5, true), entry('c', '今天', 7), entry('d', '今天', 7)]
  const outline = (attentionOnly: boolean) =>
    groupTaskEntries(entries, attentionOnly).map(group => [group.name, group.entries.map(({ id }) => id).join('')])
  expect(outline(false)).toEqual([
    ['今天', 'cdb'],
    ['更早', 'a'],
  ])
  expect(outline(true)).toEqual([['今天', 'b']])
})

it.each([
  ['ended before the first visit', 'completed', at(1), undefined, false],
  ['never seen', 'completed', at(3), undefined, true],
  ['seen at its end', 'failed', at(3), at(3), false],
  ['gone on since', 'interrupted', at(5), at(4), true],
  ['still running', 'running', at(5), at(4), false],
  ['without a time', 'completed', '', undefined, false],
] as const)('knows whether a result is new: %s', (_, status, updatedAt, seen, isNew) => {
  // The watermark at hour 2 decides for tasks without a mark: an end at 1 is old, one at 3 is new.
  // A mark decides by its own time, so 3 seen at 3 is old and 5 seen at 4 is new.
  const fresh = createStateWithWatermark(at(2))
  const marks = seen ? markTaskViewed(fresh, 't', seen) : fresh
  const task = { id: 't', summary: '', prompt: '', source: 'local' as const, labels: [], status, updatedAt }
  expect(isUnseenResult(task, marks)).toBe(isNew)
})

it('keeps what was stored and replaces what cannot be read', () => {
  const stored = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  })
  // Wrong shapes and invalid JSON must each give a fresh state and not throw.
  for (const broken of ['[]', 'null', '{}', '{"watermark":1}', '{']) {
    stored.set('ai-workbench:task-viewed:w1', broken)
    expect(ensureTaskViewState('w1', at(1))).toEqual({ watermark: at(1), viewed: {} })
  }
  // The last round stored a state from hour 1. That it comes back at hour 9 shows that it was
  // written and is not replaced on a later visit.
  expect(ensureTaskViewState('w1', at(9)).watermark).toBe(at(1))
  expect(parseTaskViewState('{"watermark":"","viewed":{"a":"x","b":1}}')).toEqual({ watermark: '', viewed: { a: 'x' } })
})
