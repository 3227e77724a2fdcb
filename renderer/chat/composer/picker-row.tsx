import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../../ui'

export interface PickerRowProps extends ComponentProps<'button'> {
  icon?: ReactNode
  /** The chosen one of several, or the one whose panel is open. */
  active?: boolean
  /** What stands at the right edge. */
  after?: ReactNode
}

/** One choice in a layer of the composer. */
export const PickerRow = ({ icon, active = false, after, className, children, ...props }: PickerRowProps) => (
  <button
    type="button"
    {...props}
    className={cn(
      'flex min-h-8 w-full select-none items-center gap-2 rounded-md px-2 py-1 text-left text-sm transition-colors disabled:opacity-45 enabled:hover:bg-hover enabled:active:bg-pressed [&>svg]:size-4 [&>svg]:shrink-0 [&>svg]:text-muted-foreground',
      active && 'bg-hover',
      className,
    )}
  >
    {icon}
    <span className="min-w-0 flex-1">{children}</span>
    {after}
  </button>
)
