/*
 * Checks the arithmetic of zooming on plain numbers: steps that end at the limits, a translation
 * that holds a point in place, and a fit that leaves a margin.
 */
import { expect, it } from 'vitest'
import { computeFitScale, cursorAnchoredTranslate, zoomStepScale } from './zoom-math'

it('zooms by steps to its limits', () => {
  const steps = (direction: 'in' | 'out') => {
    const scales = [1]
    // Each step goes on from the unrounded scale. The seventh step in would give 4.77 and is cut
    // to 4.
    for (let step = 0; step < 7; step++) scales.push(zoomStepScale(scales[step] ?? 1, direction, 1.25, 0.25, 4))
    return scales.slice(1).map(scale => Math.round(scale * 100))
  }
  expect(steps('in')).toEqual([125, 156, 195, 244, 305, 381, 400])
  expect(steps('out')).toEqual([80, 64, 51, 41, 33, 26, 25])
})

it('keeps the point under the cursor', () => {
  const [before, cursor, ratio] = [{ x: 30, y: -10 }, { x: 100, y: 50 }, 1.5]
  const after = cursorAnchoredTranslate(before, cursor, ratio)
  // The point lies as far from the centre of the content as before, only larger.
  expect([cursor.x - after.x, cursor.y - after.y]).toEqual([(100 - 30) * 1.5, (50 + 10) * 1.5])
})

// First case: 0.9 * min(800 / 1000, 600 / 500) = 0.72. The last would give 54 and is cut to 4.
it.each([
  [800, 600, 1000, 500, 0.72],
  [800, 600, 1600, 1200, 0.45],
  [800, 600, 10, 10, 4],
])('fits into %i × %i: %i × %i at %f', (width, height, contentWidth, contentHeight, scale) => {
  const content = { width: contentWidth, height: contentHeight }
  expect(computeFitScale({ width, height }, content, 0.25, 4)).toBeCloseTo(scale)
})
