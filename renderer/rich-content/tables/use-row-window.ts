import { useCallback, useMemo, useState } from 'react'
import { cellText, cellValue, type TableColumn, type TableRow } from './cell-values'

/** Up to here a table is drawn whole. Thousands of rows take seconds. */
const DRAWN_WHOLE = 200
const PIECE = 40

/** Which rows of a long table lie near the view. All have the same height, and the table lies in what scrolls it. */
export function useRowWindow(count: number, rowHeight: number) {
  const [piece, setPiece] = useState(0)
  const tableRef = useCallback(
    (table: HTMLTableElement | null) => {
      const scroller = table?.parentElement
      if (!scroller) return
      const look = () => setPiece(Math.floor(scroller.scrollTop / rowHeight / PIECE))
      scroller.addEventListener('scroll', look, { passive: true })
      look()
      return () => scroller.removeEventListener('scroll', look)
    },
    [rowHeight],
  )
  if (count <= DRAWN_WHOLE) return { tableRef, first: 0, last: count, above: 0, below: 0 }
  const first = Math.max(0, Math.min((piece - 1) * PIECE, count - PIECE))
  const last = Math.min(count, (piece + 3) * PIECE)
  return { tableRef, first, last, above: first * rowHeight, below: (count - last) * rowHeight }
}

/**
 * A row of the longest values, which keeps the columns of a long table from changing their width while it is scrolled.
 * A short table needs none.
 */
export const useWidestRow = (columns: readonly TableColumn[], rows: readonly TableRow[]) =>
  useMemo(() => {
    if (rows.length <= DRAWN_WHOLE) return undefined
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
  }, [columns, rows])
