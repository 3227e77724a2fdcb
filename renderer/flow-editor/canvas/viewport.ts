import { getViewportForBounds, type Rect, type Viewport } from '@xyflow/react'
import type { Point } from './edge-look'
import type { CanvasNode } from './flow-graph'
import { FLOW_CANVAS_LAYOUT } from './layout'

export const MIN_ZOOM = 0.25
export const MAX_ZOOM = 1.6
const READING_ZOOM = 0.8
/** On each side. */
const FIT_PADDING = '7.5%'

type Size = Pick<Rect, 'width' | 'height'>

export function boundsOf(nodes: readonly CanvasNode[]): Rect {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const { position, width = 0, height = 0 } of nodes) {
    left = Math.min(left, position.x)
    top = Math.min(top, position.y)
    right = Math.max(right, position.x + width)
    bottom = Math.max(bottom, position.y + height)
  }
  return { x: left, y: top, width: right - left, height: bottom - top }
}

/** The whole chart, or the start of one that is too large for that. */
export function overviewOf(nodes: readonly CanvasNode[], { width, height }: Size): Viewport {
  const whole = getViewportForBounds(boundsOf(nodes), width, height, 0, 1, FIT_PADDING)
  if (whole.zoom >= MIN_ZOOM) return whole
  const { mainColumnX, columnWidth } = FLOW_CANVAS_LAYOUT
  return { x: width / 2 - (mainColumnX + columnWidth / 2) * READING_ZOOM, y: 0, zoom: READING_ZOOM }
}

/** Moves the box to the middle, along each axis on which it isn't wholly in sight. */
export function revealing(box: Rect, { x, y, zoom }: Viewport, visible: Size): Viewport {
  const along = (offset: number, start: number, length: number, room: number) =>
    offset + start * zoom >= 0 && offset + (start + length) * zoom <= room
      ? offset
      : room / 2 - (start + length / 2) * zoom
  return { x: along(x, box.x, box.width, visible.width), y: along(y, box.y, box.height, visible.height), zoom }
}

const EDGE_WIDTH = 56
/** Pixels a millisecond. The speed doubles every 700 ms, so that the other end of a long flow is seconds away. */
const panSpeed = (heldFor: number) => Math.min(0.4 * 2 ** (heldFor / 700), 40)

/**
 * Pans while a card is held near an edge of the canvas. It lives on the "dragover" events, which repeat while the
 * pointer rests, and so has nothing to end: a card that has left the screen hears of no "dragend".
 */
export class EdgePanning {
  private since = 0
  private last = 0

  /** Nothing while the pointer is away from the edges. */
  next(pointer: Point, size: Size, { x, y, zoom }: Viewport, chart: Rect, now: number): Viewport | undefined {
    const side = (at: number, room: number) => (at < EDGE_WIDTH ? 1 : at > room - EDGE_WIDTH ? -1 : 0)
    const [sideX, sideY] = [side(pointer.x, size.width), side(pointer.y, size.height)]
    const isAtEdge = sideX !== 0 || sideY !== 0
    if (!isAtEdge || now - this.last > 1000) this.since = now
    const distance = Math.min(now - this.last, 100) * panSpeed(now - this.since)
    this.last = now
    if (!isAtEdge) return undefined

    // It stops when the chart's end has come to the middle.
    const along = (offset: number, direction: number, start: number, length: number, room: number) => {
      const end = room / 2 - (direction > 0 ? start : start + length) * zoom
      return offset + direction * Math.max(0, Math.min(distance, (end - offset) * direction))
    }
    return {
      x: along(x, sideX, chart.x, chart.width, size.width),
      y: along(y, sideY, chart.y, chart.height, size.height),
      zoom,
    }
  }
}
