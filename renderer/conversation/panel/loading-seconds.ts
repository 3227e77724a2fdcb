import { useEffect, useState } from 'react'

/**
 * Whole seconds since loading began, 0 while nothing loads. `askedAt` is the time of the last question, for a conversation
 * that is opened in the middle of its answer.
 */
export function useLoadingSeconds(isLoading: boolean, askedAt?: number): number {
  const [startedAt, setStartedAt] = useState(() => askedAt ?? Date.now())
  const [now, setNow] = useState(Date.now)
  const [wasLoading, setWasLoading] = useState(isLoading)
  if (wasLoading !== isLoading) {
    setWasLoading(isLoading)
    setStartedAt(Date.now())
    setNow(Date.now())
  }
  useEffect(() => {
    if (!isLoading) return
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [isLoading])
  return isLoading ? Math.max(0, Math.floor((now - startedAt) / 1000)) : 0
}
