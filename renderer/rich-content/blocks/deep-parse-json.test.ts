/*
 * Checks that objects and lists held as text unfold at any depth, while text such as "12" or
 * broken JSON stays unchanged.
 */
import { expect, it } from 'vitest'
import { deepParseJson } from './deep-parse-json'

it.each<[unknown, unknown]>([
  [{ a: ' {"b": "[1, \\"2\\"]"} ' }, { a: { b: [1, '2'] } }],
  ['{"a":1}', { a: 1 }],
  [
    { a: ' [not json] ', b: '12', c: '"x"', d: '{}' },
    { a: ' [not json] ', b: '12', c: '"x"', d: {} },
  ],
  [
    [null, true, 4],
    [null, true, 4],
  ],
  [null, null],
])('%j', (value, unfolded) => {
  expect(deepParseJson(value)).toEqual(unfolded)
})
