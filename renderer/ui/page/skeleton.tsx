import { cn } from '../cn'

/** A grey bar where something will stand. Give it the size of what it stands for. */
export const Skeleton = ({ className }: { className?: string }) => (
  <div aria-hidden className={cn('h-4 animate-shimmer rounded-sm bg-foreground-5', className)} />
)
