/*
 * Runs a question on mount and gives its value, error and loading state. Each answer is stored
 * with the number of its attempt, and `retry` raises that number, which starts the effect again.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { failureText } from '../../shell/feedback/error-text'

/** Asks once when the view appears, and again on `retry`. For another question, give the view another `key`. */
export function useAnswer<T>(ask: () => Promise<T>, failure: string, onFailure?: (text: string) => void) {
  const [attempt, setAttempt] = useState(0)
  const [answer, setAnswer] = useState<{ attempt: number; value?: T; error?: string }>()
  const begin = useEffectEvent(ask)
  const fail = useEffectEvent((reason: unknown) => {
    const error = failureText(reason, failure)
    setAnswer({ attempt, error })
    onFailure?.(error)
  })
  useEffect(() => {
    let wanted = true
    begin().then(
      value => wanted && setAnswer({ attempt, value }),
      reason => wanted && fail(reason),
    )
    return () => {
      wanted = false
    }
  }, [attempt])
  // An answer of an earlier attempt no longer counts, so a retry shows loading at once and the old
  // value goes.
  const current = answer?.attempt === attempt ? answer : undefined
  return { value: current?.value, error: current?.error, loading: !current, retry: () => setAttempt(attempt + 1) }
}
