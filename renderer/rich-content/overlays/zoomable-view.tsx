import { type MouseEvent, type ReactNode, type RefObject, useRef } from 'react'
import { cn } from '../../ui'
import { ZoomControls } from './header/zoom-controls'
import type { RichBlockInteractions } from './use-rich-block-interactions'
import { RICH_BLOCK_DEFAULTS, type Size } from './zoom-math'

/** The zoom buttons for the header of a view. */
export const ViewZoomControls = ({ view, contentSize }: { view: RichBlockInteractions; contentSize?: Size }) => (
  <ZoomControls
    scale={view.scale}
    minScale={RICH_BLOCK_DEFAULTS.minScale}
    maxScale={RICH_BLOCK_DEFAULTS.maxScale}
    zoomPresets={RICH_BLOCK_DEFAULTS.zoomPresets}
    onZoomIn={() => view.zoomByStep('in')}
    onZoomOut={() => view.zoomByStep('out')}
    onZoomToPreset={view.zoomToPreset}
    onZoomToFit={() => view.zoomToFit(contentSize)}
    onReset={view.reset}
    resetDisabled={view.scale === 1 && view.translate.x === 0 && view.translate.y === 0}
  />
)

interface ZoomableViewProps {
  view: RichBlockInteractions
  containerRef: RefObject<HTMLDivElement | null>
  children?: ReactNode
  className?: string
}

/** Fills the whole overlay, also below its header, and shows its content where the mouse has put it. */
export function ZoomableView({ view, containerRef, children, className }: ZoomableViewProps) {
  const pressedAt = useRef({ x: 0, y: 0 })
  const press = (event: MouseEvent) => {
    pressedAt.current = { x: event.clientX, y: event.clientY }
    view.onMouseDown(event)
  }
  // The end of a drag is no click on the link that it began on.
  const dropClickOfDrag = (event: MouseEvent) => {
    const { x, y } = pressedAt.current
    if (event.detail === 0 || Math.hypot(event.clientX - x, event.clientY - y) < 4) return
    event.preventDefault()
    event.stopPropagation()
  }
  const { scale, translate } = view
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keys zoom on the whole window, and the header has buttons.
    <div
      ref={containerRef}
      className={cn(
        'absolute inset-0 select-none overflow-hidden',
        view.isDragging ? 'cursor-grabbing' : 'cursor-grab',
        className,
      )}
      onMouseDown={press}
      onClickCapture={dropClickOfDrag}
      onDoubleClick={view.onDoubleClick}
    >
      <div
        className={cn(
          'flex size-full items-center justify-center',
          view.isAnimating && 'transition-transform duration-150 ease-out',
        )}
        style={{ transform: `translate(${translate.x}px, ${translate.y}px) scale(${scale})` }}
        onTransitionEnd={event => event.target === event.currentTarget && view.setIsAnimating(false)}
      >
        {children}
      </div>
    </div>
  )
}
