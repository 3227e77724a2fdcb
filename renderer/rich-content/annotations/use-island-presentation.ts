import { useEffect, useRef, useState } from 'react'
import { type AnnotationInteractionState, hasAnnotationInteraction } from './interaction'

const CLOSE_GRACE_MS = 220

/**
 * Keeps the island drawn after its interaction has closed: visible until it has been there for a moment, so that it
 * never flickers, and as it last looked until its exit has ended.
 */
export function useAnnotationIslandPresentation(state: AnnotationInteractionState) {
  const [shown, setShown] = useState<{ state: AnnotationInteractionState; isVisible: boolean }>()
  const isOpen = hasAnnotationInteraction(state)
  if (isOpen && shown?.state !== state) setShown({ state, isVisible: true })

  const openedAtRef = useRef(0)
  const anchor = state.selectionMenuAnchor
  useEffect(() => {
    if (anchor) {
      openedAtRef.current = Date.now()
      return
    }
    const hide = () => setShown(last => last && { ...last, isVisible: false })
    const rest = openedAtRef.current + CLOSE_GRACE_MS - Date.now()
    if (rest <= 0) return hide()
    const timer = setTimeout(hide, Math.min(rest, CLOSE_GRACE_MS))
    return () => clearTimeout(timer)
  }, [anchor])

  return {
    renderState: shown?.state,
    isVisible: shown?.isVisible ?? false,
    openedAtRef,
    handleExitComplete: () => setShown(last => (last?.isVisible ? last : undefined)),
    resetPresentation: () => setShown(undefined),
  }
}
