import { type RefObject, useLayoutEffect, useRef, useState } from 'react'

/** So many turns are drawn at first, and so many more each time the reader comes near to the uppermost. */
const STEP = 10

/**
 * A long conversation is drawn from its end, and only as far as somebody reads. Answers the first turn to draw; all later
 * ones follow it.
 */
export function useMountedTurns(count: number, scroller: RefObject<HTMLElement | null>) {
  const newest = Math.max(0, count - STEP)
  const [first, setFirst] = useState(newest)
  const distanceToBottom = useRef<number>(undefined)

  // At the very top the browser doesn't hold the place when something comes above it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new first turn is what moves the others.
  useLayoutEffect(() => {
    const box = scroller.current
    if (box && distanceToBottom.current !== undefined) box.scrollTop = box.scrollHeight - distanceToBottom.current
    distanceToBottom.current = undefined
  }, [first, scroller])

  return {
    // A message that could not be sent is taken out again.
    first: Math.min(first, Math.max(0, count - 1)),
    showEarlier() {
      const box = scroller.current
      if (!box || first === 0 || distanceToBottom.current !== undefined || box.scrollTop > 2 * box.clientHeight) return
      distanceToBottom.current = box.scrollHeight - box.scrollTop
      setFirst(Math.max(0, first - STEP))
    },
    showNewest: () => setFirst(Math.max(first, newest)),
  }
}
