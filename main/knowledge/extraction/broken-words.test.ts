/*
 * Pairs texts that carry a hyphen, at a line end or elsewhere, with what joinBrokenWords must make
 * of them, whether the hyphen goes or stays.
 */
import { expect, it } from 'vitest'
import { joinBrokenWords } from './broken-words'

it.each([
  ['the infor-\nmation.', 'the information.'],
  ['每箱 100-\n200 元', '每箱 100-200 元'],
  ['debian-\ndevel@lists.debian.org', 'debian-devel@lists.debian.org'],
  ['Jean-\nLuc', 'Jean-Luc'],
  ['产品-\n说明', '产品-说明'],
  ['a well-known and a well-\nknown one', 'a well-known and a well-known one'],
  ['- one\n-\ntwo', '- one\n-\ntwo'],
])('turns %j into %j', (text, joined) => {
  expect(joinBrokenWords(text)).toBe(joined)
})
