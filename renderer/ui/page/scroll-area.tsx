import type { ComponentProps } from 'react'
import { cn } from '../cn'

export interface ScrollAreaProps extends ComponentProps<'section'> {
  /** What scrolls here. With a name the keyboard can reach it. */
  label?: string
}

/** Scrolls by itself and never hands the wheel on to the page. */
export const ScrollArea = ({ label, className, ...props }: ScrollAreaProps) => (
  <section
    {...props}
    aria-label={label}
    // What scrolls has to scroll by keyboard too.
    tabIndex={label ? 0 : undefined}
    className={cn('min-h-0 overflow-y-auto overscroll-contain', className)}
  />
)
