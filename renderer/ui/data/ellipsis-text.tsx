import { type ReactNode, useRef, useState } from 'react'
import { cn } from '../cn'
import { Tooltip } from '../layers/tooltip'

export interface EllipsisTextProps {
  children: ReactNode
  /** How many lines it may fill. */
  lines?: 1 | 2 | 3
  className?: string
}

const CLAMP = { 1: 'truncate', 2: 'line-clamp-2', 3: 'line-clamp-3' }

/** Cuts a long text and shows the whole of it in a tooltip, but only where something was cut. */
export function EllipsisText({ children, lines = 1, className }: EllipsisTextProps) {
  const text = useRef<HTMLSpanElement>(null)
  const [open, setOpen] = useState(false)
  const isCut = () => {
    const box = text.current
    return box !== null && (box.scrollWidth > box.clientWidth || box.scrollHeight > box.clientHeight + 1)
  }
  return (
    <Tooltip content={children} delay={300} open={open} onOpenChange={next => setOpen(next && isCut())}>
      <span ref={text} className={cn('block min-w-0', CLAMP[lines], className)}>
        {children}
      </span>
    </Tooltip>
  )
}
