/*
 * Checks the reading and writing of times and the cleaning of value lists, above all at the edges
 * where a text stops being a time.
 */
import { describe, expect, it } from 'vitest'
import { splitAtCommas, uniqueValues } from './selection'
import { formatTimeValue, parseTimeValue } from './time-value'

describe('parseTimeValue', () => {
  it.each([
    ['09:05', { hour: 9, minute: 5, second: 0 }],
    ['09:05:07', { hour: 9, minute: 5, second: 7 }],
    ['24:00', undefined],
    ['9:05', undefined],
    ['09:60', undefined],
    ['09:05:60', undefined],
    ['', undefined],
  ])('%s', (text, parts) => expect(parseTimeValue(text)).toEqual(parts))

  it('writes what it reads', () => {
    const parts = { hour: 8, minute: 30, second: 15 }
    expect([formatTimeValue(parts, 'minute'), formatTimeValue(parts, 'second')]).toEqual(['08:30', '08:30:15'])
  })
})

it('cleans lists of values', () => {
  expect(uniqueValues([' a ', 'a', '', 'b'])).toEqual(['a', 'b'])
  // The Chinese comma parts like the Latin one, the blank between two commas is dropped, and the
  // second x is a repetition.
  expect(splitAtCommas('x，y, ,x')).toEqual(['x', 'y'])
})
