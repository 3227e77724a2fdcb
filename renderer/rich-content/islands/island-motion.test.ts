/*
 * Checks the geometry of an island's entry with tables of cases: angle and distance from a pointer
 * drag, the hidden pose, and the centre kept within the window. The pose cases feed the result of
 * `computeMorphDelta` into `computeHiddenPose`, so they test both together.
 */
import { expect, test } from 'vitest'
import {
  buildSelectionEntryTransition,
  clampIslandAnchorX,
  computeHiddenPose,
  computeMorphDelta,
} from './island-motion'

const start = { x: 100, y: 100, ts: 1_000 }

// The first drag covers 300 pixels in 0.5 seconds: 600 per second times 0.065 gives 39. The
// flick's 1 ms counts as 12, and its distance is cut to 132.
test.each([
  ['a drag to the right', { x: 400, y: 100, ts: 1_500 }, 180, 39],
  ['a flick upwards', { x: 100, y: 0, ts: 1_001 }, 90, 132],
  ['a slow drag to the left', { x: 90, y: 100, ts: 3_000 }, 0, 20],
  ['a double click', start, 180, 20],
  ['no drag', null, 90, 44],
  ['a pointer without a place', { x: Number.NaN, y: 0, ts: 1_100 }, 90, 44],
])('the entry after %s', (_, end, entryAngleDeg, entryDistancePx) => {
  expect(buildSelectionEntryTransition(start, end)).toEqual({ entryAngleDeg, entryDistancePx, entryStartScale: 0.25 })
})

// The island's centre is (200, 150). The far target's centre lies 950 to the right, beyond 0.75 ×
// 1200 = 900, so only the configured offset of 30 remains.
test.each([
  ['covers its target', { x: 0, y: 0, width: 100, height: 20 }, {}, [-150, -140, 0.5, 0.2]],
  ['is small on a point', { x: 199.5, y: 99.5 }, {}, [0, -50, 0.16, 0.16]],
  ['keeps its scale in limits', { x: -800, y: 149.5, width: 2_000, height: 1 }, {}, [0, 0, 4, 0.06]],
  ['ignores a far target', { x: 1_100, y: 0, width: 100, height: 20 }, { entryDistancePx: 30 }, [30, 0, 0.25, 0.25]],
  [
    "adds the caller's offset and takes its scale",
    { x: 0, y: 0, width: 100, height: 20 },
    { entryAngleDeg: 90, entryDistancePx: 40, entryStartScale: 0.8 },
    [-150, -100, 0.8, 0.8],
  ],
])('a hidden island %s', (_, target, config, [x, y, scaleX, scaleY]) => {
  const morph = computeMorphDelta({ x: 100, y: 100, width: 200, height: 100 }, target, 200, 100)
  expect(computeHiddenPose(config, morph, { innerWidth: 1_200, innerHeight: 800 })).toEqual({ x, y, scaleX, scaleY })
})

// The margin is 12 + 200 / 2 = 112. In a window of 200 the upper limit, 200 - 112 = 88, wins.
test.each([
  [5, 1_200, 112],
  [600, 1_200, 600],
  [1_199, 1_200, 1_088],
  [5, 200, 88],
])('an island of 200 at %i in a window of %i is centred at %i', (x, windowWidth, centre) => {
  expect(clampIslandAnchorX(x, 200, windowWidth)).toBe(centre)
})
