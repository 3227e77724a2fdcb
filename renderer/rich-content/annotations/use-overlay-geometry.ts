import { type RefObject, useLayoutEffect, useState } from 'react'
import type { MessageAnnotation } from '../../../common/sessions/message-annotation'
import { applyBlockAnnotationMarker, clearAnnotationMarks, clearBlockAnnotationMarkers } from './block-markers'
import { isInside } from './dom-selection'
import {
  type AnchoredAnnotations,
  type AnnotationOverlayGeometry,
  anchorAnnotations,
  computeAnnotationOverlayGeometry,
} from './overlay-geometry'

const NOTHING: AnnotationOverlayGeometry = { marks: [], chips: [], unresolved: [] }

/** These move text without changing it: a box that scrolls inside the answer, a part that is laid out only now. */
const MOVING_EVENTS = ['scroll', 'contentvisibilityautostatechange']

/** Hundreds of marks at once would hold the page. */
const MARKS_PER_FRAME = 40

/** Measures the marks from `from` on, as many as a frame takes, and gives what puts them among the others. */
function measurePart(
  root: HTMLElement,
  anchored: AnchoredAnnotations,
  from: number,
  persistedAnnotations: readonly MessageAnnotation[],
) {
  const { resolved } = anchored
  const to = from + MARKS_PER_FRAME
  const part = computeAnnotationOverlayGeometry({
    root,
    anchored: { ...anchored, resolved: resolved.slice(from, to) },
    persistedAnnotations,
  })
  const places = new Map(resolved.map(({ annotation }, place) => [annotation.id, place]))
  const among = <Item>(old: Item[], measured: Item[], idOf: (item: Item) => string) => [
    ...old.filter(item => (places.get(idOf(item)) ?? from) < from),
    ...measured,
    ...old.filter(item => (places.get(idOf(item)) ?? from) >= to),
  ]
  return ({ marks, chips }: AnnotationOverlayGeometry): AnnotationOverlayGeometry => ({
    marks: among(marks, part.marks, mark => mark.id),
    chips: among(chips, part.chips, chip => chip.annotation.id),
    unresolved: part.unresolved,
  })
}

/** Keeps the marks on their words, whatever moves these: a late picture, a sorted table, a narrower column. */
export function useOverlayGeometry(
  rootRef: RefObject<HTMLElement | null>,
  renderedAnnotations: readonly MessageAnnotation[],
  persistedAnnotations: readonly MessageAnnotation[],
): AnnotationOverlayGeometry {
  const [geometry, setGeometry] = useState(NOTHING)
  useLayoutEffect(() => {
    const root = rootRef.current
    if (!root || renderedAnnotations.length === 0) return setGeometry(NOTHING)
    let frame = 0
    let size = ''
    const sizeNow = () => `${root.offsetWidth} ${root.offsetHeight}`
    // Scrolling a very long text measures in nearly every frame, and must not read all of it each time.
    let anchored: AnchoredAnnotations | undefined
    const anchor = () => {
      clearAnnotationMarks(root)
      clearBlockAnnotationMarkers(root)
      for (const annotation of renderedAnnotations) applyBlockAnnotationMarker(root, annotation)
      return anchorAnnotations(root, renderedAnnotations)
    }
    // A round over all marks is finished before the next begins, or in a moving text the last would never get their turn.
    let next = 0
    let hasMoved = false
    const measure = () => {
      if (next === 0) hasMoved = false
      anchored ??= anchor()
      setGeometry(measurePart(root, anchored, next, persistedAnnotations))
      size = sizeNow()
      next += MARKS_PER_FRAME
      if (next >= anchored.resolved.length) next = 0
      frame = next > 0 || hasMoved ? requestAnimationFrame(measure) : 0
    }
    const measureSoon = () => {
      hasMoved = true
      frame ||= requestAnimationFrame(measure)
    }
    const isOfText = ({ target }: MutationRecord | Event) =>
      target !== root && !isInside(target, '[data-dr-annotation-overlay]')
    const onMove = (event: Event) => isOfText(event) && measureSoon()
    measure()

    const sizes = new ResizeObserver(() => size !== sizeNow() && measureSoon())
    sizes.observe(root)
    const texts = new MutationObserver(changes => {
      if (!changes.some(isOfText)) return
      anchored = undefined
      measureSoon()
    })
    texts.observe(root, { subtree: true, childList: true, characterData: true })
    for (const type of MOVING_EVENTS) root.addEventListener(type, onMove, true)
    document.fonts.addEventListener('loadingdone', measureSoon)
    return () => {
      cancelAnimationFrame(frame)
      sizes.disconnect()
      texts.disconnect()
      for (const type of MOVING_EVENTS) root.removeEventListener(type, onMove, true)
      document.fonts.removeEventListener('loadingdone', measureSoon)
      clearBlockAnnotationMarkers(root)
    }
  }, [rootRef, renderedAnnotations, persistedAnnotations])
  return geometry
}
