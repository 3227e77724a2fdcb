import { Maximize2 } from 'lucide-react'
import type { ReactNode } from 'react'
import { t } from '../../shell/i18n'
import { cn, IconButton, Spinner } from '../../ui'
import { useScrollFade } from '../blocks/scroll-fade'

interface TableCardProps {
  title: string
  /** Buttons at the right end of the title. */
  actions?: ReactNode
  className?: string
  children: ReactNode
}

/** A table in its place in an answer: at most 400 pixels high, the rest is scrolled. */
export function TableCard({ title, actions, className, children }: TableCardProps) {
  const { scrollRef, maskImage } = useScrollFade()
  return (
    <figure className={cn('group/table overflow-hidden rounded-lg border', className)}>
      <figcaption className="flex h-9 select-none items-center gap-2 border-b bg-foreground-3 pr-1 pl-3 font-medium text-muted-foreground text-xs">
        <span className="min-w-0 flex-1 truncate" title={title}>
          {title}
        </span>
        {actions}
      </figcaption>
      <div ref={scrollRef} className="max-h-100 overflow-auto" style={{ maskImage }}>
        {children}
      </div>
    </figure>
  )
}

/** In place of the table while its file is read, or when it cannot be read. */
export const TableFileNote = ({ title, error, className }: { title: string; error?: string; className?: string }) => (
  <TableCard title={title} className={className}>
    {error ? (
      <p role="alert" className="px-3 py-8 text-center text-destructive-text text-sm">
        {error}
      </p>
    ) : (
      <p className="flex items-center justify-center gap-2 px-3 py-8 text-muted-foreground text-sm">
        <Spinner decorative />
        {t('datatable.loadingData')}
      </p>
    )}
  </TableCard>
)

/** Stays out of sight until the pointer or the keyboard is there. */
export const quietAction =
  'opacity-0 transition-opacity focus-visible:opacity-100 group-hover/table:opacity-100 aria-expanded:opacity-100'

export const FullscreenButton = ({ onClick, className }: { onClick: () => void; className?: string }) => (
  <IconButton
    label={t('common.viewFullscreen')}
    icon={<Maximize2 />}
    onClick={onClick}
    className={cn('[&_svg]:size-3.5', className)}
  />
)
