import { type PointerEvent, type RefObject, useEffect, useEffectEvent, useLayoutEffect, useState } from 'react'
import {
  calculateMaxSidebarWidth,
  clampSidebarWidth,
  hasRoomForSidebar,
  readStoredWidth,
  writeStoredWidth,
} from './sidebar-width'

interface Drag {
  startX: number
  startWidth: number
  /** As it was when the drag began. */
  limit: number
}

/**
 * Width and full screen of the sidebar, whose parent is the row that it shares with the conversation. Where both have no
 * room beside each other, it closes, and lies over the conversation when it is opened again.
 */
export function useSidebarFrame(frame: RefObject<HTMLElement | null>, open: boolean, onClose: () => void) {
  const [width, setWidth] = useState(readStoredWidth)
  const [drag, setDrag] = useState<Drag>()
  const [isFullscreen, setFullscreen] = useState(false)
  const [isOver, setOver] = useState(false)
  const close = useEffectEvent(onClose)
  if (isFullscreen && !open) setFullscreen(false)

  useLayoutEffect(() => {
    const row = frame.current?.parentElement
    if (!row || isFullscreen) return
    const observer = new ResizeObserver(() => {
      const limit = calculateMaxSidebarWidth(row.clientWidth)
      setWidth(before => Math.min(before, limit))
      setOver(!hasRoomForSidebar(row.clientWidth))
    })
    observer.observe(row)
    return () => observer.disconnect()
  }, [frame, isFullscreen])

  useLayoutEffect(() => {
    if (isOver) close()
  }, [isOver])

  useEffect(() => {
    if (!drag) writeStoredWidth(width)
  }, [width, drag])

  useEffect(() => {
    const sidebar = frame.current
    if (!sidebar || !open || !(isFullscreen || isOver)) return
    const life = new AbortController()
    const { signal } = life
    const leaveOnEscape = ({ key, defaultPrevented }: KeyboardEvent) => {
      // A menu or dialog above has used it.
      if (key !== 'Escape' || defaultPrevented) return
      if (isFullscreen) setFullscreen(false)
      else close()
    }
    // Nobody should write into a conversation that is covered.
    const uncoverFocus = ({ target }: FocusEvent) => {
      if (!(target instanceof HTMLElement) || sidebar.contains(target)) return
      setFullscreen(false)
      if (isOver && target.isContentEditable) close()
    }
    window.addEventListener('keydown', leaveOnEscape, { signal })
    sidebar.parentElement?.addEventListener('focusin', uncoverFocus, { signal })
    return () => life.abort()
  }, [frame, open, isFullscreen, isOver])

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
    /** The room that it takes from the conversation, also in full screen. */
    columnWidth: open && !isOver ? `min(${width}px, 50%)` : '0px',
    width: open ? `min(${width}px, ${isOver ? '100%' : '50%'})` : '0px',
    isOver,
    isDragging: drag !== undefined,
    isFullscreen,
    setFullscreen,
    handleEvents,
  }
}
