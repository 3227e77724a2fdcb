/*
 * Shows the option list of a combobox in a popover anchored to its field, while the focus stays in
 * the input. `ComboboxPopup` takes the open state and the list data from one `ComboboxState` and
 * hands the list part to `OptionList`, which draws the entries and reports marking and choosing
 * back through it. The list's id links the two sides: the input names it in `aria-controls`, and
 * the popup finds the field by that.
 */
import { Check } from 'lucide-react'
import { type ReactElement, type ReactNode, useEffect, useRef } from 'react'
import { cn } from '../cn'
import { Popover } from '../layers/popover'
import type { ComboboxState } from './use-combobox'

export interface ComboboxPopupProps {
  state: ComboboxState
  /** The field that the list lies below. */
  field: ReactElement
  label?: string
  /**
   * Shown in place of the options when no entry is left.
   */
  emptyText: ReactNode
  multiple?: boolean
  container?: HTMLElement | null
  className?: string
}

export function ComboboxPopup({ state, field, label, emptyText, multiple, container, className }: ComboboxPopupProps) {
  return (
    <Popover
      open={state.open}
      onOpenChange={state.setOpen}
      anchor={field}
      keepFocus
      container={container}
      className={cn('p-1', className)}
      contentProps={{
        role: 'presentation',
        style: {
          minWidth: 'var(--radix-popover-trigger-width)',
          maxWidth: 'max(24rem, var(--radix-popover-trigger-width))',
        },
        // Without this, a press on the field would count as outside and dismiss the list while the
        // user is still typing in it.
        onInteractOutside: event => {
          // The field is part of it, though it does not lie in it.
          const input = document.querySelector(`[aria-controls="${state.list.id}"]`)
          // Prefers the marked frame, so that icons and buttons around the input count too, and
          // falls back to the input alone. If no input is found, the press is treated as outside.
          const frame = input?.closest('[data-combobox-field]') ?? input
          if (event.target instanceof Node && frame?.contains(event.target)) event.preventDefault()
        },
      }}
    >
      <OptionList {...state.list} label={label} emptyText={emptyText} multiple={multiple} />
    </Popover>
  )
}

interface OptionListProps {
  label?: string
  emptyText: ReactNode
  multiple?: boolean
}

/** The list of a `useCombobox`. */
export function OptionList({
  id,
  entries,
  active,
  optionId,
  setMarked,
  onChoose,
  label,
  emptyText,
  multiple,
}: ComboboxState['list'] & OptionListProps) {
  // Limits the search for the marked option to this list.
  const list = useRef<HTMLDivElement>(null)
  // Undefined while nothing is marked, which also skips the scrolling below.
  const activeId = active && optionId(active.value)
  useEffect(() => {
    // Ids built from option values may hold characters that mean something in a selector, hence
    // the escape. 'nearest' leaves the list still when the option is already in view. As the
    // effect depends on the id, new entries with the same marked option do not scroll.
    if (activeId) list.current?.querySelector(`#${CSS.escape(activeId)}`)?.scrollIntoView({ block: 'nearest' })
  }, [activeId])

  // The highlight compares objects, so `active` must be one of the very objects in `entries`; an
  // equal copy would not light up. Disabled entries are drawn but ignore the pointer.
  return (
    <div
      ref={list}
      id={id}
      role="listbox"
      aria-label={label}
      aria-multiselectable={multiple}
      className="max-h-[min(17rem,var(--radix-popover-content-available-height))] overflow-y-auto"
    >
      {entries.length === 0 && <p className="px-2 py-4 text-center text-muted-foreground">{emptyText}</p>}
      {entries.map(entry => (
        // biome-ignore lint/a11y/useKeyWithClickEvents: the input holds the focus and answers the keys.
        // biome-ignore lint/a11y/useFocusableInteractive: as above, the input points at the marked option.
        <div
          key={entry.value}
          id={optionId(entry.value)}
          role="option"
          aria-selected={entry.selected ?? false}
          aria-disabled={entry.disabled}
          // The input keeps the focus.
          onMouseDown={event => event.preventDefault()}
          onMouseMove={() => !entry.disabled && setMarked(entry.value)}
          onClick={() => !entry.disabled && onChoose(entry.value)}
          className={cn(
            'flex min-h-7 cursor-default select-none items-center gap-2 rounded-md px-2 py-1 aria-disabled:opacity-45',
            entry === active && 'bg-hover',
          )}
        >
          <span className="min-w-0 flex-1 truncate">{entry.content}</span>
          <Check className={cn('size-3.5 shrink-0 text-brand', !entry.selected && 'invisible')} />
        </div>
      ))}
    </div>
  )
}
