/*
 * Shows the conversations in a popover, grouped by age, with groups that fold, a filter for unseen
 * results, deletion in two steps and movement by arrow keys. The popover itself holds what is
 * folded, which row is armed for deletion and which row last had the focus; the entries, the
 * filter and the open flag come in through props. Rows answer through callbacks, but the keyboard
 * handler reads the DOM: it finds its targets by data-list-row and data-list-delete, so those
 * attributes have to stay on the buttons.
 */
import { ChevronRight, Inbox, SquarePen, Trash2 } from 'lucide-react'
import { type KeyboardEvent, type ReactElement, useRef, useState } from 'react'
import { Badge, Button, cn, EmptyState, IconButton, Popover } from '../../ui'
import { focusComposer } from '../composer/focus-composer'
import { groupTaskEntries, type TaskGroup, type TaskListEntry, type TaskListGroup } from './task-entries'

/**
 * Taken only as the starting state. What the user folds or unfolds later outlasts closing the
 * popover, as long as the component stays mounted.
 */
const DEFAULT_COLLAPSED_GROUPS: readonly TaskGroup[] = ['最近 7 天', '更早']

export interface TaskListPopoverProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  entries: readonly TaskListEntry[]
  /** The open conversation. */
  activeId?: string
  /** Shows only conversations with a result that the user has not seen. */
  attentionOnly: boolean
  onAttentionOnlyChange: (attentionOnly: boolean) => void
  onSelect: (id: string) => void
  onDelete: (id: string) => void
  onNew: () => void
  /** The button that opens it. */
  trigger: ReactElement
}

/** The partner's conversations. */
export function TaskListPopover(props: TaskListPopoverProps) {
  const { open, onOpenChange, entries, activeId, attentionOnly, onAttentionOnlyChange, trigger } = props
  const [collapsed, setCollapsed] = useState<ReadonlySet<TaskGroup>>(new Set(DEFAULT_COLLAPSED_GROUPS))
  // One id, so at most one row is armed: arming a second row disarms the first.
  const [armedId, setArmedId] = useState<string>()
  const [focusedId, setFocusedId] = useState<string>()
  // While closed, the filtering and sorting are skipped, and the row ids derived from the groups
  // are empty too.
  const groups = open ? groupTaskEntries(entries, attentionOnly) : []
  // Under the filter each group is open whatever was folded, so that no unseen result stays
  // hidden. The folded set is kept and applies again once the filter is off.
  const isExpanded = ({ name }: TaskListGroup) => attentionOnly || !collapsed.has(name)
  // Ids of the rows that are really on screen. If the focused row's group gets folded, its id
  // drops out and the tab stop passes to the active conversation, or else to the first row.
  // Without this check the stop could sit on a row that isn't drawn, and Tab would reach none.
  const drawnIds = groups.filter(isExpanded).flatMap(group => group.entries.map(({ id }) => id))
  /** Tab stops at one row; the arrow keys lead to the others. */
  const tabStopId = [focusedId, activeId].find(id => id && drawnIds.includes(id)) ?? drawnIds[0]
  // Counted over all entries, not the filtered ones, and also while the popover is closed.
  const unread = entries.filter(entry => entry.unread).length
  // Tells the closing handler whether the popover closed because of a choice. A ref is enough,
  // since nothing drawn depends on it.
  const hasChosen = useRef(false)
  // Each opening and closing passes through here. Resetting the flag keeps an earlier choice from
  // steering the focus of a later dismissal, and disarming on close means that a reopened list
  // never starts with a row one click from deletion.
  const change = (next: boolean) => {
    hasChosen.current = false
    if (!next) setArmedId(undefined)
    onOpenChange(next)
  }
  // The order matters: change clears hasChosen, so the flag is set after it. Set earlier, it would
  // be lost and the composer would not get the focus.
  const choose = (act: () => void) => {
    act()
    change(false)
    hasChosen.current = true
  }
  const toggle = (name: TaskGroup) => {
    // A copy, because React compares state by identity and would skip the render for the same set
    // changed in place.
    const next = new Set(collapsed)
    // delete returns false if the name wasn't in the set, so this one line covers both directions.
    if (!next.delete(name)) next.add(name)
    setCollapsed(next)
  }

  return (
    <Popover
      open={open}
      onOpenChange={change}
      label="任务列表"
      width={360}
      sideOffset={6}
      trigger={trigger}
      className="flex max-h-[60vh] flex-col p-0"
      contentProps={{
        onKeyDown: pressListKey,
        onCloseAutoFocus: event => {
          // After a plain dismissal the event keeps its default handling. After a choice that
          // default is cancelled first, so that it can't take the focus away from the composer.
          if (!hasChosen.current) return
          event.preventDefault()
          focusComposer()
        },
      }}
    >
      <header className="flex h-11 shrink-0 items-center gap-2 border-b pr-2 pl-4">
        <h2 className="flex-1 font-semibold text-base">任务</h2>
        {unread > 0 && (
          <Button
            variant="link"
            size="sm"
            className="px-1"
            aria-pressed={attentionOnly}
            onClick={() => onAttentionOnlyChange(!attentionOnly)}
          >
            {attentionOnly ? '显示全部' : `${unread} 条新结果`}
          </Button>
        )}
        <IconButton label="开始新任务" icon={<SquarePen />} onClick={() => choose(props.onNew)} />
      </header>
      <div className="min-h-0 overflow-y-auto p-1.5">
        {groups.length === 0 && (
          <EmptyState className="py-10" picture={<Inbox />} title={attentionOnly ? '没有待看的新结果' : '还没有任务'} />
        )}
        {groups.map(group => (
          <Group
            key={group.name}
            group={group}
            expanded={isExpanded(group)}
            onToggle={() => toggle(group.name)}
            renderRow={entry => (
              <Row
                key={entry.id}
                entry={entry}
                active={entry.id === activeId}
                armed={entry.id === armedId}
                isTabStop={entry.id === tabStopId}
                onFocus={() => setFocusedId(entry.id)}
                onOpen={() => choose(() => props.onSelect(entry.id))}
                onArm={() => setArmedId(entry.id)}
                onDelete={() => {
                  // Disarmed before the deletion is passed on, so a row that stays in the list
                  // needs both steps again.
                  setArmedId(undefined)
                  props.onDelete(entry.id)
                }}
              />
            )}
          />
        ))}
      </div>
    </Popover>
  )
}

