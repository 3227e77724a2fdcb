import type { ReactNode } from 'react'
import { cn } from '../cn'

export interface PageHeaderProps {
  title: ReactNode
  description?: ReactNode
  /** Search and the one main action. */
  actions?: ReactNode
  /** Before the title, such as a button that leads back. */
  before?: ReactNode
  className?: string
}

export const PageHeader = ({ title, description, actions, before, className }: PageHeaderProps) => (
  <header className={cn('flex min-h-8 items-start gap-4', className)}>
    {before && <div className="flex h-8 items-center">{before}</div>}
    <div className="min-w-0 flex-1">
      <h1 className="truncate py-0.75 font-semibold text-xl">{title}</h1>
      {description && <p className="truncate text-muted-foreground text-sm">{description}</p>}
    </div>
    {actions && <div className="flex shrink-0 items-center gap-2">{actions}</div>}
  </header>
)
