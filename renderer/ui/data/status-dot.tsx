import type { ReactNode } from 'react'
import { cn } from '../cn'

const TONES = {
  waiting: 'bg-run-waiting',
  running: 'bg-run-running',
  succeeded: 'bg-run-succeeded',
  failed: 'bg-run-failed',
  stopped: 'bg-run-stopped',
  stopping: 'bg-run-stopping',
}

export interface StatusDotProps {
  status: keyof typeof TONES
  /** The state in words. A dot alone tells nothing to those who don't see its colour. */
  children: ReactNode
  /** Keeps the words for those who listen, where the place is narrow. */
  dotOnly?: boolean
  className?: string
}

export const StatusDot = ({ status, children, dotOnly = false, className }: StatusDotProps) => (
  <span className={cn('inline-flex items-center align-top gap-1.5 whitespace-nowrap', className)}>
    <span aria-hidden className="relative flex size-1.5">
      {status === 'running' && <span className="absolute inset-0 animate-ping rounded-full bg-run-running/60" />}
      <span className={cn('relative size-1.5 rounded-full', TONES[status])} />
    </span>
    <span className={dotOnly ? 'sr-only' : undefined}>{children}</span>
  </span>
)
