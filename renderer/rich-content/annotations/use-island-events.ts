import { type RefObject, useEffect, useEffectEvent } from 'react'
import { isInside } from './dom-selection'

/** The island, its menu, and its shield, which answers clicks by itself. */
const ISLAND_PARTS = '[data-dr-annotation-island="true"], [data-dr-island-blocker="true"]'
/** The gesture that opened the island may still scroll or change the selection for so long. */
const SETTLING_MS = 180

interface IslandEvents {
  enabled: boolean
  rootRef: RefObject<HTMLElement | null>
  openedAtRef: RefObject<number>
  isCompactView: boolean
  onBack: () => void
  onClose: () => void
}

/** What happens elsewhere on the page and ends an open island: a press, a scroll, a selection of other text. */
export function useAnnotationIslandEvents({
  enabled,
  rootRef,
  openedAtRef,
  isCompactView,
  onBack,
  onClose,
}: IslandEvents) {
  const hasSettled = () => Date.now() - openedAtRef.current >= SETTLING_MS
  const onPress = useEffectEvent(({ target }: Event) => {
    if (isInside(target, ISLAND_PARTS)) return
    if (isCompactView) onClose()
    else onBack()
  })
  const onScroll = useEffectEvent(({ target }: Event) => {
    if (isCompactView && hasSettled() && !isInside(target, ISLAND_PARTS)) onClose()
  })
  const onSelectionChange = useEffectEvent(() => {
    const selection = getSelection()
    if (!hasSettled() || !selection?.rangeCount || selection.isCollapsed) return
    const range = selection.getRangeAt(0)
    const root = rootRef.current
    if (!(root && range.intersectsNode(root)) && !isInside(range.commonAncestorContainer, ISLAND_PARTS)) onClose()
  })
  useEffect(() => {
    if (!enabled) return
    const listening = new AbortController()
    const { signal } = listening
    document.addEventListener('mousedown', onPress, { signal })
    document.addEventListener('selectionchange', onSelectionChange, { signal })
    window.addEventListener('scroll', onScroll, { signal, capture: true })
    return () => listening.abort()
  }, [enabled])
}
