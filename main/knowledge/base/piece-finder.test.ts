/*
 * Runs questions against texts to check which pieces are found, in Chinese and in English, with
 * word boundaries and endings.
 */
import { expect, it } from 'vitest'
import { questionPieces } from '../../../common/question-pieces'
import { PieceFinder } from './piece-finder'

it.each([
  ['查一下货品59的库存还有多少', '货品159 货品59 库存表', ['货品', '品59', '59', '库存']],
  ['What is the minimum AGE for refunds?', 'a package refunded at an age; minimums', ['minimum', 'age', 'refund']],
  ['KV-88 在哪', 'kv 88 kv-880 kv-88', ['kv-88', 'kv', '88']],
  ['茶', '龙井茶', ['茶']],
  ['who runs the cats', 'a cat can run', ['run', 'cat']],
  ['什么是什么', '这是什么', ['什么', '是什']],
])('looks for the pieces of %j, and for whole words', (question, text, found) => {
  const pieces = questionPieces(question)
  const finder = new PieceFinder(pieces)
  const counts = new Uint8ClampedArray(pieces.length)
  finder.count(text, counts, 0)
  // Found pieces are listed in the question's order, not the text's.
  expect(pieces.filter((_piece, number) => counts[number]).map(piece => piece.text)).toEqual(found)
  // Both methods must agree: `find` gives one entry for each occurrence that `count` adds.
  expect(finder.find(text)).toHaveLength(counts.reduce((sum, count) => sum + count))
})
