/*
 * Runs two tables of inputs, one through the check for a single emoji and one through the check
 * that trims a value and answers undefined unless it is an emoji or web address.
 */
import { expect, it } from 'vitest'
import { isEmoji, validateIconValue } from './icons'

// A heart without U+FE0F fails because it is no emoji by default. Eight joined men take 8 × 2 + 7
// = 23 code units, above the limit of 20.
it.each([
  ['\u{1F680}', true],
  ['\u{1F468}\u200D\u{1F469}\u200D\u{1F467}', true],
  ['\u2764\uFE0F', true],
  ['\u2764', false],
  ['', false],
  ['a', false],
  ['\u{1F680}\u{1F680}', false],
  ['\u{1F1E9}\u{1F1EA}', false],
  ['\u{1F44D}\u{1F3FD}', false],
  [Array(8).fill('\u{1F468}').join('\u200D'), false],
])('tells whether %s is one emoji', (text, expected) => {
  expect(isEmoji(text)).toBe(expected)
})

it.each([
  [' \u{1F680} ', '\u{1F680}'],
  ['https://example.org/icon.png', 'https://example.org/icon.png'],
  ['//example.org/icon.png', undefined],
  ['<svg onload="x">', undefined],
  ['rocket', undefined],
  [7, undefined],
])('takes %s as the icon %s', (value, icon) => {
  expect(validateIconValue(value, 'Test')).toBe(icon)
})