/** Arrow keys go from row to row, and the Delete key presses the row's button for that. */
function pressListKey(event: KeyboardEvent<HTMLElement>) {
  const { key, currentTarget, repeat } = event
  // Group headings carry the attribute as well, so the arrows stop at them too. The rows of a
  // folded group are not in the DOM and are passed over.
  const rows = [...currentTarget.querySelectorAll<HTMLElement>('[data-list-row]')]
  const focused = document.activeElement
  // The focus may be on the delete button instead of the row's main button. Going through the list
  // item finds the same place for both.
  const row = focused?.closest('li')
  const place = rows.findIndex(each => each === focused || row?.contains(each))
  // From the third of five rows, place 2, the keys lead to 3, 1, 0 and 4. With the focus outside
  // the rows place is -1, and both arrows lead to the first row. Down from the last row gives 5,
  // where there is no element, so the focus stays.
  const moves = new Map([
    ['ArrowDown', place + 1],
    ['ArrowUp', Math.max(place - 1, 0)],
    ['Home', 0],
    ['End', rows.length - 1],
  ])
  const next = moves.get(key)
  // A heading is not inside a list item, so Delete finds no button there and the key is left
  // alone.
  const remove = key === 'Delete' ? row?.querySelector<HTMLElement>('[data-list-delete]') : undefined
  if (next === undefined && !remove) return
  event.preventDefault()
  // A held key repeats. Without the check for that, one long press of Delete would first arm the
  // row and then confirm the deletion.
  if (next !== undefined) rows[next]?.focus()
  else if (!repeat) {
    // The button takes the focus before the click, so a second press still finds the same list
    // item. The first press arms, the second deletes.
    remove?.focus()
    remove?.click()
  }
}

interface GroupProps {
  group: TaskListGroup
  expanded: boolean
  onToggle: () => void
  renderRow: (entry: TaskListEntry) => ReactElement
}

