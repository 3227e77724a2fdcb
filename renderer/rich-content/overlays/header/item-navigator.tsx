/*
 * Draws two arrows around a menu of all items. It keeps no index of its own: each control reports
 * the wanted index through `onSelect`, and the view moves once the owner passes a new
 * `activeIndex`.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { t } from '../../../shell/i18n'
import { cn, IconButton, Menu } from '../../../ui'

export interface ItemNavigatorProps {
  items: readonly { label?: string }[]
  /**
   * Counts from 0, while the labels count from 1: at 0 of 3 unlabelled items the button reads '1 /
   * 3', the left arrow is disabled and the right one asks for 1. At 2 the right arrow is disabled,
   * so there is no wrapping round.
   */
  activeIndex: number
  onSelect: (index: number) => void
  /** "sm" stands in a block, "md" in the header of an overlay. */
  size?: 'sm' | 'md'
}

/** Leads through a view of several items; one item needs none. */
export function ItemNavigator({ items, activeIndex, onSelect, size = 'sm' }: ItemNavigatorProps) {
  // An empty list ends here as well.
  if (items.length < 2) return null
  return (
    <div className="flex items-center rounded-md bg-background shadow-[0_0_0_1px_var(--border)]">
      <IconButton
        label={t('overlay.previousItem')}
        icon={<ChevronLeft />}
        disabled={activeIndex <= 0}
        onClick={() => onSelect(activeIndex - 1)}
      />
      <Menu
        align="center"
        className="max-h-64"
        trigger={
          <button
            type="button"
            title={t('overlay.selectItem')}
            className={cn(
              'h-7 truncate rounded-md px-1.5 text-foreground/70 text-xs tabular-nums transition-colors hover:bg-hover aria-expanded:bg-hover',
              size === 'md' ? 'w-36' : 'w-28',
            )}
          >
            {items[activeIndex]?.label || `${activeIndex + 1} / ${items.length}`}
          </button>
        }
        entries={items.map(({ label }, index) => ({
          label: label || `Item ${index + 1}`,
          checked: index === activeIndex,
          onSelect: () => onSelect(index),
        }))}
      />
      <IconButton
        label={t('overlay.nextItem')}
        icon={<ChevronRight />}
        disabled={activeIndex >= items.length - 1}
        onClick={() => onSelect(activeIndex + 1)}
      />
    </div>
  )
}
