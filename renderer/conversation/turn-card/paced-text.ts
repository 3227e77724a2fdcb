import { useEffect, useRef, useState } from 'react'

/** About so many characters can be drawn in one frame. */
const STEP = 250
/** A step takes at least this share of what is missing, so that a large rest keeps nobody waiting. */
const SHARE = 1 / 25
/** A step that takes so long draws one huge block again and again. Fewer and larger ones end that sooner. */
const SLOW_STEP_MS = 150

/**
 * Spreads what is added to a text over as many frames as it needs, in whole lines. With `isNew` that holds for its
 * beginning too. Another text in its place is there at once.
 */
export function usePacedText(text: string, isNew: boolean): string {
  const [reached, setReached] = useState(() => (isNew ? readOn(text, 0, STEP) : text))
  const step = useRef(STEP)
  const shown = text.startsWith(reached) ? reached : text
  if (shown !== reached) setReached(shown)
  const drawnFrom = performance.now()
  useEffect(() => {
    if (shown === text) return
    // A window that nobody sees gets no frames.
    if (document.hidden) return setReached(text)
    step.current = performance.now() - drawnFrom > SLOW_STEP_MS ? step.current * 2 : STEP
    const frame = requestAnimationFrame(() => setReached(readOn(text, shown.length, step.current)))
    return () => cancelAnimationFrame(frame)
  })
  return shown
}

const readOn = (text: string, from: number, step: number) =>
  text.slice(0, text.indexOf('\n', from + Math.max(step, (text.length - from) * SHARE)) + 1 || text.length)
