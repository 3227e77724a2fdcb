/*
 * Shows the chosen values as chips beside a search input, over a list of choices. The parent owns
 * the choice: a change goes out as a whole new list through onValueChange and shows once it comes
 * back as value. The component itself keeps the typed text, which filters the list and, with
 * creatable, can become a value. useCombobox gets the filtered entries and calls choose for a
 * picked one; the keys that add a text or remove the last chip are handled before the hook sees
 * them.
 */
import { X } from 'lucide-react'
import { type ClipboardEvent, type KeyboardEvent, useState } from 'react'
import {
  type ComboboxOption,
  ComboboxPopup,
  cn,
  fieldFocusInside,
  fieldLook,
  matchesSearch,
  useCombobox,
} from '../../ui'
import { CREATE_VALUE_PREFIX, splitAtCommas, uniqueValues } from './selection'

export interface MultiSelectProps {
  options: readonly ComboboxOption[]
  value: readonly string[]
  onValueChange: (value: string[]) => void
  placeholder?: string
  searchPlaceholder?: string
  emptyText?: string
  disabled?: boolean
  /** Whether typed texts may join the options. */
  creatable?: boolean
  className?: string
  /** For the list of choices. */
  contentClassName?: string
  id?: string
  'aria-label'?: string
  'aria-labelledby'?: string
  'aria-describedby'?: string
  'aria-invalid'?: boolean
}

/** Several choices from a list that is searched by typing. The chosen ones stand in the field. */
export function MultiSelect({
  options,
  value,
  onValueChange,
  placeholder = '请选择',
  searchPlaceholder = '搜索...',
  emptyText = '没有匹配项',
  disabled = false,
  creatable = false,
  className,
  contentClassName,
  ...input
}: MultiSelectProps) {
  const [typed, setTyped] = useState('')
  // State and not a ref, so that the component draws again once the element exists and the popup
  // gets it as its container.
  const [home, setHome] = useState<HTMLElement | null>(null)
  const selected = uniqueValues(value)
  const labelOf = (entry: string) => options.find(option => option.value === entry)?.label ?? entry

  // Also clears the search, so the full list is back after a choice. The button on a chip goes
  // past this and leaves the typed text alone.
  const report = (next: readonly string[]) => {
    onValueChange(uniqueValues(next))
    setTyped('')
  }
  // Picking a chosen entry takes it out: with a and b chosen, b leaves [a], while c gives [a, b,
  // c]. An entry with the prefix adds the text behind it.
  const choose = (entry: string) => {
    if (entry.startsWith(CREATE_VALUE_PREFIX)) report([...selected, entry.slice(CREATE_VALUE_PREFIX.length)])
    else report(selected.includes(entry) ? selected.filter(other => other !== entry) : [...selected, entry])
  }

  // Chosen values without an option, such as added texts, join the list under their own text.
  // Otherwise they couldn't be found or unticked there.
  const own = selected.filter(entry => !options.some(option => option.value === entry))
  const entries = [...options, ...own.map((entry): ComboboxOption => ({ value: entry, label: entry }))]
    .filter(option => matchesSearch(typed, option.label, option.value, option.keywords))
    .map(option => ({
      value: option.value,
      content: option.content ?? (option.label || option.value),
      selected: selected.includes(option.value),
      disabled: option.disabled,
    }))
  const addition = typed.trim()
  // Compared without regard to case, with values, labels and chosen texts: where an option is
  // called "Red", typing "red" brings no entry for adding it.
  const known = [...options.flatMap(option => [option.value, option.label]), ...selected]
  if (creatable && addition && !known.some(text => text.toLowerCase() === addition.toLowerCase()))
    entries.unshift({
      value: CREATE_VALUE_PREFIX + addition,
      content: `添加“${addition}”`,
      selected: false,
      disabled: undefined,
    })

  const state = useCombobox({ entries, onChoose: choose })
  // A disabled field stays closed. Closing, also by leaving the input, drops a text that was typed
  // but not added.
  const changeOpen = (open: boolean) => {
    state.setOpen(open && !disabled)
    if (!open) setTyped('')
  }

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // While an input method is composing, Enter confirms its proposal and Backspace edits it, so
    // neither may add or remove a value.
    if (event.nativeEvent.isComposing) return
    // These keys take the typed text itself, ahead of the entry that is highlighted in the list.
    // Preventing the default keeps the comma out of the input and Enter from sending a form.
    if (creatable && addition && ['Enter', ',', '，'].includes(event.key)) {
      event.preventDefault()
      report([...selected, ...splitAtCommas(typed)])
    } else if (event.key === 'Backspace' && typed === '' && selected.length > 0) {
      // This needs an empty input, so Backspace first deletes the typed text and then the chips,
      // from the last one on.
      report(selected.slice(0, -1))
    } else {
      state.inputProps.onKeyDown(event)
    }
  }
  const onPaste = (event: ClipboardEvent) => {
    const text = event.clipboardData.getData('text')
    // Without a comma the paste is left to the browser and lands in the input as search text. With
    // one, "a，b,a" adds a and b at once.
    if (!creatable || !/[,，]/.test(text)) return
    event.preventDefault()
    report([...selected, ...splitAtCommas(text)])
  }

  return (
    <div className={cn('relative w-full min-w-0', className)}>
      <ComboboxPopup
        state={{ ...state, setOpen: changeOpen }}
        label={input['aria-label'] ?? placeholder}
        emptyText={emptyText}
        multiple
        container={home}
        className={contentClassName}
        field={
          // biome-ignore lint/a11y/noStaticElementInteractions: a click beside the chips goes on to the input, which the keyboard reaches itself.
          <div
            data-combobox-field=""
            onMouseDown={event => {
              // Presses on a chip, its button or the input have another target and are left alone.
              // On the bare ground the default would take the focus away from the input again.
              if (event.target !== event.currentTarget || disabled) return
              event.preventDefault()
              event.currentTarget.querySelector('input')?.focus()
              changeOpen(true)
            }}
            className={cn(fieldLook, fieldFocusInside, 'flex min-h-8 flex-wrap items-center gap-1 p-0.75')}
          >
            {selected.map(entry => (
              <span
                key={entry}
                className="flex h-6 min-w-0 max-w-full items-center gap-0.5 rounded-sm bg-foreground-5 pr-0.5 pl-2"
              >
                <span className="truncate" title={labelOf(entry)}>
                  {labelOf(entry)}
                </span>
                <button
                  type="button"
                  aria-label={`移除 ${labelOf(entry)}`}
                  disabled={disabled}
                  onClick={() => onValueChange(selected.filter(other => other !== entry))}
                  className="flex size-5 shrink-0 items-center justify-center rounded-sm text-muted-foreground enabled:hover:bg-hover enabled:hover:text-foreground"
                >
                  <X className="size-3" />
                </button>
              </span>
            ))}
            <input
              {...input}
              {...state.inputProps}
              disabled={disabled}
              value={typed}
              placeholder={selected.length > 0 ? searchPlaceholder : placeholder}
              onChange={event => {
                setTyped(event.target.value)
                state.setOpen(true)
              }}
              onBlur={() => changeOpen(false)}
              onKeyDown={onKeyDown}
              onPaste={onPaste}
              className="h-6 min-w-16 flex-1 bg-transparent px-1.5 outline-none"
            />
          </div>
        }
      />
      <div ref={setHome} />
    </div>
  )
}
