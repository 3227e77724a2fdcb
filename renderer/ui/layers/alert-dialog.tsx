/*
 * A modal question with a confirm and a cancel button, whose open state belongs to the caller.
 * Both buttons call the caller's handlers directly and close nothing themselves, so the dialog can
 * stay open while work is pending and then show an error. Escape takes the toolkit's closing path,
 * which ends in the same cancel handler. Focus is remembered at opening and given back at closing.
 */
import { AlertDialog as Primitive } from 'radix-ui'
import { type ReactNode, useRef } from 'react'
import { Button } from '../actions/button'
import { cn } from '../cn'
import { overlayLook } from './dialog'
import { useFocusReturn } from './use-focus-return'

export interface AlertDialogProps {
  open: boolean
  title: ReactNode
  description?: ReactNode
  /** Why the last try failed. */
  error?: ReactNode
  confirmLabel: ReactNode
  cancelLabel: ReactNode
  /**
   * Styles the confirm button as dangerous and moves the first focus to cancel.
   */
  destructive?: boolean
  /** The work goes on: neither button nor Escape does anything. */
  pending?: boolean
  /** Only the buttons answer, not Escape. */
  mustAnswer?: boolean
  size?: 'default' | 'sm'
  /**
   * Does not close the dialog; it stays until the caller sets `open` to false.
   */
  onConfirm: () => void
  onCancel: () => void
}

/** A question that has to be answered before anything else. A click beside it is no answer. */
export function AlertDialog({
  open,
  title,
  description,
  error,
  confirmLabel,
  cancelLabel,
  destructive = false,
  pending = false,
  mustAnswer = false,
  size = 'default',
  onConfirm,
  onCancel,
}: AlertDialogProps) {
  const confirmButton = useRef<HTMLButtonElement>(null)
  const cancelButton = useRef<HTMLButtonElement>(null)
  const focusReturn = useFocusReturn()
  const small = size === 'sm'
  // Without any text no description is rendered, and the explicit undefined for aria-describedby
  // keeps the toolkit from pointing at an element that does not exist.
  const hasText = Boolean(description || error)
  // Only a request to close matters here, and it counts as cancelling. While pending it is
  // swallowed, and since `open` is controlled the dialog simply stays.
  return (
    <Primitive.Root open={open} onOpenChange={next => !next && !pending && onCancel()}>
      <Primitive.Portal>
        <Primitive.Overlay className={cn(overlayLook, 'z-(--z-alert) grid place-items-center p-6 backdrop-blur-[2px]')}>
          <Primitive.Content
            {...(hasText ? {} : { 'aria-describedby': undefined })}
            onEscapeKeyDown={event => {
              // Preventing the event stops the toolkit before it asks to close, so onCancel is not
              // called.
              if (pending || mustAnswer) event.preventDefault()
            }}
            onCloseAutoFocus={focusReturn.onCloseAutoFocus}
            onOpenAutoFocus={event => {
              // Has to run before the focus moves: it reads document.activeElement, which is still
              // the control that had the focus before opening. After the focus call below it would
              // remember a button of this dialog.
              focusReturn.onOpenAutoFocus(event)
              // Keeps the toolkit from choosing the first focus itself.
              event.preventDefault()
              // Enter may say yes, but never to a loss.
              const first = destructive ? cancelButton : confirmButton
              first.current?.focus()
            }}
            className={cn(
              'layer-motion flex w-full flex-col rounded-xl border border-black/5 bg-background p-5 text-foreground text-sm shadow-layer outline-none',
              small ? 'max-w-80 text-center' : 'max-w-105',
            )}
          >
            <Primitive.Title className="font-medium text-lg">{title}</Primitive.Title>
            {hasText && (
              <Primitive.Description asChild>
                <div className="mt-1.5 max-h-[50vh] overflow-y-auto text-muted-foreground text-sm [&_a]:underline [&_a]:underline-offset-3">
                  {description}
                  {error && (
                    <p role="alert" className={cn('text-destructive-text', description && 'mt-2')}>
                      {error}
                    </p>
                  )}
                </div>
              </Primitive.Description>
            )}
            <div className={cn('mt-5 gap-2', small ? 'grid grid-cols-2' : 'flex justify-end')}>
              <Button ref={cancelButton} disabled={pending} onClick={onCancel}>
                {cancelLabel}
              </Button>
              <Button
                ref={confirmButton}
                variant={destructive ? 'danger' : 'primary'}
                loading={pending}
                onClick={onConfirm}
              >
                {confirmLabel}
              </Button>
            </div>
          </Primitive.Content>
        </Primitive.Overlay>
      </Primitive.Portal>
    </Primitive.Root>
  )
}
