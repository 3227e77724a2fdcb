import { AnimatePresence, motion, useReducedMotion } from 'motion/react'

interface ProcessLabelProps {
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
          exit={{ opacity: 0 }}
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
