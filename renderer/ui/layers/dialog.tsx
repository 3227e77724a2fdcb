/*
 * A modal dialog in the middle of the window: it supplies overlay, size and frame, while
 * DialogPanel draws the content and decides what may close it. The caller holds the open state.
 */
import { Dialog as Primitive } from 'radix-ui'
import { cn } from '../cn'
import { DialogPanel, type DialogPanelProps } from './dialog-panel'

/**
 * Only dimming and fading; whoever uses it adds stacking order and layout.
 */
export const overlayLook =
  'fixed inset-0 bg-black/25 duration-150 data-[state=closed]:animate-out data-[state=closed]:fade-out-0 data-[state=closed]:duration-100 data-[state=open]:animate-in data-[state=open]:fade-in-0'

export interface DialogProps extends DialogPanelProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  /**
   * An upper wish, not a promise: in a window 400px wide, 24px of padding on either side leaves
   * 352px of the default 480. Ignored with `fullWindow`.
   */
  width?: number
  /** As high as its content, up to 85 percent of the window, unless given. */
  height?: number | string
  /** Covers the window. Switching keeps the content as it is. */
  fullWindow?: boolean
  className?: string
}

export function Dialog({ open, onOpenChange, width = 480, height, fullWindow, className, ...panel }: DialogProps) {
  return (
    <Primitive.Root open={open} onOpenChange={onOpenChange}>
      <Primitive.Portal>
        <Primitive.Overlay
          className={cn(overlayLook, 'z-(--z-fullscreen) grid grid-cols-1 place-items-center', !fullWindow && 'p-6')}
        >
          <DialogPanel
            {...panel}
            style={fullWindow ? undefined : { width, height }}
            className={cn(
              'layer-motion max-w-full',
              fullWindow ? 'window-no-drag h-screen w-screen' : 'max-h-[85vh] rounded-xl border border-black/5',
              className,
            )}
          />
        </Primitive.Overlay>
      </Primitive.Portal>
    </Primitive.Root>
  )
}
