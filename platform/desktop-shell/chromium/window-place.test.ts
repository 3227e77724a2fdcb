/*
 * Checks that a wanted frame is fitted into a screen area, and that a window's place survives
 * writing and reading.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { fitInto, readPlace, writePlace } from './window-place'

// In the last case x can be at most 1366 - 1200 = 166 and y at most 738 - 600 = 138.
it.each([
  ['fits', [10, 10, 1200, 700], [10, 10, 1200, 700]],
  ['too high', [10, 10, 1200, 800], [10, 0, 1200, 738]],
  ['too far right and low', [500, 300, 1200, 600], [166, 138, 1200, 600]],
])('a window that is %s', (_, [x = 0, y = 0, width = 0, height = 0], frame) => {
  expect(Object.values(fitInto({ x: 0, y: 0, width: 1366, height: 738 }, { x, y, width, height }))).toEqual(frame)
})

it('keeps its place, and does without a torn one', () => {
  const file = join(mkdtempSync(join(tmpdir(), 'place-')), 'window.json')
  const place = { width: 1000, height: 700, isMaximized: true }
  writePlace(file, place)
  expect(readPlace(file)).toEqual(place)
  writeFileSync(file, '{"width":1')
  expect(readPlace(file)).toBeUndefined()
})
