/*
 * Offers suggestions for the marker being typed and hands the chosen one back to the caller.
 * `follow` stores the trigger, whose kind selects the candidates and whose query filters them;
 * whether the list shows is derived from the result. The caller passes its keys to `handleKey`
 * first and keeps those answered with false. Keys and pointer share one highlight, and both end in
 * `choose`.
 */
import { type ReactElement, useId, useMemo, useState } from 'react'
import type { PlacedTrigger } from '../editor/prompt-edits'
import { PickerPopover } from '../picker-popover'
import type { TriggerKind } from './inline-trigger'
import { filterMentionItems, type MentionItem } from './mention-items'
import { MentionList, moveHighlight, rowId, showRow } from './mention-list'

const TITLES: Record<TriggerKind, string> = { reference: '引用内容', skill: '调用技能' }

/** The list that follows what is typed after "@" or "/". The caret stays in the text and its keys act here first. */
export function useInlinePicker(
  candidates: Record<TriggerKind, readonly MentionItem[]>,
  pick: (item: MentionItem, trigger: PlacedTrigger) => boolean,
) {
  const listId = useId()
  const [trigger, setTrigger] = useState<PlacedTrigger>()
  const [highlight, setHighlight] = useState<number>()
  const offered = trigger && candidates[trigger.kind]
  const items = useMemo(() => (offered ? filterMentionItems(offered, trigger.query) : []), [offered, trigger?.query])
  // No separate open flag exists: a trigger without matches stays stored, and the list appears
  // once candidates arrive or the query matches again.
  const visible = items.length > 0

  // Also while there is nothing to offer: the lists come a moment after the composer.
  const follow = (next: PlacedTrigger | undefined) => {
    // The highlight survives a changed query of the same kind, so it can point past the end of a
    // shorter list. The code below allows for that.
    if (next?.kind !== trigger?.kind) setHighlight(undefined)
    setTrigger(next)
  }
  const close = () => follow(undefined)
  const choose = (item: MentionItem | undefined) => {
    // When `pick` answers false, the trigger stays and the list remains open.
    if (item && trigger && pick(item, trigger)) close()
  }

  const handleKey = ({ key }: KeyboardEvent): boolean => {
    // A hidden list claims no key, so Enter and the arrows keep their usual meaning in the text.
    if (!visible) return false
    const next = moveHighlight(key, highlight, items.length)
    if (next !== undefined) {
      setHighlight(next)
      showRow(listId, next)
    } else if (key === 'Enter') choose(items[highlight ?? 0])
    else if (key === 'Escape') close()
    else return false
    // True also for an Enter on a highlight past the end: it picks nothing, yet the caller must
    // not act on it.
    return true
  }

  // With highlight 5 and 3 items there is no such row, so no active row id is given out.
  const hasRow = visible && highlight !== undefined && highlight < items.length
  return {
    follow,
    close,
    handleKey,
    listId: visible ? listId : undefined,
    activeRowId: hasRow ? rowId(listId, highlight) : undefined,
    /** Draws the list above the composer's box. */
    around: (box: ReactElement) => (
      <PickerPopover
        anchor
        open={visible}
        onOpenChange={open => open || close()}
        onEscapeKeyDown={event => event.isComposing && event.preventDefault()}
        width={400}
        className="max-h-80"
        content={
          trigger && (
            <>
              <p className="px-2 pt-1 pb-1.5 text-muted-foreground text-xs">{TITLES[trigger.kind]}</p>
              <MentionList
                id={listId}
                label={TITLES[trigger.kind]}
                items={items}
                highlight={highlight}
                onHighlight={setHighlight}
                onPick={choose}
              />
            </>
          )
        }
      >
        {box}
      </PickerPopover>
    ),
  }
}
