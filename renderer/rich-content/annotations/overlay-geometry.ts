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

/** A marked passage. */
export interface AnnotationOverlayMark {
  id: string
  /** At least one, from the top, measured from the top left corner of the content root. */
  lines: Box[]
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
  marks: AnnotationOverlayMark[]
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
  piece: Range,
): Box[] {
  const touched = segments.slice(
    firstSegment(segments, segment => segment.end > start),
    firstSegment(segments, segment => segment.start >= end),
  )
  const boxes: Box[] = []
  for (const { node, start: from, end: to } of touched) {
    const parent = node.parentElement
    // Of a very long text only what lies near the view is laid out, and asking for the rest would lay it out.
    if (node.data === '\n' || !parent?.checkVisibility({ contentVisibilityAuto: true })) continue
    piece.setStart(node, Math.max(start, from) - from)
    piece.setEnd(node, Math.min(end, to) - from)
    const area = areaOf(parent)
    const rects = piece.getClientRects()
    // The list's own iterator is several times slower.
    for (let place = 0, rect = rects.item(0); rect; rect = rects.item(++place)) {
      const box = area ? intersect(area, plainBox(rect)) : plainBox(rect)
      // What is only there to be read aloud, as beside each formula, keeps one pixel.
      if (box.width > 0 && box.height > 1) boxes.push(box)
    }
  }
  return boxes
}

/** Where records lie in a root's text. That holds until the text changes, however it is laid out. */
export function anchorAnnotations(root: Element, annotations: readonly MessageAnnotation[]) {
  const segments = collectTextSegments(root)
  return { segments, ...resolveTextAnnotations(joinSegments(segments), annotations) }
}

export type AnchoredAnnotations = ReturnType<typeof anchorAnnotations>

export function computeAnnotationOverlayGeometry({
  root,
  anchored: { segments, resolved, unresolved },
  persistedAnnotations,
}: {
  root: HTMLElement
  anchored: AnchoredAnnotations
  /** Only these are numbered. */
  persistedAnnotations: readonly MessageAnnotation[]
}): AnnotationOverlayGeometry {
  const numbers = new Map(persistedAnnotations.map(({ id }, place) => [id, place + 1]))
  const areaOf = visibleAreas(root)
  // One for all: until a range is collected, every change of the page has to keep it up to date.
  const piece = new Range()
  const origin = plainBox(root.getBoundingClientRect())
  // The document view grows as it opens, and the layer grows with it.
  const scale = Math.abs(origin.width - root.offsetWidth) < 1 ? 1 : origin.width / root.offsetWidth
  const inRoot = ({ left, top, width, height }: Box): Box => ({
    left: (left - origin.left) / scale,
    top: (top - origin.top) / scale,
    width: width / scale,
    height: height / scale,
  })

  const marks: AnnotationOverlayMark[] = []
  const chips: AnnotationOverlayChip[] = []
  for (const { annotation, range } of resolved) {
    const state = getAnnotationFollowUpState(annotation)
    const color = annotationColorToCss(annotation.style?.color)
    const lines = consolidateRectsByLine(getClientRectsForOffsets(segments, range, areaOf, piece).map(inRoot))
    const [first] = lines
    if (!first) continue
    marks.push({ id: annotation.id, lines, color, state })
    const index = numbers.get(annotation.id)
    if (index) chips.push({ annotation, index, left: rightOf(first), top: first.top, state })
  }
  return { marks, chips, unresolved }
}
