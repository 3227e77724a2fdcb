/*
 * A button that opens a list of options, with a search field when the list is long. The caller
 * owns the chosen value, while the open state and the search text live here. Choosing an option
 * reports it and then closes the menu, and closing by any route goes through close, which resets
 * the search and ends a hover. The arrow keys move the focus through the search field and the
 * options.
 */
import { Check, ChevronDown, Search } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import { Button, cn, InputGroup, Popover } from '../../ui'
import { settingsUI } from './settings-ui'

export interface SettingsOption<V extends string = string> {
  value: V
  label: string
  description?: string
}

export interface SettingsMenuSelectProps<V extends string> {
  /** What is chosen here; only read aloud. */
  label: string
  /**
   * A plain string, so it may match none of the options; the button then shows the placeholder.
   */
  value: string
  /** Also told when the current option is chosen again. */
  onValueChange: (value: V) => void
  options: readonly SettingsOption<V>[]
  placeholder?: string
  disabled?: boolean
  className?: string
  menuWidth?: number
  /** Without a value when the pointer has left the options. */
  onHover?: (value?: V) => void
  /**
   * Unless set, it follows from the number of options.
   */
  searchable?: boolean
  searchPlaceholder?: string
}

/**
 * Eight options are still listed without a search field; the ninth brings it.
 */
const MOST_WITHOUT_SEARCH = 8

/**
 * A blank search matches all options. Otherwise case is ignored and one hit in label, value or
 * description is enough: "dark" finds the label "Dark mode".
 */
const matches = ({ label, value, description = '' }: SettingsOption, search: string): boolean =>
  !search.trim() || [label, value, description].some(text => text.toLowerCase().includes(search.toLowerCase()))

export function SettingsMenuSelect<V extends string>({
  label,
  value,
  onValueChange,
  options,
  placeholder = 'Select...',
  disabled,
  className,
  menuWidth = 280,
  onHover,
  searchable = options.length > MOST_WITHOUT_SEARCH,
  searchPlaceholder = 'Search',
}: SettingsMenuSelectProps<V>) {
  const [open, setOpen] = useState(false)
  const [search, setSearch] = useState('')
  const listed = options.filter(option => matches(option, search))
  // An emptied search makes the next opening start with the full list. The hover is ended here as
  // well, because the options vanish under the pointer and the menu may also be closed by
  // keyboard.
  const close = () => {
    setOpen(false)
    setSearch('')
    onHover?.()
  }
  return (
    <Popover
      label={label}
      open={open}
      onOpenChange={opens => (opens ? setOpen(true) : close())}
      align="end"
      width={menuWidth}
      className="p-1"
      contentProps={{ onPointerLeave: () => onHover?.(), onKeyDown: followArrows }}
      trigger={
        <Button
          role="combobox"
          aria-label={label}
          disabled={disabled}
          className={cn('max-w-70 font-normal', className)}
        >
          <span className="truncate">{options.find(option => option.value === value)?.label ?? placeholder}</span>
          <ChevronDown className="size-3.5! text-muted-foreground" />
        </Button>
      }
    >
      {searchable && (
        <InputGroup
          className="mb-1"
          before={<Search />}
          aria-label={searchPlaceholder}
          placeholder={searchPlaceholder}
          value={search}
          onChange={event => setSearch(event.target.value)}
        />
      )}
      <div role="listbox" aria-label={label} className="max-h-64 overflow-y-auto overscroll-contain">
        {listed.map(option => (
          <button
            key={option.value}
            type="button"
            role="option"
            aria-selected={option.value === value}
            className="flex w-full items-center gap-2 rounded-md px-2 py-1.5 text-left -outline-offset-2 hover:bg-hover aria-selected:bg-foreground-5"
            onPointerEnter={() => onHover?.(option.value)}
            onClick={() => {
              // Told before closing, so the caller has the new value by the time onHover is called
              // without one.
              onValueChange(option.value)
              close()
            }}
          >
            <span className={cn(settingsUI.labelGroup, 'wrap-anywhere')}>
              {option.label}
              {option.description && <span className={settingsUI.descriptionSmall}>{option.description}</span>}
            </span>
            {option.value === value && <Check className="size-3.5 shrink-0 text-brand" />}
          </button>
        ))}
      </div>
      {listed.length === 0 && <p className="py-3 text-center text-muted-foreground">No results found</p>}
    </Popover>
  )
}

/**
 * Handles keys for the whole popover content, so it works from the search field as well as from an
 * option.
 */
function followArrows(event: KeyboardEvent<HTMLElement>) {
  // Keys other than these two give undefined and keep their usual effect.
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  // While an input method is composing text, the arrows belong to its list of candidates.
  if (!step || event.nativeEvent.isComposing) return
  // Otherwise the arrow would also move the text cursor or scroll the list.
  event.preventDefault()
  // Read anew at each key press, since the search changes which options exist. They come in
  // document order, with the search field first.
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('input, [role=option]')]
  // Wraps around at both ends. With a search field and three options, Down on the last gives 4 % 4
  // = 0, the field; Up on the field gives -1, which at() counts from the end. Without any stops
  // nothing is focused.
  stops.at((stops.findIndex(stop => stop.matches(':focus')) + step) % stops.length)?.focus()
}
