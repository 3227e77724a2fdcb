import { type MouseEvent, type RefObject, useCallback, useLayoutEffect, useRef, useState, type WheelEvent } from 'react'
import { useSteadyHandler } from './steady-handler'

/** So near to its end counts as being there. */
export const MESSAGE_PANEL_BOTTOM_THRESHOLD_PX = 96

/** A turn of the wheel moves the page for so long; a jump in the middle of it would throw the reader back. */
const WHEEL_MS = 200
/** So long does something take to unfold. It stays where it was clicked. */
const UNFOLDING_MS = 400

type Scrolled = Pick<HTMLElement, 'scrollHeight' | 'scrollTop' | 'clientHeight'>

export const isMessagePanelNearBottom = ({ scrollHeight, scrollTop, clientHeight }: Scrolled): boolean =>
  scrollHeight - scrollTop - clientHeight <= MESSAGE_PANEL_BOTTOM_THRESHOLD_PX

/**
 * Keeps the end of a growing column in sight until the reader moves up. `onMove` hears of each change of place or size
 * before it is painted.
 */
export function useFollowScroll(scroller: RefObject<HTMLElement | null>, onMove: () => void) {
  const column = useRef<HTMLDivElement>(null)
  const reader = useRef({ isPinned: true, top: 0, busyUntil: 0 })
  const [isAway, setAway] = useState(false)
  const tellMove = useSteadyHandler(onMove)

  const jumpToBottom = useCallback(() => {
    const box = scroller.current
    reader.current.isPinned = true
    if (box) box.scrollTop = box.scrollHeight
    setAway(false)
  }, [scroller])

  const onScroll = useCallback(() => {
    const box = scroller.current
    if (!box) return
    // Pictures and diagrams come late: then the end is far although nobody has moved. Only a way up is the reader's.
    if (isMessagePanelNearBottom(box)) reader.current.isPinned = true
    else if (box.scrollTop < reader.current.top) reader.current.isPinned = false
    reader.current.top = box.scrollTop
    setAway(!reader.current.isPinned)
    tellMove()
  }, [scroller, tellMove])

  useLayoutEffect(() => {
    const box = scroller.current
    if (!box || !column.current) return
    const settle = () => {
      if (performance.now() < reader.current.busyUntil) reader.current.isPinned = isMessagePanelNearBottom(box)
      else if (reader.current.isPinned) box.scrollTop = box.scrollHeight
      setAway(!reader.current.isPinned)
      tellMove()
    }
    // At once, so that the first picture shows the end.
    settle()
    const observer = new ResizeObserver(settle)
    observer.observe(column.current)
    observer.observe(box)
    return () => observer.disconnect()
  }, [scroller, tellMove])

  const keepBusy = (duration: number) => {
    reader.current.busyUntil = performance.now() + duration
  }
  const readerEvents = {
    onScroll,
    onWheel: ({ deltaY }: WheelEvent) => deltaY < 0 && keepBusy(WHEEL_MS),
    onClickCapture: ({ target }: MouseEvent) =>
      target instanceof Element && target.closest('[aria-expanded], summary') && keepBusy(UNFOLDING_MS),
  }
  return { column, isAway, jumpToBottom, readerEvents }
}
