/*
 * Checks that the encoding of unmarked bytes is recognised well enough to get the same text back.
 * The samples are written by the `iconv` command, which must be installed, and the recognised name
 * goes straight into the decoder.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { expect, it } from 'vitest'
import { decodeBytes, textEncodingOf } from './text-encoding'

const CHINESE = '退货政策：收到商品后七天内可以无理由退货。\n铅笔,12,3.5\n'
const TAIWANESE = '退貨政策：收到商品後七天內可以無理由退貨。\n鉛筆,12,3.5\n'
const JAPANESE = '返品は商品到着後七日以内にお願いします。\n鉛筆,12,3.5\n'
const KOREAN = '상품 수령 후 7일 이내에 반품할 수 있습니다.\n연필,12,3.5\n'

it.each([
  ['UTF-8', CHINESE],
  ['GB18030', CHINESE],
  ['UTF-16LE', CHINESE],
  ['UTF-16BE', 'Plain words,\r\nand no mark.'],
  ['BIG5', TAIWANESE],
  ['SHIFT_JIS', JAPANESE],
  ['EUC-JP', JAPANESE],
  ['EUC-KR', KOREAN],
  ['WINDOWS-1252', 'Größe und Gewicht: 12 €, für alle Maße'],
])('reads %s without a mark', (name, text) => {
  const bytes = execFileSync('iconv', ['-f', 'UTF-8', '-t', name], { input: text })
  expect(decodeBytes(bytes, textEncodingOf(bytes))).toBe(text)
})

it('says when it knows none', () => {
  const russian = execFileSync('iconv', ['-f', 'UTF-8', '-t', 'KOI8-R'], {
    input: 'Возврат товара возможен в течение недели. ',
  })
  // So many random bytes almost surely hold a zero, which leaves only the two UTF-16 readings to
  // be scored.
  expect([russian, randomBytes(4_000)].map(textEncodingOf)).toEqual([undefined, undefined])
})
