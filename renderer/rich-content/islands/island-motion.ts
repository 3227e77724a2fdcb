export interface IslandTransition {
  /** Seconds, for the outline's spring and for the fade between views. */
  duration: number
  bounce: number
  blurPx: number
  /** Where the island comes from: 0 is the right, 90 below. */
  entryAngleDeg: number
  entryDistancePx: number
  entryStartScale: number
}
export type IslandTransitionConfig = Partial<IslandTransition>
export type IslandEntryTransition = Pick<IslandTransition, 'entryAngleDeg' | 'entryDistancePx' | 'entryStartScale'>

/** A rectangle of the window that a view grows out of. */
export interface MorphTarget {
  x: number
  y: number
  width?: number
  height?: number
}

/** Where the pointer was in the window, and when, in milliseconds. */
export interface PointerSnapshot {
  x: number
  y: number
  ts: number
}

export interface IslandPose {
  x: number
  y: number
  scaleX: number
  scaleY: number
}

const DEFAULT_START_SCALE = 0.25
const MIN_ENTRY_DISTANCE = 20
const MAX_ENTRY_DISTANCE = 132
const FALLBACK_ENTRY_DISTANCE = 44
const SPEED_TO_DISTANCE_FACTOR = 0.065
const DEFAULT_WIDTH_ESTIMATE = 192
const POINT_SCALE = 0.16
/** The share of the window beyond which a flight from the target would only distract. */
const MORPH_REACH = 0.75
const NEGLIGIBLE = 0.0001

export const VIEWPORT_PADDING = 12
export const CONTENT_EASE = [0.2, 0.8, 0.2, 1] as const
export const DEFAULT_TRANSITION: IslandTransition = {
  duration: 0.4,
  bounce: 0.2,
  blurPx: 7,
  entryAngleDeg: 0,
  entryDistancePx: 0,
  entryStartScale: DEFAULT_START_SCALE,
}

/** Where the limits cross, the upper one wins. */
const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(value, least))
const finiteOr = (value: number, fallback: number) => (Number.isFinite(value) ? value : fallback)

export const clampScale = (value: number) => clamp(finiteOr(value, 1), 0.06, 4)

export function computeDirectionalOffset(angleDeg: number, distancePx: number) {
  if (!finiteOr(distancePx, 0)) return { x: 0, y: 0 }
  const angle = (finiteOr(angleDeg, 0) * Math.PI) / 180
  return { x: Math.cos(angle) * distancePx, y: Math.sin(angle) * distancePx }
}

/** The pose in which an element covers the target. */
export function computeMorphDelta(
  rect: Required<MorphTarget>,
  target: MorphTarget,
  layoutWidth: number,
  layoutHeight: number,
): IslandPose {
  const scale = (wanted: number | undefined, base: number) =>
    clampScale(wanted !== undefined && base > 0 ? wanted / base : POINT_SCALE)
  return {
    x: target.x + (target.width ?? 1) / 2 - (rect.x + rect.width / 2),
    y: target.y + (target.height ?? 1) / 2 - (rect.y + rect.height / 2),
    scaleX: scale(target.width, layoutWidth || rect.width),
    scaleY: scale(target.height, layoutHeight || rect.height),
  }
}

/** Where the island comes from, and where it goes again. */
export function computeHiddenPose(
  config: IslandTransitionConfig,
  morph: IslandPose | undefined,
  viewport: { innerWidth: number; innerHeight: number },
): IslandPose {
  const near =
    morph &&
    Math.abs(morph.x) <= viewport.innerWidth * MORPH_REACH &&
    Math.abs(morph.y) <= viewport.innerHeight * MORPH_REACH
      ? morph
      : undefined
  const offset = computeDirectionalOffset(config.entryAngleDeg ?? 0, config.entryDistancePx ?? 0)
  const scale = (morphed?: number) => clampScale(config.entryStartScale ?? morphed ?? DEFAULT_START_SCALE)
  return {
    x: (near?.x ?? 0) + offset.x,
    y: (near?.y ?? 0) + offset.y,
    scaleX: scale(near?.scaleX),
    scaleY: scale(near?.scaleY),
  }
}

export const asksForEntry = ({ entryDistancePx = 0, entryStartScale = 1 }: IslandTransitionConfig) =>
  Math.abs(entryDistancePx) > NEGLIGIBLE || Math.abs(entryStartScale - 1) > NEGLIGIBLE

/** The island follows the drag that made the selection: the faster it was, the farther it comes from. */
export function buildSelectionEntryTransition(
  dragStart?: PointerSnapshot | null,
  lastPointer?: PointerSnapshot | null,
): IslandEntryTransition {
  if (!dragStart || !lastPointer) return entry(90, FALLBACK_ENTRY_DISTANCE)
  const dx = lastPointer.x - dragStart.x
  const dy = lastPointer.y - dragStart.y
  const speed = Math.hypot(dx, dy) / (Math.max(12, lastPointer.ts - dragStart.ts) / 1_000)
  const angle = ((Math.atan2(dy, dx) * 180) / Math.PI + 540) % 360
  const distance = clamp(speed * SPEED_TO_DISTANCE_FACTOR, MIN_ENTRY_DISTANCE, MAX_ENTRY_DISTANCE)
  return entry(finiteOr(angle, 90), finiteOr(distance, FALLBACK_ENTRY_DISTANCE))
}

export const buildAnnotationChipEntryTransition = () => entry(90, 64)

const entry = (entryAngleDeg: number, entryDistancePx: number): IslandEntryTransition => ({
  entryAngleDeg,
  entryDistancePx,
  entryStartScale: DEFAULT_START_SCALE,
})

export const getDefaultIslandWidthEstimate = () => DEFAULT_WIDTH_ESTIMATE

/** The centre nearest to `x` at which the whole island lies in the window. */
export function clampIslandAnchorX(x: number, islandWidth: number, windowWidth = window.innerWidth) {
  const margin = VIEWPORT_PADDING + islandWidth / 2
  return clamp(x, margin, windowWidth - margin)
}
