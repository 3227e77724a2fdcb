/*
 * Draws a horizontal bar whose filled part and reported value both come from one clamped
 * percentage.
 */
import { Progress as Primitive } from 'radix-ui'
import { cn } from '../cn'

export interface ProgressProps {
  /** 0 to 100; nothing known yet counts as 0. */
  value?: number | null
  label: string
  className?: string
}

export function Progress({ value, label, className }: ProgressProps) {
  // `|| 0` also catches NaN, which Math.min and Math.max would pass on: 140 gives 100, -5 gives 0.
  const share = Math.min(100, Math.max(0, value || 0))
  return (
    <Primitive.Root
      value={share}
      aria-label={label}
      className={cn('h-1.5 w-full overflow-hidden rounded-full bg-foreground-5', className)}
    >
      <Primitive.Indicator
        className="h-full rounded-full bg-brand transition-[width] duration-200"
        style={{ width: `${share}%` }}
      />
    </Primitive.Root>
  )
}
