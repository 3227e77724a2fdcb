import { MentionCard } from './mention-card'
import type { MentionItem } from './mention-items'

export interface MentionListProps {
  id: string
  label: string
  items: readonly MentionItem[]
  highlight: number | undefined
  onHighlight: (place: number) => void
  onPick: (item: MentionItem) => void
}

/** The cards of a picker. The keys act on them from wherever the focus is. */
export const MentionList = ({ id, label, items, highlight, onHighlight, onPick }: MentionListProps) => (
  <div id={id} role="listbox" aria-label={label}>
    {items.map((item, place) => (
      <MentionCard
        key={item.key}
        id={rowId(id, place)}
        item={item}
        highlighted={place === highlight}
        onHighlight={() => onHighlight(place)}
        onPick={() => onPick(item)}
      />
    ))}
  </div>
)

export const rowId = (listId: string, place: number): string => `${listId}-${place}`

/** Where an arrow key leads from `highlight` in a list of `count` rows; nothing for other keys. */
export function moveHighlight(key: string, highlight: number | undefined, count: number): number | undefined {
  if (key === 'ArrowDown') return highlight === undefined || highlight >= count - 1 ? 0 : highlight + 1
  if (key === 'ArrowUp') return highlight ? Math.min(highlight, count) - 1 : count - 1
  return undefined
}

export const showRow = (listId: string, place: number) =>
  document.getElementById(rowId(listId, place))?.scrollIntoView({ block: 'nearest' })
