/*
 * Checks the limits of the sidebar's width and the reading of a stored one.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { calculateMaxSidebarWidth, readStoredWidth } from './sidebar-width'

afterEach(() => vi.unstubAllGlobals())

it('leaves the conversation its room, down to the least width of the sidebar', () => {
  // 3000 halves to 1500, capped at 1200; 900 leaves 420 beside 480; 700 leaves 220, raised to 320.
  expect([3000, 1281, 900, 700, 0, Number.NaN].map(calculateMaxSidebarWidth)).toEqual([1200, 640, 420, 320, 1200, 1200])
})

it.each([
  [null, 380],
  ['wide', 380],
  ['250', 320],
  ['5000', 1200],
  ['412.7', 412],
])('a stored %s gives %i', (stored, width) => {
  vi.stubGlobal('localStorage', { getItem: () => stored })
  expect(readStoredWidth()).toBe(width)
})
