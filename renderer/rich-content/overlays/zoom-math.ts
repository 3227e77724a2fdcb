/** How far and how fast every view zooms. */
export const RICH_BLOCK_DEFAULTS = {
  minScale: 0.25,
  maxScale: 4,
  zoomStepFactor: 1.25,
  zoomPresets: [25, 50, 75, 100, 150, 200, 400],
  wheelSensitivity: { mouse: 0.003, trackpadPinch: 0.01 },
} as const

export interface Point {
  x: number
  y: number
}
export interface Size {
  width: number
  height: number
}

export const clampScale = (scale: number, minScale: number, maxScale: number) =>
  Math.min(Math.max(scale, minScale), maxScale)

export const zoomStepScale = (
  scale: number,
  direction: 'in' | 'out',
  factor: number,
  minScale: number,
  maxScale: number,
) => clampScale(direction === 'in' ? scale * factor : scale / factor, minScale, maxScale)

/** Keeps the point under the cursor in its place. The cursor counts from the centre of the view. */
export const cursorAnchoredTranslate = (translate: Point, cursor: Point, ratio: number): Point => ({
  x: cursor.x - ratio * (cursor.x - translate.x),
  y: cursor.y - ratio * (cursor.y - translate.y),
})

/** The content leaves a tenth of the view free. */
export const computeFitScale = (container: Size, content: Size, minScale: number, maxScale: number) =>
  clampScale(0.9 * Math.min(container.width / content.width, container.height / content.height), minScale, maxScale)
