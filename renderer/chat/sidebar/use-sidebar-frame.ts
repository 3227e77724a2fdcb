import { type PointerEvent, type RefObject, useEffect, useLayoutEffect, useState } from 'react'
import { calculateMaxSidebarWidth, clampSidebarWidth, readStoredWidth, writeStoredWidth } from './sidebar-width'

interface Drag {
  startX: number
  startWidth: number
  /** As it was when the drag began. */
  limit: number
}

/** Width and full screen of the sidebar, whose parent is the row that it shares with the conversation. */
export function useSidebarFrame(frame: RefObject<HTMLElement | null>, open: boolean) {
  const [width, setWidth] = useState(readStoredWidth)
  const [drag, setDrag] = useState<Drag>()
  const [isFullscreen, setFullscreen] = useState(false)
  if (isFullscreen && !open) setFullscreen(false)

  useLayoutEffect(() => {
    const row = frame.current?.parentElement
    if (!row || isFullscreen) return
    const observer = new ResizeObserver(() => {
      const limit = calculateMaxSidebarWidth(row.clientWidth)
      setWidth(before => Math.min(before, limit))
    })
    observer.observe(row)
    return () => observer.disconnect()
  }, [frame, isFullscreen])

  useEffect(() => {
    if (!drag) writeStoredWidth(width)
  }, [width, drag])

  useEffect(() => {
    const sidebar = frame.current
    if (!sidebar || !isFullscreen) return
    const life = new AbortController()
    const { signal } = life
    const leaveOnEscape = ({ key, defaultPrevented }: KeyboardEvent) => {
      // A menu or dialog above has used it.
      if (key === 'Escape' && !defaultPrevented) setFullscreen(false)
    }
    // Nobody should write into a conversation that is covered.
    const uncoverFocus = ({ target }: FocusEvent) => {
      if (target instanceof Node && !sidebar.contains(target)) setFullscreen(false)
    }
    window.addEventListener('keydown', leaveOnEscape, { signal })
    sidebar.parentElement?.addEventListener('focusin', uncoverFocus, { signal })
    return () => life.abort()
  }, [frame, isFullscreen])

  const handleEvents = {
    onPointerDown(event: PointerEvent) {
      if (event.button !== 0) return
      event.preventDefault()
      event.currentTarget.setPointerCapture(event.pointerId)
      const limit = calculateMaxSidebarWidth(frame.current?.parentElement?.clientWidth)
      setDrag({ startX: event.clientX, startWidth: Math.min(width, limit), limit })
    },
    onPointerMove({ clientX }: PointerEvent) {
      if (drag) setWidth(clampSidebarWidth(Math.round(drag.startWidth + drag.startX - clientX), drag.limit))
    },
    onLostPointerCapture: () => setDrag(undefined),
  }

  return {
    /** The room that it takes from the conversation, also while it lies over it. */
    columnWidth: open ? `min(${width}px, 50%)` : '0px',
    isDragging: drag !== undefined,
    isFullscreen,
    setFullscreen,
    handleEvents,
  }
}
