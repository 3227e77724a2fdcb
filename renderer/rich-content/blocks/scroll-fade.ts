/*
 * Tells on which sides an element can still be scrolled and makes a mask that fades them. The
 * caller puts `scrollRef` on the element and `maskImage` into its style; scrolling and changes of
 * size keep both up to date.
 */
import { useCallback, useState } from 'react'

const DEFAULT_FADE_SIZE = 32

/** Fades the sides of an element behind which more of its content lies. */
export function useScrollFade(fadeSize = DEFAULT_FADE_SIZE) {
  const [canScrollLeft, setCanScrollLeft] = useState(false)
  const [canScrollRight, setCanScrollRight] = useState(false)
  const scrollRef = useCallback((element: HTMLElement | null) => {
    if (!element) return
    const look = () => {
      // One pixel of slack, as scroll positions may be fractions. At 0, with 400 of 600 pixels
      // visible, only the right side fades.
      setCanScrollLeft(element.scrollLeft > 1)
      setCanScrollRight(element.scrollLeft + element.clientWidth < element.scrollWidth - 1)
    }
    const sizes = new ResizeObserver(look)
    // The content may grow while its frame keeps its size.
    for (const box of [element, ...element.children]) sizes.observe(box)
    element.addEventListener('scroll', look, { passive: true })
    look()
    return () => {
      sizes.disconnect()
      element.removeEventListener('scroll', look)
    }
  }, [])
  // Without anything hidden there is no mask at all.
  const maskImage =
    canScrollLeft || canScrollRight
      ? `linear-gradient(to right, ${canScrollLeft ? `transparent, black ${fadeSize}px` : 'black'}, ${
          canScrollRight ? `black calc(100% - ${fadeSize}px), transparent` : 'black'
        })`
      : undefined
  return { scrollRef, maskImage, canScrollLeft, canScrollRight }
}
