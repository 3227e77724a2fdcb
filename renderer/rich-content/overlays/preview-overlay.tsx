import { cn } from '../../ui'
import { FullscreenOverlayBase, type FullscreenOverlayBaseProps } from './fullscreen-overlay-base'
import { OverlayBody, OverlayHeader } from './overlay-frame'

export interface PreviewOverlayProps extends Omit<FullscreenOverlayBaseProps, 'copyContent' | 'accessibleTitle'> {
  /** Fills its place in the page instead of the window. */
  embedded?: boolean
}

/** The frame of every preview: over the whole window, or inside a panel. */
export function PreviewOverlay({ embedded = false, className, ...props }: PreviewOverlayProps) {
  if (!embedded) return <FullscreenOverlayBase {...props} />
  const { isOpen: _, onClose, error, children, ...head } = props
  return (
    <div className={cn('flex h-full flex-col overflow-hidden rounded-lg border bg-background', className)}>
      <OverlayHeader head={head} onClose={onClose} />
      <OverlayBody error={error} covered={0} className="min-h-0 flex-1">
        {children}
      </OverlayBody>
    </div>
  )
}
