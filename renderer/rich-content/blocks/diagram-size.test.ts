/*
 * Checks the size a diagram gets in a column 700 wide, rounded to whole pixels.
 */
import { expect, it } from 'vitest'
import { placeDiagram } from './diagram-size'

// In the second row 280 / 400 gives a width of 840, only 140 too wide, so it shrinks to 700 by
// 233.
it.each([
  ['a little too wide: shrinks', 800, 400, 700, 350],
  ['low when it fits, and little wider when it is not: shrinks', 1200, 400, 700, 233],
  ['much too wide: as low as can be read, and scrolls', 3000, 600, 1400, 280],
  ['high enough: keeps its size and scrolls', 1000, 1000, 1000, 1000],
  ['small: keeps its size', 400, 200, 400, 200],
  ['flat: keeps its size and scrolls', 2000, 100, 2000, 100],
  ['tall: keeps its height', 300, 2000, 300, 2000],
])('%s', (_name, width, height, shownWidth, shownHeight) => {
  const shown = placeDiagram({ width, height }, 700)
  expect([Math.round(shown.width), Math.round(shown.height)]).toEqual([shownWidth, shownHeight])
})
