/*
 * Builds the menu behind the filter button from a table's view. The entries hold no state: each
 * choice calls the view, and the marks and ticks are worked out anew from its sort and grouping at
 * the next render. While a sort or grouping is active, the button is coloured and stays visible
 * even where className would hide it.
 */
import { ArrowUpDown, Group, ListFilter } from 'lucide-react'
import { t } from '../../shell/i18n'
import { cn, IconButton, Menu, type MenuEntry } from '../../ui'
import { SortIcon } from './sort-icon'
import type { TableView } from './use-table-view'

/** The menu that sorts and groups a table. It stays open, so that one can try. */
export const TableControls = ({ view, className }: { view: TableView; className?: string }) => (
  <Menu
    align="end"
    entries={controlEntries(view)}
    trigger={
      <IconButton
        label={t('table.tableControls')}
        icon={<ListFilter />}
        className={cn('[&_svg]:size-3.5', className, view.isActive && 'text-accent opacity-100')}
      />
    }
  />
)

/**
 * Applies to the sort list and the group list alike, as both are built from the same cut of the
 * columns.
 */
const MOST_ENTRIES = 200

const marked = (label: string, isChosen: boolean) => (isChosen ? <span className="text-accent">{label}</span> : label)

function controlEntries(view: TableView): MenuEntry[] {
  const { sort, grouping, granularities } = view
  // Nobody reads on in a longer menu. All columns are sorted by their heads.
  const columns = view.columns.slice(0, MOST_ENTRIES)
  // A column without a label goes by its key, so that no entry is blank.
  const sorting: MenuEntry[] = columns.map(({ key, label }) => {
    const isChosen = sort?.key === key
    return {
      label: marked(label || key, isChosen),
      hint: isChosen && <SortIcon direction={sort.direction} />,
      keepOpen: true,
      onSelect: () => view.sortBy(key),
    }
  })
  const groups: MenuEntry[] = columns.map(({ key, label }) => {
    const isChosen = grouping?.key === key
    const column = { label: marked(label || key, isChosen), checked: isChosen, keepOpen: true }
    const options = granularities.get(key)
    // A column without granularities is grouped by a click on its own entry. One that has them
    // opens a further list instead, and the choice there passes the granularity along.
    if (!options) return { ...column, onSelect: () => view.groupBy(key) }
    return {
      ...column,
      entries: options.map(option => {
        // Several columns can offer the same value, such as "day" for two dates, so the column
        // must be the chosen one too.
        const isActive = isChosen && grouping.granularity === option.value
        return {
          label: marked(option.label, isActive),
          checked: isActive,
          keepOpen: true,
          onSelect: () => view.groupBy(key, option.value),
        }
      }),
    }
  })
  // Offered only while there is something to clear. Unlike the entries above, it doesn't ask for
  // the menu to stay open.
  const clear: MenuEntry[] = [
    'separator',
    { label: <span className="text-accent">{t('common.clearAll')}</span>, onSelect: view.clear },
  ]
  return [
    { label: t('table.sortBy'), icon: <ArrowUpDown />, checked: sort !== undefined, entries: sorting },
    { label: t('table.groupBy'), icon: <Group />, checked: grouping !== undefined, entries: groups },
    ...(view.isActive ? clear : []),
  ]
}
