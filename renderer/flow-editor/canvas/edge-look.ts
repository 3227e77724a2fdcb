/*
 * Decides how the lines between canvas nodes look and run. The role picks the colour, role and end
 * points give the corners and the place of the button, and the corners become a rounded SVG path.
 * Everything is computed from the arguments, so the places can be checked without drawing.
 */
import { FLOW_CANVAS_LAYOUT, type FlowEdgeRole } from './layout'

export interface Point {
  x: number
  y: number
}

/**
 * A branch-entry line runs from a condition to a branch card, and no step can stand between those
 * two.
 */
export const isInsertableEdgeRole = (role: FlowEdgeRole) => role !== 'branch-entry'

export function getEdgeAppearance(role: FlowEdgeRole) {
  if (role === 'loop-entry' || role === 'loop-back') return { stroke: 'var(--flow-loop)', strokeWidth: 2.2 }
  return { stroke: role === 'branch-entry' ? 'var(--flow-branch)' : 'var(--flow-edge)', strokeWidth: 2 }
}

/** The corners of a line, and the place of its "+": on the line's own upright piece, where no card can lie. */
export function routeEdge(role: FlowEdgeRole, from: Point, to: Point): { corners: Point[]; button: Point } {
  if (role === 'loop-entry') return { corners: [from, { x: to.x, y: from.y }, to], button: { x: to.x, y: to.y - 36 } }
  if (role === 'loop-back') {
    const y = from.y + 56
    // The target is the loop's left edge: for a loop at x 360 the line climbs at x 336.
    const x = to.x - FLOW_CANVAS_LAYOUT.loopBackLaneX
    return { corners: [from, { x: from.x, y }, { x, y }, { x, y: to.y }, to], button: { x: from.x, y: from.y + 20 } }
  }
  // Lines out of branches bend 30 above the merge point, so they join on one level however long
  // each branch is. Others bend halfway.
  const y = role === 'branch-exit' ? to.y - 30 : (from.y + to.y) / 2
  const isStraight = Math.abs(from.x - to.x) < 1
  return {
    corners: isStraight ? [from, to] : [from, { x: from.x, y }, { x: to.x, y }, to],
    button: { x: from.x, y: from.y + 40 },
  }
}

const CORNER_RADIUS = 8

/** An SVG path through the corners, rounded at each. */
export const roundedPath = (corners: readonly Point[]): string =>
  corners
    .map((corner, place) => {
      const before = corners[place - 1]
      const after = corners[place + 1]
      // The first and last corner lack a neighbour and stay sharp: M starts the path, L ends it.
      if (!before || !after) return `${before ? 'L' : 'M'}${corner.x} ${corner.y}`
      return `L${towards(corner, before)}Q${corner.x} ${corner.y} ${towards(corner, after)}`
    })
    .join('')

function towards(from: Point, to: Point): string {
  // At most half of a piece goes to one corner, so two curves can't overlap: on a piece 10 long, 8
  // / 10 is cut to 0.5 and the curve takes 5.
  const share = Math.min(CORNER_RADIUS / Math.hypot(to.x - from.x, to.y - from.y), 0.5)
  return `${from.x + (to.x - from.x) * share} ${from.y + (to.y - from.y) * share}`
}
