import { type RefObject, useEffect, useEffectEvent } from 'react'
import type { PointerSnapshot } from '../islands/island-motion'
import { isInside } from './dom-selection'

interface SelectionGestures {
  enabled: boolean
  /** The page's selection is final now. It may be empty. */
  onSelectionEnd: (root: HTMLElement, dragStart: PointerSnapshot | undefined, pointer: PointerSnapshot) => void
  onShiftClick: (target: Element) => void
}

const snapshot = ({ clientX: x, clientY: y }: MouseEvent): PointerSnapshot => ({ x, y, ts: Date.now() })

/**
 * What the mouse does in a content root. It listens on the document: a drag may end anywhere, and React's handlers
 * would also hear the menus and overlays that the blocks of an answer open elsewhere.
 */
export function useSelectionGestures(rootRef: RefObject<HTMLElement | null>, gestures: SelectionGestures) {
  const onSelectionEnd = useEffectEvent(gestures.onSelectionEnd)
  const onShiftClick = useEffectEvent(gestures.onShiftClick)
  const { enabled } = gestures
  useEffect(() => {
    const root = rootRef.current
    if (!enabled || !root) return
    let dragStart: PointerSnapshot | undefined
    let frame = 0
    const targetInRoot = ({ target }: MouseEvent) =>
      target instanceof Element && root.contains(target) ? target : null
    const press = (event: MouseEvent) => {
      cancelAnimationFrame(frame)
      dragStart = targetInRoot(event) ? snapshot(event) : undefined
    }
    const release = (event: MouseEvent) => {
      const from = dragStart
      dragStart = undefined
      const target = targetInRoot(event)
      if (event.button !== 0 || !(from || target) || isInside(target, '[data-dr-annotation-index]')) return
      if (target && event.shiftKey) return onShiftClick(target)
      // A click into a selection takes it away only after this event.
      frame = requestAnimationFrame(() => onSelectionEnd(root, from, snapshot(event)))
    }
    document.addEventListener('mousedown', press)
    document.addEventListener('mouseup', release)
    return () => {
      cancelAnimationFrame(frame)
      document.removeEventListener('mousedown', press)
      document.removeEventListener('mouseup', release)
    }
  }, [enabled, rootRef])
}
