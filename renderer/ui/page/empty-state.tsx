/*
 * Draws a centred message for a place with nothing in it: a picture, a title and, when given, an
 * explanation and a next step.
 */
import { Inbox } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../cn'

export interface EmptyStateProps {
  /** An icon or a small drawing. */
  picture?: ReactNode
  title: ReactNode
  description?: ReactNode
  /** The next step. */
  action?: ReactNode
  className?: string
}

/**
 * The inbox stands in only when `picture` is undefined; null leaves an empty box with its margin.
 */
export const EmptyState = ({ picture = <Inbox />, title, description, action, className }: EmptyStateProps) => (
  <div className={cn('flex flex-col items-center justify-center px-6 py-14 text-center', className)}>
    <div className="mb-3 text-foreground-30 [&>svg]:size-9 [&>svg]:stroke-[1.25]">{picture}</div>
    <p className="font-medium text-base">{title}</p>
    {description && <p className="mt-1 max-w-96 text-balance text-muted-foreground text-sm">{description}</p>}
    {action && <div className="mt-4">{action}</div>}
  </div>
)
