import { AnimatePresence, motion, useReducedMotion } from 'motion/react'
import { useEffect, useRef, useState } from 'react'

export interface ProcessLabelProps {
  words: string
  /** Changes each second beside words that stay, so it neither fades nor is read aloud. */
  seconds?: number
}

/** What goes on in a turn, in one line. */
export function ProcessLabel({ words, seconds }: ProcessLabelProps) {
  const isStill = useReducedMotion()
  return (
    <span className="relative flex min-w-0">
      <AnimatePresence mode="popLayout" initial={false}>
        <motion.span
          key={words}
          initial={{ opacity: 0 }}
          animate={{ opacity: 1 }}
          // Two texts over each other can't be read, so the old one goes first.
          exit={{ opacity: 0, transition: { duration: isStill ? 0 : 0.06 } }}
          transition={{ duration: isStill ? 0 : 0.2 }}
          className="truncate"
        >
          {words}
        </motion.span>
      </AnimatePresence>
      {seconds !== undefined && (
        <span aria-hidden="true" className="shrink-0 whitespace-pre tabular-nums">
          {` · ${seconds}s`}
        </span>
      )}
    </span>
  )
}

/** Many tool calls take no longer than a blink, and a line that named each of them could not be read. */
const SHORTEST_MS = 200
const WORDS_STAY_MS = 600

/** While a turn runs, words that last are shown, and they stay for a moment. */
export function useSteadyLabel({ words, seconds }: ProcessLabelProps, isRunning: boolean): ProcessLabelProps {
  const [shownWords, setShownWords] = useState(words)
  const [shownSeconds, setShownSeconds] = useState(seconds)
  const changedAt = useRef(0)
  const isShown = !isRunning || words === shownWords
  if (isShown && seconds !== shownSeconds) setShownSeconds(seconds)
  useEffect(() => {
    if (!isRunning) setShownWords(words)
    if (isShown) return
    const show = () => {
      changedAt.current = Date.now()
      setShownWords(words)
    }
    const timer = setTimeout(show, Math.max(SHORTEST_MS, changedAt.current + WORDS_STAY_MS - Date.now()))
    return () => clearTimeout(timer)
  }, [words, isShown, isRunning])
  return isShown ? { words, seconds } : { words: shownWords, seconds: shownSeconds }
}
