import { type KeyboardEvent, type MouseEvent, type ReactElement, type ReactNode, useRef } from 'react'
import { cn, Popover } from '../../ui'

export interface PickerPopoverProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  content: ReactNode
  /** The element that it belongs to: its button, or with `anchor` only the place beside which it stands. */
  children: ReactElement
  anchor?: boolean
  side?: 'top' | 'right' | 'bottom' | 'left'
  align?: 'start' | 'center' | 'end'
  collisionPadding?: number | Partial<Record<'top' | 'right' | 'bottom' | 'left', number>>
  label?: string
  /** That of its content unless given. */
  width?: number
  className?: string
  onEscapeKeyDown?: (event: globalThis.KeyboardEvent) => void
}

/**
 * Every layer of the composer. The caret stays in the text while one is open; only who opens it from the keyboard is
 * taken into it, moves there with the arrow keys and comes back to its button.
 */
export function PickerPopover({
  open,
  onOpenChange,
  content,
  children,
  anchor = false,
  side = 'top',
  align = 'start',
  collisionPadding = 16,
  label,
  width,
  className,
  onEscapeKeyDown,
}: PickerPopoverProps) {
  const enteredByKey = useRef(false)
  return (
    <Popover
      {...(anchor ? { anchor: children } : { trigger: children })}
      open={open}
      onOpenChange={onOpenChange}
      side={side}
      align={align}
      sideOffset={8}
      width={width ?? 'max-content'}
      label={label}
      className={cn(
        // Gone at once: its content changes as it closes.
        'max-h-(--radix-popover-content-available-height) overflow-y-auto p-1 data-[state=closed]:animate-none!',
        className,
      )}
      contentProps={{
        collisionPadding,
        onMouseDown: keepFocus,
        onKeyDown: moveBetweenRows,
        onEscapeKeyDown,
        onOpenAutoFocus: event => {
          // A mouse doesn't give its button the focus.
          const opener = document.activeElement?.getAttribute('aria-controls')
          enteredByKey.current = event.target instanceof Element && event.target.id === opener
          if (!enteredByKey.current) event.preventDefault()
        },
        onCloseAutoFocus: event => {
          if (!enteredByKey.current) event.preventDefault()
        },
      }}
    >
      {content}
    </Popover>
  )
}

/** For what is pressed while somebody writes: the caret stays in the text, where a chip can still be put. */
export const keepFocus = (event: MouseEvent) => event.preventDefault()

/** The rows are the buttons in `list`. From anywhere else, the arrows lead to the first or the last of them. */
export function moveBetweenRows(event: KeyboardEvent<HTMLElement>, list: HTMLElement | null = event.currentTarget) {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  if (!step || !list || event.defaultPrevented || event.nativeEvent.isComposing) return
  const rows = [...list.querySelectorAll<HTMLElement>('button:enabled')]
  const place = rows.findIndex(row => row.matches(':focus'))
  event.preventDefault()
  rows.at(Math.max(place + step, -1) % rows.length)?.focus()
}
