import { type ComponentProps, type KeyboardEvent, useId, useState } from 'react'

export interface ComboboxEntry {
  value: string
  /** What the list shows. */
  content: React.ReactNode
  selected?: boolean
  disabled?: boolean
}

/**
 * The keyboard side of a text input with a list of choices below it: the focus stays in the input, the arrows move a
 * mark in the list, Enter chooses.
 */
export function useCombobox({ entries, onChoose }: { entries: ComboboxEntry[]; onChoose: (value: string) => void }) {
  const listId = useId()
  const [open, setOpen] = useState(false)
  const [marked, setMarked] = useState<string>()
  const choosable = entries.filter(entry => !entry.disabled)
  const active = choosable.find(entry => entry.value === marked) ?? choosable[0]
  const optionId = (value: string) => `${listId}-${entries.findIndex(entry => entry.value === value)}`

  const changeOpen = (next: boolean) => {
    setOpen(next)
    if (next !== open) setMarked(next ? choosable.find(entry => entry.selected)?.value : undefined)
  }

  const step = (by: number) => {
    if (!active) return
    const place = choosable.indexOf(active) + by
    setMarked(choosable[(place + choosable.length) % choosable.length]?.value)
  }

  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes, arrows and Enter choose its words.
    if (event.nativeEvent.isComposing || event.defaultPrevented) return
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      event.preventDefault()
      if (open) step(event.key === 'ArrowDown' ? 1 : -1)
      else changeOpen(true)
    } else if (event.key === 'Enter' && open) {
      event.preventDefault()
      if (active) onChoose(active.value)
    }
  }

  const inputProps = {
    role: 'combobox',
    'aria-expanded': open,
    'aria-controls': open ? listId : undefined,
    'aria-autocomplete': 'list',
    'aria-activedescendant': open && active ? optionId(active.value) : undefined,
    autoComplete: 'off',
    onKeyDown,
    onClick: () => changeOpen(true),
  } satisfies ComponentProps<'input'>

  return { open, setOpen: changeOpen, inputProps, list: { id: listId, entries, active, optionId, setMarked, onChoose } }
}

export type ComboboxState = ReturnType<typeof useCombobox>
