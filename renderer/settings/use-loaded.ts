import { useCallback, useEffect, useState } from 'react'
import { reasonOf } from './services/reason'

/** Loads once for each `load`, which therefore has to keep its identity. Neither value nor error: it still loads. */
export function useLoaded<T>(load: () => Promise<T>) {
  const [attempt, setAttempt] = useState(0)
  const [outcome, setOutcome] = useState<{ value?: T; error?: string }>({})
  // biome-ignore lint/correctness/useExhaustiveDependencies: each further attempt loads again.
  useEffect(() => {
    let wanted = true
    load().then(
      value => wanted && setOutcome({ value }),
      // What was loaded before stays.
      error => wanted && setOutcome(({ value }) => ({ value, error: reasonOf(error) })),
    )
    return () => {
      wanted = false
    }
  }, [load, attempt])
  const reload = useCallback(() => {
    setOutcome(({ value }) => ({ value }))
    setAttempt(count => count + 1)
  }, [])
  return { ...outcome, reload }
}
