import { Check, ChevronRight } from 'lucide-react'
import type { ContextMenu, DropdownMenu } from 'radix-ui'
import type { ReactNode } from 'react'
import { cn } from '../cn'

export interface MenuAction {
  label: ReactNode
  icon?: ReactNode
  /** A second, quiet line. */
  description?: ReactNode
  /** A word at the right edge: a key, a count. */
  hint?: ReactNode
  /** For entries that are on or off: a tick stands before those that are on. */
  checked?: boolean
  danger?: boolean
  disabled?: boolean
  /** The menu stays open after the choice. */
  keepOpen?: boolean
  onSelect?: () => void
  /** Opens a further menu beside this one. */
  entries?: MenuEntry[]
}

/** A choice, a line between groups, or the heading of a group. */
export type MenuEntry = MenuAction | 'separator' | { heading: ReactNode }

type Parts = Pick<
  typeof DropdownMenu | typeof ContextMenu,
  'Item' | 'CheckboxItem' | 'Separator' | 'Label' | 'Sub' | 'SubTrigger' | 'SubContent' | 'Portal'
>

export const menuSurface =
  'layer-motion z-(--z-floating-menu) max-h-(--menu-height) min-w-36 overflow-y-auto rounded-lg border bg-background p-1 text-foreground text-sm shadow-layer outline-none'

const entryLook =
  'flex min-h-7 cursor-default select-none items-center gap-2 rounded-md px-2 py-1 outline-none data-[disabled]:opacity-45 data-[highlighted]:bg-hover data-[state=open]:bg-hover [&_svg]:size-3.5 [&_svg]:shrink-0'

/** The entries are the same in a menu at a button and in one at the pointer; `parts` says which of the two it is. */
export function MenuEntries({ entries, parts }: { entries: MenuEntry[]; parts: Parts }) {
  const hasTicks = entries.some(entry => typeof entry === 'object' && 'checked' in entry)
  return entries.map((entry, index) => {
    // Entries have no identity of their own, and a menu is drawn anew each time it opens.
    const key = String(index)
    if (entry === 'separator') return <parts.Separator key={key} className="-mx-1 my-1 h-px bg-border" />
    if ('heading' in entry) {
      return (
        <parts.Label key={key} className="px-2 pt-1.5 pb-1 text-muted-foreground text-xs">
          {entry.heading}
        </parts.Label>
      )
    }
    const look = cn(
      entryLook,
      entry.danger ? 'text-destructive-text data-[highlighted]:bg-destructive/8' : '[&>svg]:text-muted-foreground',
    )
    if (entry.entries) {
      return (
        <parts.Sub key={key}>
          <parts.SubTrigger disabled={entry.disabled} className={look}>
            <EntryText entry={entry} hasTicks={hasTicks} />
            <ChevronRight />
          </parts.SubTrigger>
          <parts.Portal>
            <parts.SubContent sideOffset={6} alignOffset={-5} collisionPadding={8} className={menuSurface}>
              <MenuEntries entries={entry.entries} parts={parts} />
            </parts.SubContent>
          </parts.Portal>
        </parts.Sub>
      )
    }
    const onSelect = (event: Event) => {
      if (entry.keepOpen) event.preventDefault()
      entry.onSelect?.()
    }
    const shared = { disabled: entry.disabled, onSelect, className: look }
    return entry.checked === undefined ? (
      <parts.Item key={key} {...shared}>
        <EntryText entry={entry} hasTicks={hasTicks} />
      </parts.Item>
    ) : (
      <parts.CheckboxItem key={key} checked={entry.checked} {...shared}>
        <EntryText entry={entry} hasTicks={hasTicks} />
      </parts.CheckboxItem>
    )
  })
}

function EntryText({ entry, hasTicks }: { entry: MenuAction; hasTicks: boolean }) {
  return (
    <>
      {hasTicks && <Check className={cn('text-brand!', !entry.checked && 'invisible')} />}
      {entry.icon}
      <span className="min-w-0 flex-1">
        <span className="block truncate">{entry.label}</span>
        {entry.description && <span className="block text-muted-foreground text-xs">{entry.description}</span>}
      </span>
      {entry.hint && <span className="pl-4 text-muted-foreground text-xs tabular-nums">{entry.hint}</span>}
    </>
  )
}
