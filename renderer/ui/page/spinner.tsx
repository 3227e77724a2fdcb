import { LoaderCircle } from 'lucide-react'
import type { CSSProperties } from 'react'
import { cn } from '../cn'

export interface SpinnerProps {
  /** A ring for waiting, nine cubes for a partner at work, dots for somebody who writes. */
  look?: 'ring' | 'cubes' | 'dots'
  label?: string
  /** Beside words that already say what goes on. */
  decorative?: boolean
  className?: string
}

// The wave runs from the lower left corner to the upper right one.
const CUBE_DELAYS = [0.2, 0.3, 0.4, 0.1, 0.2, 0.3, 0, 0.1, 0.2]
const CUBES = CUBE_DELAYS.map((delay, place) => ({ delay, place }))

/** As large as the text around it. */
export function Spinner({ look = 'ring', label = 'Loading', decorative = false, className }: SpinnerProps) {
  const role = decorative ? { 'aria-hidden': true } : { role: 'status', 'aria-label': label }
  if (look === 'ring') {
    return (
      <span {...role} className={cn('inline-flex size-[1.15em] shrink-0', className)}>
        <LoaderCircle className="size-full! animate-spin" />
      </span>
    )
  }
  if (look === 'dots') {
    return (
      <span {...role} className={cn('inline-flex h-[1em] items-center gap-[0.22em]', className)}>
        {[0, 0.16, 0.32].map(delay => (
          <span key={delay} className="size-[0.3em] animate-dot rounded-full bg-current" style={after(delay)} />
        ))}
      </span>
    )
  }
  return (
    <span {...role} className={cn('inline-grid size-[1em] shrink-0 grid-cols-3', className)}>
      {CUBES.map(({ delay, place }) => (
        <span key={place} className="animate-cube bg-current" style={after(delay)} />
      ))}
    </span>
  )
}

const after = (seconds: number): CSSProperties => ({ animationDelay: `${seconds}s` })
