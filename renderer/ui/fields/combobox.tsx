/*
 * Lets the user pick one option by typing part of its text. `typed` holds the search while it
 * lasts and filters the options into entries, which `useCombobox` turns into list state and input
 * props. Choosing, leaving the field and dismissing the popup all run through `close`, which drops
 * the search so that the field shows the chosen label again.
 */
import { ChevronDown } from 'lucide-react'
import { type ComponentProps, useState } from 'react'
import { ComboboxPopup } from './combobox-popup'
import { InputGroup } from './input-group'
import { useCombobox } from './use-combobox'

export interface ComboboxOption {
  /**
   * Identifies the option and is searched along with the label.
   */
  value: string
  label: string
  disabled?: boolean
  /** Further words that searching matches. */
  keywords?: string
  /** A richer view for the list. */
  content?: React.ReactNode
}

/** Whether the typed text occurs in what stands for an option, in any letter case. */
export const matchesSearch = (typed: string, ...texts: (string | undefined)[]) =>
  texts.join(' ').toLowerCase().includes(typed.trim().toLowerCase())

export interface ComboboxProps
  extends Omit<ComponentProps<'input'>, 'value' | 'onChange' | 'onSelect' | 'role' | 'children'> {
  options: readonly ComboboxOption[]
  value: string | undefined
  onValueChange: (value: string) => void
  emptyText?: string
  container?: HTMLElement | null
}

/** One choice from a long list, found by typing. */
export function Combobox({
  options,
  value,
  onValueChange,
  placeholder = '请选择',
  emptyText = '没有匹配项',
  container,
  className,
  ...input
}: ComboboxProps) {
  // Undefined means no search is going on and the chosen label shows. An empty text means the user
  // erased everything; the field then stays empty instead of jumping back to the label. Both list
  // every option.
  const [typed, setTyped] = useState<string>()
  // A value that is not among the options counts as no choice, so the placeholder shows.
  const chosen = options.find(option => option.value === value)
  // The texts are joined before matching: with label "Blue" and value "b1", typing " BLUE b" is
  // trimmed and lowered to "blue b" and matches.
  const entries = options
    .filter(option => matchesSearch(typed ?? '', option.label, option.value, option.keywords))
    .map(option => ({
      value: option.value,
      content: option.content ?? option.label,
      selected: option.value === value,
      disabled: option.disabled,
    }))
  const state = useCombobox({
    entries,
    // `close` is declared further down, so this must not be called before the render has got
    // there.
    onChoose: next => {
      onValueChange(next)
      close(false)
    },
  })
  // Opening keeps the typed text; closing clears it.
  const close = (open: boolean) => {
    state.setOpen(open)
    if (!open) setTyped(undefined)
  }
  // The hook's props follow the caller's and win over them. The handlers written out after both
  // replace any of the same name.
  return (
    <ComboboxPopup
      state={{ ...state, setOpen: close }}
      label={input['aria-label'] ?? placeholder}
      emptyText={emptyText}
      container={container}
      field={
        <div data-combobox-field="" className={className}>
          <InputGroup
            {...input}
            {...state.inputProps}
            value={typed ?? chosen?.label ?? ''}
            placeholder={chosen ? chosen.label : placeholder}
            onFocus={event => event.target.select()}
            onBlur={() => close(false)}
            onChange={event => {
              // Typing reopens a list that was closed, for instance after a choice that left the
              // focus in the field.
              setTyped(event.target.value)
              state.setOpen(true)
            }}
            after={<ChevronDown className="mr-1 size-3.5!" />}
          />
        </div>
      }
    />
  )
}
