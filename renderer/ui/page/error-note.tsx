/*
 * Shows a failure as an alert that screen readers announce, with a retry button only when the
 * caller passes a handler.
 */
import { CircleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../actions/button'
import { cn } from '../cn'

export interface ErrorNoteProps {
  /** What happened, and what to do. */
  children: ReactNode
  onRetry?: () => void
  /**
   * Reaches only the button, so it shows nothing without `onRetry`.
   */
  retrying?: boolean
  className?: string
}

/**
 * Line breaks in the message are kept, and a long one scrolls within its own height.
 */
export const ErrorNote = ({ children, onRetry, retrying, className }: ErrorNoteProps) => (
  <div
    role="alert"
    className={cn('flex items-start gap-2.5 rounded-lg bg-destructive/6 py-2 pr-2 pl-3 text-sm', className)}
  >
    <CircleAlert className="mt-1.5 size-4 shrink-0 text-destructive" />
    <p className="max-h-40 min-w-0 flex-1 overflow-y-auto whitespace-pre-line break-words py-1">{children}</p>
    {onRetry && (
      <Button variant="ghost" size="sm" loading={retrying} onClick={onRetry}>
        重试
      </Button>
    )}
  </div>
)
