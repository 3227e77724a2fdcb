/*
 * Shows apps and agents as a listbox whose keys work while the focus stays elsewhere. A keydown
 * listener on the window passes keys to moveHighlight. The result lands in the highlight state,
 * which MentionList draws, and showRow scrolls to it. Pointing at a card writes the same state, so
 * the arrows go on from the row last pointed at.
 */
import { useEffect, useEffectEvent, useId, useState } from 'react'
import type { MentionItem } from './mention-items'
import { MentionList, moveHighlight, showRow } from './mention-list'

export interface AppAgentPanelProps {
  items: readonly MentionItem[]
  /** Its keys act while this is set, wherever the focus is. */
  active: boolean
  onPick: (item: MentionItem) => void
  onClose: () => void
}

export function AppAgentPanel({ items, active, onPick, onClose }: AppAgentPanelProps) {
  const listId = useId()
  const [highlight, setHighlight] = useState<number>()

  // An effect event sees the current items, highlight and callbacks, so the listener below is
  // replaced only when `active` changes.
  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    // While an input method composes, Enter and the arrows belong to it. With no items even Escape
    // passes through.
    if (event.isComposing || items.length === 0) return
    const next = moveHighlight(event.key, highlight, items.length)
    // Without a highlight Enter takes the first row. A highlight beyond a shortened list finds
    // nothing.
    const chosen = items[highlight ?? 0]
    if (next !== undefined) {
      setHighlight(next)
      showRow(listId, next)
    } else if (event.key === 'Enter' && !event.repeat && chosen) onPick(chosen)
    else if (event.key === 'Escape') onClose()
    else if (event.key !== 'Enter') return
    // Reached also by an Enter that picks nothing, such as a repeat from a held key, so that it
    // does not get through to the editor.
    event.preventDefault()
    event.stopPropagation()
  })

  useEffect(() => {
    if (!active) return
    // Before everybody else: the editor has the focus, and its Enter would send.
    window.addEventListener('keydown', handleKey, { capture: true })
    return () => window.removeEventListener('keydown', handleKey, { capture: true })
  }, [active])

  if (items.length === 0) return <p className="p-3 text-muted-foreground">暂无可选择的应用或智能体</p>
  return (
    <MentionList
      id={listId}
      label="应用与智能体"
      items={items}
      highlight={highlight}
      onHighlight={setHighlight}
      onPick={onPick}
    />
  )
}
