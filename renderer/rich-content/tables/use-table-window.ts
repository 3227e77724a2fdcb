import { useCallback, useMemo, useState } from 'react'
import { cellText, cellValue, type TableColumn, type TableRow } from './cell-values'

/** Up to here a table is drawn whole. Thousands of rows or columns take seconds. */
const DRAWN_WHOLE = 200
const DRAWN_CELLS = 1_500
const WIDEST_WHOLE = 40
const ROWS = 20
const COLUMNS = 8
/** Of a table with so many columns that only some are drawn. */
export const COLUMN_WIDTH = 160

/** What is drawn along one side of a table, and how many pixels are left free before and behind it. */
export interface TableSpan {
  first: number
  last: number
  before: number
  behind: number
}

const whole = (count: number): TableSpan => ({ first: 0, last: count, before: 0, behind: 0 })

function near(piece: number, size: number, count: number, length: number): TableSpan {
  const first = Math.max(0, Math.min((piece - 1) * size, count - size))
  const last = Math.min(count, (piece + 3) * size)
  return { first, last, before: first * length, behind: (count - last) * length }
}

/**
 * Which cells of a large table lie near the view. All rows have the same height, and many columns the same width. The
 * table lies in what scrolls it.
 */
export function useTableWindow(rowCount: number, rowHeight: number, columnCount: number) {
  const [rowPiece, setRowPiece] = useState(0)
  const [columnPiece, setColumnPiece] = useState(0)
  const tableRef = useCallback(
    (table: HTMLTableElement | null) => {
      const scroller = table?.parentElement
      if (!scroller) return
      const look = () => {
        setRowPiece(Math.floor(scroller.scrollTop / rowHeight / ROWS))
        setColumnPiece(Math.floor(scroller.scrollLeft / COLUMN_WIDTH / COLUMNS))
      }
      scroller.addEventListener('scroll', look, { passive: true })
      look()
      return () => scroller.removeEventListener('scroll', look)
    },
    [rowHeight],
  )
  const hasAllColumns = columnCount <= WIDEST_WHOLE
  const hasAllRows = rowCount <= DRAWN_WHOLE && rowCount * Math.min(columnCount, WIDEST_WHOLE) <= DRAWN_CELLS
  const rows = useMemo(
    () => (hasAllRows ? whole(rowCount) : near(rowPiece, ROWS, rowCount, rowHeight)),
    [hasAllRows, rowPiece, rowCount, rowHeight],
  )
  const columns = useMemo(
    () => (hasAllColumns ? whole(columnCount) : near(columnPiece, COLUMNS, columnCount, COLUMN_WIDTH)),
    [hasAllColumns, columnPiece, columnCount],
  )
  return { tableRef, rows, columns, hasAllRows, hasAllColumns }
}

/**
 * A row of the longest values, which keeps the columns of a long table from changing their width while it is scrolled.
 */
export const useWidestRow = (columns: readonly TableColumn[], rows: readonly TableRow[], isNeeded: boolean) =>
  useMemo(() => {
    if (!isNeeded) return undefined
    return Object.fromEntries(
      columns.map(column => {
        let widest: unknown
        let width = 0
        for (const row of rows) {
          const value = cellValue(row, column)
          const text = cellText(value)
          // Chinese characters are twice as wide.
          const textWidth = text.length + text.replace(/[^\u2e80-\uffff]/g, '').length
          if (textWidth <= width) continue
          widest = value
          width = textWidth
        }
        return [column.key, widest]
      }),
    )
  }, [columns, rows, isNeeded])
