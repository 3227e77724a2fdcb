/*
 * Draws the list of settings sections and reports the one that is clicked. The caller holds the
 * current section and passes it back in, which moves the highlight.
 */
import { cn, ScrollArea } from '../ui'
import { NAV_ITEMS, type Section } from './sections'

interface NavigatorProps {
  current: Section
  onSelect: (section: Section) => void
}

/**
 * The selected row is found by identity, so current must be the very object from NAV_ITEMS; an
 * equal copy would highlight nothing.
 */
export const SettingsNavigator = ({ current, onSelect }: NavigatorProps) => (
  <nav aria-label="设置" className="flex w-65 shrink-0 flex-col border-r">
    <h2 className="flex h-13 shrink-0 items-center border-b px-5 font-semibold text-base">设置</h2>
    <ScrollArea className="flex-1 p-2">
      {NAV_ITEMS.map((item, place) => (
        <SettingsItemRow
          key={item.id}
          item={item}
          isSelected={item === current}
          isFirst={place === 0}
          onSelect={() => onSelect(item)}
        />
      ))}
    </ScrollArea>
  </nav>
)

interface ItemRowProps {
  item: Section
  isSelected: boolean
  /**
   * The first row has no line above it.
   */
  isFirst: boolean
  onSelect: () => void
}

/**
 * Returns the dividing line and the button side by side in a fragment, so the line stays outside
 * the clickable area. The selection is marked by colour and, for screen readers, by aria-current.
 */
const SettingsItemRow = ({ item, isSelected, isFirst, onSelect }: ItemRowProps) => (
  <>
    {!isFirst && <div className="my-0.5 mr-3 ml-10 border-t" />}
    <button
      type="button"
      aria-current={isSelected ? 'page' : undefined}
      onClick={onSelect}
      className={cn(
        'flex w-full select-none items-start gap-3 rounded-md px-3 py-2 text-left transition-colors hover:bg-hover active:bg-pressed',
        isSelected ? 'bg-hover' : 'text-foreground/80',
      )}
    >
      <item.icon className={cn('mt-0.5 size-4 shrink-0', isSelected ? 'text-brand' : 'text-muted-foreground')} />
      <span className="min-w-0">
        <span className="block font-medium text-sm">{item.label}</span>
        <span className="block truncate text-muted-foreground text-xs">{item.description}</span>
      </span>
    </button>
  </>
)
