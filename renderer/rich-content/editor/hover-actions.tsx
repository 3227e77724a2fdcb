import './editor-blocks.css'
import type { ReactNode } from 'react'
import { cn } from '../../ui'

interface HoverActionsHostProps {
  /** Keeps the actions in sight, while a menu of theirs is open. */
  actionsOpen?: boolean
  className?: string
  children: ReactNode
}

/** A block of the editor whose `HoverActions` show under the pointer, with the focus, or while it is selected. */
export const HoverActionsHost = ({ actionsOpen = false, className, children }: HoverActionsHostProps) => (
  <div data-actions-open={actionsOpen} className={cn('hover-actions-host relative', className)}>
    {children}
  </div>
)

export const HoverActions = ({ children }: { children: ReactNode }) => (
  <div
    contentEditable={false}
    className="hover-actions absolute top-2 right-2 z-1 flex select-none gap-0.5 rounded-lg border bg-background p-px shadow-card"
  >
    {children}
  </div>
)
