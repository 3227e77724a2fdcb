/*
 * Builds a modal Radix dialog that fills the window, with a scrolling body and, if there is
 * anything to put in it, a header laid over the top. The props left over after destructuring form
 * `head`, which decides whether the header exists and then fills it. While the dialog is open it
 * also hides the window's traffic lights and takes the focus.
 */
import { Dialog } from 'radix-ui'
import { type ReactNode, useEffect } from 'react'
import { cn, useFocusReturn } from '../../ui'
import { usePlatform } from '../platform'
import {
  HEADER_HEIGHT,
  hasOverlayHeader,
  OverlayBody,
  type OverlayError,
  type OverlayHead,
  OverlayHeader,
} from './overlay-frame'

export interface FullscreenOverlayBaseProps extends OverlayHead {
  isOpen: boolean
  /**
   * Only asks the owner to close. The dialog is controlled, so it stays until `isOpen` turns
   * false.
   */
  onClose: () => void
  error?: OverlayError
  /** Read aloud, not shown. */
  accessibleTitle?: string
  children?: ReactNode
  className?: string
}

/** Covers the whole window until it is closed. */
export function FullscreenOverlayBase({
  isOpen,
  onClose,
  error,
  accessibleTitle = 'Overlay',
  children,
  className,
  ...head
}: FullscreenOverlayBaseProps) {
  const { onSetTrafficLightsVisible } = usePlatform()
  useEffect(() => {
    if (!isOpen || !onSetTrafficLightsVisible) return
    onSetTrafficLightsVisible(false)
    // Runs on closing and also when the component is unmounted while open, so the window does not
    // stay without its buttons.
    return () => onSetTrafficLightsVisible(true)
  }, [isOpen, onSetTrafficLightsVisible])
  const { onOpenAutoFocus, onCloseAutoFocus } = useFocusReturn()
  // One answer serves both the drawing of the header and the space it covers in the body, so the
  // two cannot disagree; without a header the body has 0 covered.
  const hasHeader = hasOverlayHeader(head)
  return (
    <Dialog.Root open={isOpen} onOpenChange={open => !open && onClose()}>
      <Dialog.Portal>
        <Dialog.Content
          aria-describedby={undefined}
          onOpenAutoFocus={event => {
            onOpenAutoFocus(event)
            // No control in it begins with the focus, nor does one of the page below keep it.
            event.preventDefault()
            // With the default prevented, Radix moves no focus itself, so the content element has
            // to take it here.
            if (event.currentTarget instanceof HTMLElement) event.currentTarget.focus()
          }}
          onCloseAutoFocus={onCloseAutoFocus}
          className={cn(
            'window-no-drag fixed inset-0 z-(--z-fullscreen) bg-foreground-3 text-foreground text-sm outline-none duration-150 data-[state=closed]:animate-out data-[state=open]:animate-in data-[state=closed]:fade-out-0 data-[state=open]:fade-in-0',
            className,
          )}
        >
          <Dialog.Title className="sr-only">{accessibleTitle}</Dialog.Title>
          <OverlayBody error={error} covered={hasHeader ? HEADER_HEIGHT : 0} className="h-full">
            {children}
          </OverlayBody>
          {hasHeader && <OverlayHeader head={head} onClose={onClose} className="absolute inset-x-0 top-0" />}
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  )
}
