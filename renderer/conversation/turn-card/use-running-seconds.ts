import { useEffect, useState } from 'react'

/**
 * Whole seconds since something began, as long as it runs; then the last number stays. A row may be drawn long after
 * its beginning.
 */
export function useRunningSeconds(isRunning: boolean, startTime: number): number {
  const [seconds, setSeconds] = useState(0)
  // A beginning counts once: the next step of a collection doesn't set the clock back.
  const [start, setStart] = useState<number>()
  if (isRunning && start === undefined) setStart(Math.max(startTime, performance.timeOrigin))
  if (!isRunning && start !== undefined) setStart(undefined)
  useEffect(() => {
    if (start === undefined) return
    const count = () => setSeconds(Math.max(0, Math.floor((Date.now() - start) / 1000)))
    count()
    const timer = setInterval(count, 1000)
    return () => clearInterval(timer)
  }, [start])
  return seconds
}
