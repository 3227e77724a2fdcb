import { ArrowUpRight } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn, IconButton } from '../../../ui'

interface DetailsRowProps {
  /** Given where the row has details to open. */
  onOpenDetails?: () => void
  className?: string
  children: ReactNode
}

/** A line that opens its details by a click anywhere on it. */
export const DetailsRow = ({ onOpenDetails, className, children }: DetailsRowProps) => (
  // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the arrow takes the keys.
  <div
    onClick={onOpenDetails}
    className={cn(
      'group/row flex min-w-0 flex-1 items-center gap-2',
      onOpenDetails && 'cursor-pointer decoration-foreground-30 underline-offset-3 hover:underline',
      className,
    )}
  >
    {children}
    {onOpenDetails && <OpenDetailsButton onOpen={onOpenDetails} />}
  </div>
)

export const OpenDetailsButton = ({ onOpen }: { onOpen: () => void }) => (
  <IconButton
    label="查看详情"
    size="xs"
    icon={<ArrowUpRight />}
    onClick={event => {
      event.stopPropagation()
      onOpen()
    }}
    className="-my-1 ml-auto size-5 opacity-0 focus-visible:opacity-100 group-hover/row:opacity-100 [&_svg]:size-3"
  />
)
