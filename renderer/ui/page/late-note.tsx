import { type ReactNode, useEffect, useState } from 'react'
import { cn } from '../cn'

const LATE_AFTER_MS = 2_000

export interface LateNoteProps {
  /** What is awaited. */
  children: ReactNode
  className?: string
}

/** Stands where something is awaited, and speaks up once silence would look like a fault. */
export function LateNote({ children, className }: LateNoteProps) {
  const [isLate, setLate] = useState(false)
  useEffect(() => {
    const timer = setTimeout(setLate, LATE_AFTER_MS, true)
    return () => clearTimeout(timer)
  }, [])
  return (
    isLate && (
      <p role="status" className={cn('text-muted-foreground text-sm', className)}>
        {children}
      </p>
    )
  )
}
