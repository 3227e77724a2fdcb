import { type RefObject, useEffect } from 'react'

const ROOM = '--running-bar-height'

/** Says how high the bar is while it lies in its corner, so that a list below it can be scrolled clear of it. */
export function useCornerRoom(bar: RefObject<HTMLElement | null>, isInCorner: boolean) {
  useEffect(() => {
    const element = bar.current
    if (!element || !isInCorner) return
    const { style } = document.documentElement
    const sizes = new ResizeObserver(() => style.setProperty(ROOM, `${element.offsetHeight}px`))
    sizes.observe(element)
    return () => {
      sizes.disconnect()
      style.removeProperty(ROOM)
    }
  }, [bar, isInCorner])
}