const Group = ({ group, expanded, onToggle, renderRow }: GroupProps) => (
  <section aria-label={group.name}>
    <button
      type="button"
      data-list-row
      aria-expanded={expanded}
      onClick={onToggle}
      className="flex h-7 w-full items-center gap-1 rounded-md px-1.5 text-muted-foreground text-xs transition-colors hover:text-foreground"
    >
      <ChevronRight className={cn('size-3.5 transition-transform duration-180', expanded && 'rotate-90')} />
      {group.name}
      <span className="ml-0.5 tabular-nums">{group.entries.length}</span>
    </button>
    {expanded && <ul className="fade-in-0 animate-in duration-200">{group.entries.map(renderRow)}</ul>}
  </section>
)

/**
 * Keyed by the className of the status, not by its label. An empty value leaves the muted colour
 * of the surrounding line.
 */
const STATUS_COLOUR = {
  queued: 'text-brand-text',
  running: 'text-brand-text',
  failed: 'text-destructive-text',
  cancelled: '',
  interrupted: '',
  completed: 'text-success-text',
}

interface RowProps {
  entry: TaskListEntry
  active: boolean
  /** The next click deletes it. */
  armed: boolean
  isTabStop: boolean
  onFocus: () => void
  onOpen: () => void
  onArm: () => void
  onDelete: () => void
}

function Row({ entry, active, armed, isTabStop, onFocus, onOpen, onArm, onDelete }: RowProps) {
  const { tags, timeLabel, status, source, unread } = entry
  // An entry's title can be empty, for instance when its text held nothing but tags.
  const title = entry.title || '新任务'
  const StatusIcon = status.icon
  return (
    <li
      onFocus={onFocus}
      className={cn(
        'group/row flex items-center rounded-md transition-colors',
        active ? 'bg-brand/7' : 'focus-within:bg-hover hover:bg-hover',
      )}
    >
      <button
        type="button"
        data-list-row
        tabIndex={isTabStop ? 0 : -1}
        aria-keyshortcuts="Delete"
        aria-current={active || undefined}
        onClick={onOpen}
        className="flex min-w-0 flex-1 items-start gap-2 rounded-md py-1.5 pl-2 text-left"
      >
        <span className={cn('mt-1.75 size-1.5 shrink-0 rounded-full', unread && 'bg-brand')}>
          {unread && <span className="sr-only">新结果</span>}
        </span>
        <span className="min-w-0 flex-1">
          <span className="flex min-w-0 items-center gap-1.5">
            {tags.map(tag => (
              <Badge key={tag.key} className="max-w-24">
                {tag.label}
              </Badge>
            ))}
            <span title={title} className={cn('truncate', unread && 'font-semibold')}>
              {title}
            </span>
          </span>
          <span className="mt-0.5 flex items-center gap-2 text-muted-foreground text-xs">
            {timeLabel}
            {source && <span title={`来源：${source.label}`}>{source.label}</span>}
            <span className={cn('flex items-center gap-1', STATUS_COLOUR[status.className])}>
              <StatusIcon className={cn('size-3', status.className === 'running' && 'animate-spin')} />
              {status.label}
            </span>
          </span>
        </span>
      </button>
      {/* One button for both steps: the keyboard's place stays. A double click is no second answer. */}
      <Button
        variant="ghost"
        size="sm"
        data-list-delete
        tabIndex={-1}
        aria-label={armed ? '确认删除' : `删除 ${title}`}
        title={armed ? undefined : '删除'}
        className={cn(
          'mr-1 focus-visible:opacity-100 group-focus-within/row:opacity-100 group-hover/row:opacity-100',
          armed ? 'text-destructive-text enabled:hover:bg-destructive/8' : 'px-1.5 text-muted-foreground opacity-0',
        )}
        onClick={({ detail, currentTarget }) => {
          // The first step only arms. The button then stays in place with a new label, and the
          // next click gets past this line.
          if (!armed) return onArm()
          // detail counts the clicks made in quick succession, so the second half of a double
          // click has 2 and is ignored. A click from the keyboard or from pressListKey has 0 and
          // passes.
          if (detail >= 2) return
          const row = currentTarget.closest('li')
          // The focus moves before the row goes, because removing the focused element would drop
          // it out of the list, and the arrow keys would lose their place. The next row is
          // preferred; the last row of a group gives it to the one before. A group's only row has
          // no neighbour, and nothing is focused.
          const neighbour = row?.nextElementSibling ?? row?.previousElementSibling
          neighbour?.querySelector<HTMLElement>('[data-list-row]')?.focus()
          onDelete()
        }}
      >
        {armed ? '确认删除' : <Trash2 />}
      </Button>
    </li>
  )
}
