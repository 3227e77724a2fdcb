/*
 * Shows a plus button whose popover lists entries to pick, with a search field when they come from
 * a `source`. Each opening clears the search and starts a load, and the list stays hidden while
 * that load runs. A pick closes the popover, returns the focus to the button and only then runs
 * the entry, and `hasPicked` tells the later close handler which way the popover was closed.
 */
import { Plus } from 'lucide-react'
import { type ReactNode, useRef, useState } from 'react'
import { ErrorNote, IconButton, Popover, SearchField } from '../../ui'
import { moveBetweenRows } from '../composer/picker-popover'
import { PickerRow } from '../composer/picker-row'

export interface AddEntry {
  key: string
  label: string
  icon: ReactNode
  onPick: () => void
}

export interface CapabilityAddPopoverProps {
  /** The name of its button. */
  addLabel: string
  title: string
  entries: readonly AddEntry[]
  /** For entries that are fetched at each opening. They can be searched. */
  source?: { load: () => void; loading: boolean; error: string; emptyText: string }
}

/** The plus of a section, and the menu of what it can add. */
export function CapabilityAddPopover({ addLabel, title, entries, source }: CapabilityAddPopoverProps) {
  const [open, setOpen] = useState(false)
  const [search, setSearch] = useState('')
  const button = useRef<HTMLButtonElement>(null)
  const list = useRef<HTMLDivElement>(null)
  // A ref, because the close handler has to read the current value and nothing drawn depends on
  // it.
  const hasPicked = useRef(false)
  const wanted = search.trim().toLowerCase()
  // Entries of an earlier load are held back while a new one runs. Without a source there is no
  // search field, so `wanted` stays empty and matches every label.
  const shown = source?.loading ? [] : entries.filter(({ label }) => label.toLowerCase().includes(wanted))

  const onOpenChange = (next: boolean) => {
    setOpen(next)
    // Closing must leave `hasPicked` alone, as `onCloseAutoFocus` still has to read it. It is
    // reset at the next opening.
    if (!next) return
    hasPicked.current = false
    setSearch('')
    source?.load()
  }
  const pick = ({ onPick }: AddEntry) => {
    hasPicked.current = true
    setOpen(false)
    // Now, and not when the menu has faded: the entry may move the focus on, and a dialog gives it back here.
    button.current?.focus()
    onPick()
  }

  return (
    <Popover
      trigger={<IconButton ref={button} label={addLabel} icon={<Plus />} />}
      open={open}
      onOpenChange={onOpenChange}
      label={title}
      width={268}
      align="end"
      sideOffset={8}
      className="flex max-h-70 flex-col gap-1 p-1"
      contentProps={{
        // Set on the whole popover, so keys pressed in the search field reach it too.
        onKeyDown: event => moveBetweenRows(event, list.current),
        // After a pick the usual return of focus is stopped, or it would take the focus from
        // whatever the entry opened. When the popover is dismissed without a pick, the default
        // goes ahead.
        onCloseAutoFocus: event => hasPicked.current && event.preventDefault(),
      }}
    >
      {source && <SearchField value={search} onValueChange={setSearch} placeholder={title} className="shrink-0" />}
      {source?.error && <ErrorNote onRetry={source.load}>{source.error}</ErrorNote>}
      <div ref={list} className="min-h-0 overflow-y-auto empty:hidden">
        {shown.map(entry => (
          <PickerRow key={entry.key} icon={entry.icon} className="-outline-offset-2" onClick={() => pick(entry)}>
            <span className="block truncate">{entry.label}</span>
          </PickerRow>
        ))}
        {source && !source.error && shown.length === 0 && (
          <p role="status" className="py-4 text-center text-muted-foreground">
            {source.loading ? '加载中…' : entries.length === 0 ? source.emptyText : '没有匹配项'}
          </p>
        )}
      </div>
    </Popover>
  )
}
