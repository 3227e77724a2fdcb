/*
 * Checks how labels are found in messages, how numbers are read and how missing labels are
 * created. The first tests hand label definitions straight to the evaluation, without a store. The
 * creation test works on the structured state store that is set up afresh for "/w" before each
 * test and closed after it, and its steps build on one another, since the ids depend on the labels
 * made before.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { listLabels } from '../../config/metadata/label-config'
import type { LabelDefinition } from '../../config/schemas/label-schema'
import { installStructuredStateStore } from '../../config/structured-state/testing'
import type { DatabaseRuntime } from '../../store/database-runtime'
import { evaluateAutoLabels, normalizeNumber } from './auto-labels'
import { createLabel, ensureLabelsExist } from './label-creation'

let database: DatabaseRuntime
beforeEach(() => {
  ;({ database } = installStructuredStateStore('/w'))
})
afterEach(() => database.close())

const label = (id: string, rules: LabelDefinition['autoRules'], fields: Partial<LabelDefinition> = {}) => ({
  id,
  name: id,
  color: 'foreground/50',
  autoRules: rules,
  ...fields,
})
const found = (text: string, ...labels: LabelDefinition[]) =>
  evaluateAutoLabels(text, labels).map(({ labelId, value }) => `${labelId}=${value}`)

it('finds labels with their values in a message', () => {
  const price = label('price', [{ pattern: '(\\$[\\d.]+k?)' }], { valueType: 'number' })
  // Group 3 takes no part in the match and group 9 doesn't exist, so "$3" and "$9" both vanish.
  // The price label is a child, which shows that rules below the root run too.
  const issue = label('issue', [{ pattern: '([a-z]+)-(\\d+)(x)?', valueTemplate: '$2/$1$3$9' }], { children: [price] })
  // Values keep their case, so "ABC-12" and "abc-12" count as two. Neither "xyz" is found, as both
  // stand in code.
  expect(found('Fix ABC-12 and abc-12 for $1.5k, not `xyz-1` or ```\nxyz-2\n```', issue)).toEqual([
    'issue=12/ABC',
    'issue=12/abc',
    'price=1500',
  ])
  // The flag "m" takes the place of "gi", so the capital A isn't matched.
  expect(found('A a', label('exact', [{ pattern: 'a', flags: 'm' }]))).toEqual(['exact=a'])
})

it('ends with ten matches, with empty ones and with patterns that are none', () => {
  const digit = label('n', [{ pattern: '\\d+' }])
  // Twelve numbers with eleven different values: the second 1 takes no place, and the 11 is the
  // one left out.
  expect(found('1 1 2 3 4 5 6 7 8 9 10 11', digit)).toHaveLength(10)
  // The pattern matches the empty text at each position of "abc", and these matches fold into one.
  expect(found('abc', label('empty', [{ pattern: 'x*' }]))).toEqual(['empty='])
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // The broken rule comes first, so the 7 also shows that evaluation goes on after it.
  expect(found('7', label('bad', [{ pattern: '(' }]), digit)).toEqual(['n=7'])
  expect(warn).toHaveBeenCalledWith('[AutoLabel] Invalid regex for label "bad": (')
  // It would take hours.
  expect(found(`${'a'.repeat(60)} 7`, label('slow', [{ pattern: '(a|a)+$' }]), digit)).toEqual(['n=7'])
})

// A comma counts as a thousands separator wherever it stands, which is why "1,5k" reads as 15
// thousand.
it.each([
  ['$1,234', '1234'],
  ['1.5k', '1500'],
  ['1.2345k', '1234.50'],
  ['1.005k', '1005.00'],
  ['12.50', '12.5'],
  ['1,5k', '15000'],
  ['1.5kg', '1.5'],
  ['-2 M', '-2000000'],
  ['abc', 'abc'],
])('reads the number %s as %s', (raw, value) => expect(normalizeNumber(raw)).toBe(value))

it('creates the labels that are missing, once', () => {
  // The first and third entries share an id, and the second has an invalid one.
  const entries = ['client-acme::42::x', 'Bad_Id', 'client-acme', 'bug']
  expect(ensureLabelsExist('/w', entries)).toEqual(entries)
  // The new label is still the last in the list, so neither "Bad_Id" nor "bug" added one after it.
  expect(listLabels('/w').at(-1)).toMatchObject({ id: 'client-acme', name: 'Client Acme' })
  const add = (name: string, parentId?: string) => createLabel('/w', { name, color: 'foreground/50', parentId }).id
  // Both names give the slug "client-acme". The second label goes under "bug" and must still avoid
  // the ids at the root.
  expect([add('Client Acme'), add('Client Acme!', 'bug')]).toEqual(['client-acme-2', 'client-acme-3'])
  // The cut at 30 characters falls right after the dash, which is then trimmed.
  expect(add(`${'a'.repeat(29)} b`)).toBe('a'.repeat(29))
  expect(() => add('x', 'none')).toThrow("Parent label 'none' not found")
})
