import { Children, Fragment, type ReactNode } from 'react'
import { cn } from '../cn'
import { ErrorNote } from '../page/error-note'
import { LateNote } from '../page/late-note'
import { Skeleton } from '../page/skeleton'

export interface CardGridProps {
  children?: ReactNode
  /** What the cards are; read aloud. */
  label: string
  /** The least width of a card; as many as fit stand side by side. */
  minWidth?: number
  loading?: boolean
  /** Stands for a card while the first ones load, where they are larger than usual. */
  placeholder?: ReactNode
  /** Why there is nothing to show. */
  error?: ReactNode
  onRetry?: () => void
  /** An `EmptyState`, where the list is empty. */
  empty?: ReactNode
  className?: string
}

export function CardGrid({
  children,
  label,
  minWidth = 260,
  loading = false,
  placeholder = <CardSkeleton />,
  error,
  onRetry,
  empty,
  className,
}: CardGridProps) {
  if (Children.count(children) === 0 && !loading) {
    if (error) return <ErrorNote onRetry={onRetry}>{error}</ErrorNote>
    return empty
  }
  const grid = { gridTemplateColumns: `repeat(auto-fill, minmax(min(${minWidth}px, 100%), 1fr))` }
  // Cards that are there stay while newer ones come.
  if (Children.count(children) === 0) {
    return (
      <>
        <LateNote className="mb-3">服务响应较慢，还在加载{label}…</LateNote>
        <div
          role="status"
          aria-busy
          aria-label={`正在加载${label}`}
          style={grid}
          className={cn('grid gap-3', className)}
        >
          {['a', 'b', 'c', 'd', 'e', 'f'].map(key => (
            <Fragment key={key}>{placeholder}</Fragment>
          ))}
        </div>
      </>
    )
  }
  return (
    <section aria-label={label} aria-busy={loading || undefined} style={grid} className={cn('grid gap-3', className)}>
      {children}
    </section>
  )
}

const CardSkeleton = () => (
  <div className="rounded-lg border bg-background p-4">
    <div className="flex items-center gap-3">
      <Skeleton className="size-10 rounded-lg" />
      <div className="flex flex-1 flex-col gap-2">
        <Skeleton className="h-3.5 w-3/5" />
        <Skeleton className="h-3 w-2/5" />
      </div>
    </div>
    <Skeleton className="mt-4 h-3.5" />
    <Skeleton className="mt-2 h-3.5 w-4/5" />
    <Skeleton className="mt-4 h-4 w-1/4" />
  </div>
)
