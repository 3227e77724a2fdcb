import type { Size } from '../overlays/zoom-math'

const MIN_READABLE_HEIGHT = 280
const SMALL_OVERFLOW_THRESHOLD = 200

/**
 * How large a diagram stands in a column: never enlarged, wide ones no lower than can be read. What is only a little
 * too wide then shrinks to the column, all else scrolls.
 */
export function placeDiagram({ width, height }: Size, columnWidth: number): Size {
  const fit = columnWidth / width
  const scale = height * fit >= MIN_READABLE_HEIGHT ? 1 : Math.min(MIN_READABLE_HEIGHT / height, 1)
  const overflow = width * scale - columnWidth
  const used = overflow > 0 && overflow < SMALL_OVERFLOW_THRESHOLD ? fit : scale
  return { width: width * used, height: height * used }
}
