import { ArrowUpRight, Ellipsis, FileDiff } from 'lucide-react'
import { t } from '../../shell/i18n'
import { cn, type MenuEntry } from '../../ui'
import { SimpleDropdown } from '../editor/simple-dropdown'

export interface TurnCardActionsMenuProps {
  onOpenDetails?: () => void
  onOpenMultiFileDiff?: () => void
  /** Whether the turn has changed files. */
  hasEditOrWriteActivities?: boolean
  className?: string
}

/** Further views of a turn, at the end of its header. Its button shows under the pointer and to the keyboard. */
export function TurnCardActionsMenu({
  onOpenDetails,
  onOpenMultiFileDiff,
  hasEditOrWriteActivities = false,
  className,
}: TurnCardActionsMenuProps) {
  const entries: MenuEntry[] = []
  if (onOpenMultiFileDiff && hasEditOrWriteActivities)
    entries.push({ label: t('chat.viewFileChanges'), icon: <FileDiff />, onSelect: onOpenMultiFileDiff })
  if (onOpenDetails) entries.push({ label: t('chat.viewTurnDetails'), icon: <ArrowUpRight />, onSelect: onOpenDetails })
  // A menu without a choice helps nobody.
  if (entries.length === 0) return null
  return (
    <SimpleDropdown
      entries={entries}
      trigger={
        <button
          type="button"
          aria-label="Turn actions"
          className={cn(
            'inline-flex size-6 items-center justify-center rounded-md text-muted-foreground opacity-0 transition-opacity hover:bg-hover hover:text-foreground focus-visible:opacity-100 group-hover/header:opacity-100 aria-expanded:bg-hover aria-expanded:opacity-100',
            className,
          )}
        >
          <Ellipsis className="size-3.5" />
        </button>
      }
    />
  )
}
