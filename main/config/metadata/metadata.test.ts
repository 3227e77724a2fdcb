/*
 * Tests the default statuses and labels, the colour migration, label entries and auto-label
 * patterns. Cases that need storage use the workspace '/w' in a store that is installed before
 * each test and closed after it. The others call functions on literal values.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { DatabaseRuntime } from '../../store/database-runtime'
import { getStructuredStateStore } from '../structured-state/structured-state-store'
import { installStructuredStateStore } from '../structured-state/testing'
import { validateAutoLabelRule } from './auto-label-rule'
import { migrateColorValue } from './color-migration'
import { loadLabelConfig } from './label-config'
import { formatLabelEntry, parseLabelEntry } from './label-entry'
import { collectAllIds, getLabelDisplayName, isValidLabelId } from './label-tree'
import { getDefaultStatusConfig, loadStatusConfig } from './status-config'

let database: DatabaseRuntime

// The parentheses make the braces an assignment to the outer variable instead of a block. It is
// kept so that afterEach can close the database.
beforeEach(() => {
  ;({ database } = installStructuredStateStore('/w'))
})
afterEach(() => database.close())

it('gives a new workspace the default statuses and labels and stores them', () => {
  expect(loadStatusConfig('/w').statuses.map(status => status.id)).toEqual([
    'backlog',
    'todo',
    'needs-review',
    'done',
    'cancelled',
  ])
  // Nothing has loaded the labels before this check, so it is the check itself that stores the
  // default tree.
  expect(isValidLabelId('/w', 'research')).toBe(true)
  // The raw read runs before the load inside toEqual, so it finds only what the calls above have
  // stored.
  expect(getStructuredStateStore().loadWorkspaceDomain('/w', 'statuses')).toEqual(loadStatusConfig('/w'))
  expect(getStructuredStateStore().loadWorkspaceDomain('/w', 'labels')).toEqual(loadLabelConfig('/w'))
  // Four labels at the top and three children under two of them: 4 + 2 × 3 = 10.
  expect(collectAllIds(loadLabelConfig('/w').labels).size).toBe(10)
})

it('brings old colours into the current form at every level', () => {
  // The parent has no colour to change, so the old one is found only if the migration goes down a
  // level.
  const old = [{ id: 'a', name: 'A', children: [{ id: 'b', name: 'B', color: 'text-warning' }] }]
  getStructuredStateStore().saveWorkspaceDomain('/w', 'labels', { version: 1, labels: old })
  expect(loadLabelConfig('/w').labels[0]?.children?.[0]?.color).toBe('warning')
  // '0150' is read as 150 and capped at 100, and '050' loses its zero. Three hex digits are too
  // few, and an opacity is accepted after 'foreground' only.
  expect(
    ['text-foreground/0150', 'text-foreground/050', '#AbCdEf', '#abc', 'text-pink', 'text-accent/50'].map(
      migrateColorValue,
    ),
  ).toEqual(['foreground/100', 'foreground/50', { light: '#AbCdEf' }, undefined, undefined, undefined])
})

it('refuses statuses of which one that the system needs is not fixed', () => {
  const config = getDefaultStatusConfig()
  // The status is still present, so this shows that its id alone doesn't satisfy the check.
  const statuses = config.statuses.map(status => (status.id === 'done' ? { ...status, isFixed: false } : status))
  getStructuredStateStore().saveWorkspaceDomain('/w', 'statuses', { ...config, statuses })
  expect(() => loadStatusConfig('/w')).toThrow('SQLite status configuration is missing required fixed statuses')
})

it('names labels that the tree has, and those that are gone after their id', () => {
  const labels = [{ id: 'a', name: 'A', children: [{ id: 'due-date', name: 'Deadline' }] }]
  expect(getLabelDisplayName(labels, 'due-date')).toBe('Deadline')
  expect(getLabelDisplayName([], 'due-date')).toBe('Due Date')
})

describe('label entries', () => {
  // Impossible dates stay text, or '2025-02-30' would be written back as a day in March. '1e3'
  // stays text too, since the number 1000 would come back as '1000'.
  it.each([
    ['priority::3', 'priority', 3],
    ['priority::-2.5', 'priority', -2.5],
    ['project::a::b', 'project', 'a::b'],
    ['due::2025-03-01', 'due', new Date('2025-03-01T00:00:00Z')],
    ['due::2025-03-01T09:30', 'due', new Date('2025-03-01T09:30:00Z')],
    ['due::2025-02-30', 'due', '2025-02-30'],
    ['due::2025-13-01', 'due', '2025-13-01'],
    ['due::2025-03-01T24:00', 'due', '2025-03-01T24:00'],
    ['due::2025-02-30T10:00', 'due', '2025-02-30T10:00'],
    ['size::1e3', 'size', '1e3'],
  ])('reads %s and writes it back', (entry, id, value) => {
    // The 2 is the length of the separator '::'.
    expect(parseLabelEntry(entry)).toEqual({ id, rawValue: entry.slice(id.length + 2), value })
    expect(formatLabelEntry(id, value)).toBe(entry)
  })

  it('reads a plain tag', () => {
    expect(parseLabelEntry('bug')).toEqual({ id: 'bug' })
    expect(formatLabelEntry('bug')).toBe('bug')
  })
})

// The last two columns are the expected errors and the number of warnings. The escaped parentheses
// around 'crash' are plain characters and don't count as a group. A pattern that doesn't compile
// returns before groups are counted, hence no warning.
it.each([
  ['a capture group', '#(\\d+)', undefined, [], 0],
  ['a named group', 'due (?<day>\\d+)', 'i', [], 0],
  ['no group', 'bug', undefined, [], 1],
  ['only groups that capture nothing', '(?:bug|\\(crash\\))', undefined, [], 1],
  ['a repetition in a repeated group', '(\\w+)+', undefined, [/nested quantifiers/], 0],
  ['one that is hidden in a further group', '((a+))+$', undefined, [/nested quantifiers/], 0],
  ['a broken text', '[a', undefined, [/^Invalid regex pattern: ./], 0],
  ['unknown flags', '(a)', 'q', [/^Invalid regex pattern: ./], 0],
])('judges an auto-label pattern with %s', (_case, pattern, flags, errors, warningCount) => {
  const result = validateAutoLabelRule(pattern, flags)
  // The lists must also be equally long, so an unexpected second error fails the case.
  expect(result.errors).toEqual(errors.map(error => expect.stringMatching(error)))
  expect(result.valid).toBe(errors.length === 0)
  expect(result.warnings).toHaveLength(warningCount)
})
