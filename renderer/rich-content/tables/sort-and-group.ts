/*
 * Holds the rules for ordering and grouping rows, as functions that leave the given rows untouched
 * and return new lists. Groups keep the order of the rows they receive, so rows sorted beforehand
 * stay sorted within each group.
 */
import { cellText, cellValue, readNumber, type TableColumn, type TableRow } from './cell-values'

export interface Sort {
  key: string
  direction: 'asc' | 'desc'
}

/** A column is sorted up, then down, then not at all. */
export function nextSort(sort: Sort | undefined, key: string): Sort | undefined {
  if (sort?.key !== key) return { key, direction: 'asc' }
  return sort.direction === 'asc' ? { key, direction: 'desc' } : undefined
}

const texts = new Intl.Collator()

/** Numbers stand before texts; rows without a value come last in both directions. */
export function sortRows(rows: readonly TableRow[], column: TableColumn, direction: Sort['direction']): TableRow[] {
  const turn = direction === 'asc' ? 1 : -1
  // Number and text are read once for each row here, since the comparison below runs many times
  // over the same rows.
  const keyed = rows.map(row => {
    const value = cellValue(row, column)
    return { row, number: readNumber(value), text: value === undefined ? undefined : cellText(value) }
  })
  keyed.sort((one, other) => {
    // This comes before turn is used, which is what keeps rows without a value last when the
    // direction is reversed. Two such rows compare as 0 and keep their order.
    if (one.text === undefined || other.text === undefined)
      return Number(one.text === undefined) - Number(other.text === undefined)
    if (one.number !== undefined && other.number !== undefined) return turn * (one.number - other.number)
    // Mixed pairs follow the direction: numbers precede texts going up, and follow them going
    // down.
    if (one.number !== undefined) return -turn
    if (other.number !== undefined) return turn
    return turn * texts.compare(one.text, other.text)
  })
  return keyed.map(({ row }) => row)
}

export interface RowGroup {
  label: string
  rows: TableRow[]
}

/** Groups stand in the order of their first rows. */
export function groupRows(rows: readonly TableRow[], labelOf: (row: TableRow) => string): RowGroup[] {
  // A Map hands back its keys in the order they were first set, which gives the groups their
  // order.
  const groups = new Map<string, TableRow[]>()
  for (const row of rows) {
    const label = labelOf(row)
    const group = groups.get(label)
    if (group) group.push(row)
    else groups.set(label, [row])
  }
  return [...groups].map(([label, members]) => ({ label, rows: members }))
}
