/*
 * Clears and restores the page's selection from text offsets, and tells whether an event's target
 * lies within a selector.
 */
import type { RefObject } from 'react'
import { resolveRangeFromOffsets, type TextRange } from './text-offsets'

export const clearDomSelection = () => getSelection()?.removeAllRanges()

export function restoreDomSelection(root: Element, { start, end }: TextRange): boolean {
  const range = resolveRangeFromOffsets(root, start, end)
  const selection = getSelection()
  if (!range || !selection) return false
  // `addRange` does nothing while the selection still holds another range.
  selection.removeAllRanges()
  selection.addRange(range)
  return true
}

/** A frame later the note field has given up the focus, and the selection with it. */
export function scheduleDomSelectionRestore(rootRef: RefObject<Element | null>, selection: TextRange | null) {
  // The ref is read inside the frame, so a root unmounted by then is skipped.
  if (selection) requestAnimationFrame(() => rootRef.current && restoreDomSelection(rootRef.current, selection))
}

/**
 * Text nodes have no `closest`, so their parent is asked.
 */
export const isInside = (target: EventTarget | null, selector: string): boolean =>
  Boolean(
    (target instanceof Element ? target : target instanceof Node ? target.parentElement : null)?.closest(selector),
  )
