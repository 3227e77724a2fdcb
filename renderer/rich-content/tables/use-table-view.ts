/*
 * Keeps the sort, the grouping and the collapsed groups of one table, and derives from them the
 * rows to draw. Rows are sorted first and grouped afterwards, so the sort also decides the order
 * inside the groups and which group comes first. The derived values are memoized on columns and
 * rows, so callers should pass the same arrays while nothing has changed.
 */
import { useMemo, useState } from 'react'
import { cellText, cellValue, type TableColumn, type TableRow } from './cell-values'
import { bucketValue, computeGranularityOptions } from './grouping'
import { groupRows, nextSort, type Sort, sortRows } from './sort-and-group'

export interface Grouping {
  key: string
  granularity: string
}

/**
 * One shared empty set, so that resetting to it again is no change for React.
 */
const NONE: ReadonlySet<string> = new Set()

export type TableView = ReturnType<typeof useTableView>

/** How a table is sorted and grouped; the card and the full-window view share it. */
export function useTableView(columns: readonly TableColumn[], rows: readonly TableRow[]) {
  const [sort, setSort] = useState<Sort>()
  const [grouping, setGrouping] = useState<Grouping>()
  const [collapsed, setCollapsed] = useState(NONE)

  const granularities = useMemo(() => computeGranularityOptions({ columns, rows }), [columns, rows])
  // A sort whose key matches no column, as after the columns have changed, leaves the rows as they
  // came.
  const sorted = useMemo(() => {
    const column = columns.find(({ key }) => key === sort?.key)
    return sort && column ? sortRows(rows, column, sort.direction) : rows
  }, [columns, rows, sort])
  const groups = useMemo(() => {
    const column = columns.find(({ key }) => key === grouping?.key)
    if (!grouping || !column) return undefined
    // Without offered widths the text of the cell itself is the label.
    const hasOptions = granularities.has(column.key)
    return groupRows(sorted, row => {
      const value = cellValue(row, column)
      if (value === undefined) return '—'
      return hasOptions ? bucketValue(value, column.type, grouping.granularity) : cellText(value)
    })
  }, [columns, sorted, grouping, granularities])

  return {
    columns,
    sort,
    grouping,
    granularities,
    collapsed,
    sorted,
    groups,
    isActive: sort !== undefined || grouping !== undefined,
    sortBy: (key: string) => setSort(nextSort(sort, key)),
    /** The same choice again ends the grouping. */
    groupBy: (key: string, granularity = 'exact') => {
      // Choosing another granularity of the same column switches to it and does not end the
      // grouping.
      const isChosen = grouping?.key === key && grouping.granularity === granularity
      setGrouping(isChosen ? undefined : { key, granularity })
      setCollapsed(NONE)
    },
    toggleGroup: (label: string) => {
      // Copied because React compares sets by identity and would miss a change made in place. The
      // delete returns false when the label was not in it, and then it is added.
      const next = new Set(collapsed)
      if (!next.delete(label)) next.add(label)
      setCollapsed(next)
    },
    clear: () => {
      setSort(undefined)
      setGrouping(undefined)
      setCollapsed(NONE)
    },
  }
}
