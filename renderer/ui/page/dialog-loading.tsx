/*
 * Keeps a dialog's place while its content loads: the boundary renders either its children or four
 * shimmering bars that are announced together as one busy status.
 */
import type { ReactNode } from 'react'
import { cn } from '../cn'
import { Skeleton } from './skeleton'

export interface DialogLoadingSkeletonProps {
  label?: string
  className?: string
}

export const DialogLoadingSkeleton = ({ label = '正在加载', className }: DialogLoadingSkeletonProps) => (
  <div role="status" aria-busy aria-label={label} className={cn('flex min-h-32 flex-col gap-3 py-1', className)}>
    <Skeleton />
    <Skeleton />
    <Skeleton />
    <Skeleton className="w-3/5" />
  </div>
)

export interface DialogLoadingBoundaryProps extends DialogLoadingSkeletonProps {
  loading: boolean
  children: ReactNode
}

/**
 * What remains in `skeleton` is the label and class name, which have no effect once loading ends.
 */
export const DialogLoadingBoundary = ({ loading, children, ...skeleton }: DialogLoadingBoundaryProps) =>
  loading ? <DialogLoadingSkeleton {...skeleton} /> : children
