import { AnimatePresence, motion, useReducedMotion } from 'motion/react'
import type { ReactNode } from 'react'

interface FoldProps {
  isOpen: boolean
  /** Seconds in which it opens. */
  duration?: number
  children: ReactNode
}

/** Opens by growing and closes the same way back. What is open at the first drawing stands there at once. */
export function Fold({ isOpen, duration = 0.2, children }: FoldProps) {
  const isStill = useReducedMotion()
  return (
    <AnimatePresence initial={false}>
      {isOpen && (
        <motion.div
          initial={{ height: 0, opacity: 0 }}
          animate={{ height: 'auto', opacity: 1 }}
          exit={{ height: 0, opacity: 0 }}
          transition={
            isStill ? { duration: 0 } : { height: { duration, ease: [0.4, 0, 0.2, 1] }, opacity: { duration: 0.15 } }
          }
          className="overflow-hidden"
        >
          {children}
        </motion.div>
      )}
    </AnimatePresence>
  )
}

interface EnteringProps {
  /** Seconds until it begins. */
  delay: number
  /** Pixels to the left. */
  from?: number
  duration?: number
  children: ReactNode
}

/** Fades in from the left, unless it is there from the first drawing of the fold around it. */
export function Entering({ delay, from = 8, duration = 0.2, children }: EnteringProps) {
  const isStill = useReducedMotion()
  return (
    <motion.div
      initial={isStill ? false : { opacity: 0, x: -from }}
      animate={{ opacity: 1, x: 0 }}
      transition={{ duration, delay, ease: 'easeOut' }}
    >
      {children}
    </motion.div>
  )
}
