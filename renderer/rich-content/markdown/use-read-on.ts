import { useEffect, useReducer } from 'react'

/** Draws again whenever the window has time, as long as something is unfinished. */
export function useReadOn(unfinished: boolean) {
  const [, readOn] = useReducer((count: number) => count + 1, 0)
  useEffect(() => {
    if (!unfinished) return
    const request = requestIdleCallback(readOn, { timeout: 200 })
    return () => cancelIdleCallback(request)
  })
}
