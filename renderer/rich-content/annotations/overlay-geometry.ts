import type { MessageAnnotation } from '../../../common/sessions/message-annotation'
import { type FollowUpState, getAnnotationFollowUpState } from './annotation-notes'
import { annotationColorToCss } from './mark-looks'
import { resolveTextAnnotations, type UnresolvedAnnotation } from './resolve-annotations'
import { collectTextSegments, firstSegment, joinSegments, type TextRange, type TextSegment } from './text-offsets'

export interface Box {
  left: number
  top: number
  width: number
  height: number
}

/** One line of a marked passage, from the top left corner of the content root. */
export interface AnnotationOverlayRect extends Box {
  id: string
  color: string
  state: FollowUpState
}

/** Stands at the end of a passage's first line. */
export interface AnnotationOverlayChip {
  annotation: MessageAnnotation
  /** The record's place in the stored list, from 1. */
  index: number
  left: number
  top: number
  state: FollowUpState
}

export interface AnnotationOverlayGeometry {
  rects: AnnotationOverlayRect[]
  chips: AnnotationOverlayChip[]
  unresolved: UnresolvedAnnotation[]
}

/** Each look at a side of a `DOMRect` is a call into the browser. */
const plainBox = ({ left, top, width, height }: Box): Box => ({ left, top, width, height })

export const rightOf = ({ left, width }: Box) => left + width
export const bottomOf = ({ top, height }: Box) => top + height
export const isSameLine = (one: Box, other: Box) => Math.abs(one.top - other.top) <= 2

/** One box for each line, from the top. */
export function consolidateRectsByLine(rects: readonly Box[]): Box[] {
  const lines: Box[] = []
  for (const rect of [...rects].sort((one, other) => one.top - other.top)) {
    const line = lines.at(-1)
    if (!line || !isSameLine(line, rect)) {
      lines.push(plainBox(rect))
      continue
    }
    const right = Math.max(rightOf(line), rightOf(rect))
    line.left = Math.min(line.left, rect.left)
    line.width = right - line.left
    line.height = Math.max(line.height, rect.height)
  }
  return lines
}

function intersect(one: Box, other: Box): Box {
  const left = Math.max(one.left, other.left)
  const top = Math.max(one.top, other.top)
  const width = Math.min(rightOf(one), rightOf(other)) - left
  return { left, top, width, height: Math.min(bottomOf(one), bottomOf(other)) - top }
}

/** The part of the window in which an element's text can be seen: wide code and long tables scroll in their boxes. */
function visibleAreas(root: Element) {
  const areas = new Map<Element, Box | undefined>()
  const areaOf = (element: Element | null): Box | undefined => {
    if (!element || element === root) return undefined
    if (areas.has(element)) return areas.get(element)
    const outer = areaOf(element.parentElement)
    const isCutting = getComputedStyle(element).overflowX !== 'visible'
    const own = isCutting ? plainBox(element.getBoundingClientRect()) : undefined
    const area = outer && own ? intersect(outer, own) : (own ?? outer)
    areas.set(element, area)
    return area
  }
  return areaOf
}

function getClientRectsForOffsets(
  segments: readonly TextSegment[],
  { start, end }: TextRange,
  areaOf: ReturnType<typeof visibleAreas>,
): Box[] {
  const touched = segments.slice(
    firstSegment(segments, segment => segment.end > start),
    firstSegment(segments, segment => segment.start >= end),
  )
  const piece = new Range()
  return touched.flatMap(({ node, start: from }) => {
    if (node.data === '\n') return []
    // Of a very long text only what lies near the view is laid out, and asking for the rest would lay it out.
    if (!node.parentElement?.checkVisibility({ contentVisibilityAuto: true })) return []
    piece.setStart(node, Math.max(0, start - from))
    piece.setEnd(node, Math.min(node.length, end - from))
    const area = areaOf(node.parentElement)
    const rects = Array.from(piece.getClientRects(), plainBox).map(rect => (area ? intersect(area, rect) : rect))
    // What is only there to be read aloud, as beside each formula, keeps one pixel.
    return rects.filter(({ width, height }) => width > 0 && height > 1)
  })
}

export function computeAnnotationOverlayGeometry({
  root,
  renderedAnnotations,
  persistedAnnotations,
}: {
  root: HTMLElement
  renderedAnnotations: readonly MessageAnnotation[]
  /** Only these are numbered. */
  persistedAnnotations: readonly MessageAnnotation[]
}): AnnotationOverlayGeometry {
  if (renderedAnnotations.length === 0) return { rects: [], chips: [], unresolved: [] }
  const segments = collectTextSegments(root)
  const { resolved, unresolved } = resolveTextAnnotations(joinSegments(segments), renderedAnnotations)
  const numbers = new Map(persistedAnnotations.map(({ id }, place) => [id, place + 1]))
  const areaOf = visibleAreas(root)
  const origin = plainBox(root.getBoundingClientRect())
  // The document view grows as it opens, and the layer grows with it.
  const scale = Math.abs(origin.width - root.offsetWidth) < 1 ? 1 : origin.width / root.offsetWidth
  const inRoot = ({ left, top, width, height }: Box): Box => ({
    left: (left - origin.left) / scale,
    top: (top - origin.top) / scale,
    width: width / scale,
    height: height / scale,
  })

  const rects: AnnotationOverlayRect[] = []
  const chips: AnnotationOverlayChip[] = []
  for (const { annotation, range } of resolved) {
    const state = getAnnotationFollowUpState(annotation)
    const color = annotationColorToCss(annotation.style?.color)
    const lines = consolidateRectsByLine(getClientRectsForOffsets(segments, range, areaOf).map(inRoot))
    for (const line of lines) rects.push({ ...line, id: annotation.id, color, state })
    const index = numbers.get(annotation.id)
    if (index && lines[0]) chips.push({ annotation, index, left: rightOf(lines[0]), top: lines[0].top, state })
  }
  return { rects, chips, unresolved }
}
