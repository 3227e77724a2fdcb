import { useEffect, useState } from 'react'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'

/** A double click on one card must not answer the next, which nobody has read. */
const SETTLE_MS = 500

/** Sends a card's answer once. When that fails, the card is open again. */
export function useAnswer(failure: string) {
  const [isSettled, setSettled] = useState(false)
  const [isAnswered, setAnswered] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setSettled(true), SETTLE_MS)
    return () => clearTimeout(timer)
  }, [])

  const canAnswer = isSettled && !isAnswered
  async function answer(send: () => unknown) {
    if (!canAnswer) return
    setAnswered(true)
    try {
      await send()
    } catch (error) {
      appToast.error(failureText(error, failure))
      setAnswered(false)
    }
  }
  return { answer, canAnswer, isAnswered }
}
