/*
 * A modal side panel that shares its content and closing rules with the centred dialog through
 * DialogPanel and differs in placement and motion. The caller holds the open state.
 */
import { Dialog as Primitive } from 'radix-ui'
import { cn } from '../cn'
import { overlayLook } from './dialog'
import { DialogPanel, type DialogPanelProps } from './dialog-panel'

export interface SheetProps extends DialogPanelProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  /**
   * Narrower windows shrink it. The height is not adjustable: it fills the overlay inside 8px of
   * padding, so 784px in a window 800px high.
   */
  width?: number
  className?: string
}

/** A panel that slides in from the right edge and is as high as the window. */
export function Sheet({ open, onOpenChange, width = 480, className, ...panel }: SheetProps) {
  return (
    <Primitive.Root open={open} onOpenChange={onOpenChange}>
      <Primitive.Portal>
        <Primitive.Overlay className={cn(overlayLook, 'z-(--z-fullscreen) flex justify-end p-2')}>
          <DialogPanel
            {...panel}
            style={{ width }}
            className={cn(
              'h-full max-w-full rounded-xl duration-200 ease-out data-[state=closed]:animate-out data-[state=closed]:slide-out-to-right-8 data-[state=closed]:fade-out-0 data-[state=closed]:duration-100 data-[state=open]:animate-in data-[state=open]:slide-in-from-right-8 data-[state=open]:fade-in-0',
              className,
            )}
          />
        </Primitive.Overlay>
      </Primitive.Portal>
    </Primitive.Root>
  )
}
