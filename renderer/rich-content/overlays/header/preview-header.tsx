import { X } from 'lucide-react'
import type { CSSProperties, ReactNode } from 'react'
import { t } from '../../../shell/i18n'
import { cn, IconButton } from '../../../ui'

export interface PreviewHeaderProps {
  /** The badges in the middle. */
  children?: ReactNode
  onClose?: () => void
  rightActions?: ReactNode
  height?: number
  className?: string
  style?: CSSProperties
}

/** One row: badges in the middle, actions and the close button at the right. */
export const PreviewHeader = ({
  children,
  onClose,
  rightActions,
  height = 50,
  className,
  style,
}: PreviewHeaderProps) => (
  <header className={cn('flex shrink-0 items-center gap-2 px-3', className)} style={{ height, ...style }}>
    <div className="min-w-17.5 flex-1" />
    {/* It may lie over the part of the window that moves it. */}
    <div className="window-no-drag flex min-w-0 items-center gap-1.5">{children}</div>
    <div className="window-no-drag flex min-w-17.5 flex-1 items-center justify-end gap-1">
      {rightActions}
      {onClose && (
        <IconButton label={t('common.closeEsc')} icon={<X />} tooltipSide="bottom" onClick={() => onClose()} />
      )}
    </div>
  </header>
)
