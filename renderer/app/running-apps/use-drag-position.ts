/*
 * Keeps the place of a panel that is dragged by its handle, held inside the window during the drag
 * and when the window changes size. A press fixes the starting point, and listeners on the window
 * follow the pointer until it is released.
 */
import { type PointerEvent, type RefObject, useEffect, useState } from 'react'

export const BAR_WIDTH = 260
const VISIBLE_HEIGHT = 60

interface Position {
  left: number
  top: number
}

/**
 * Zero wins when `most` is negative, as in a window narrower than the bar.
 */
const clamp = (value: number, most: number) => Math.max(0, Math.min(value, most))

/**
 * The full width stays in view, but only the top 60 pixels of the height: at 1000 by 800, `left`
 * and `top` both end at 740.
 */
const insideWindow = ({ left, top }: Position): Position => ({
  left: clamp(left, innerWidth - BAR_WIDTH),
  top: clamp(top, innerHeight - VISIBLE_HEIGHT),
})

/** Where the user has dragged the panel to; nothing until then. `onPointerDown` belongs to its handle. */
export function useDragPosition(panel: RefObject<HTMLElement | null>) {
  const [position, setPosition] = useState<Position>()

  useEffect(() => {
    const keepInside = () => setPosition(current => current && insideWindow(current))
    window.addEventListener('resize', keepInside)
    return () => window.removeEventListener('resize', keepInside)
  }, [])

  const onPointerDown = (press: PointerEvent) => {
    const corner = panel.current?.getBoundingClientRect()
    if (press.button !== 0 || !corner) return
    press.preventDefault()
    setPosition({ left: corner.left, top: corner.top })
    const end = new AbortController()
    // Keeps the pointer at the same spot of the panel: pressed at 720 with the panel at 700, a
    // move to 500 puts it at 480.
    const move = ({ clientX, clientY }: globalThis.PointerEvent) =>
      setPosition(
        insideWindow({
          left: clientX - (press.clientX - corner.left),
          top: clientY - (press.clientY - corner.top),
        }),
      )
    // On the window, since a quick pointer leaves the handle; one abort removes all three
    // listeners.
    window.addEventListener('pointermove', move, { signal: end.signal })
    for (const name of ['pointerup', 'pointercancel'])
      window.addEventListener(name, () => end.abort(), { signal: end.signal })
  }
  return { position, onPointerDown }
}
