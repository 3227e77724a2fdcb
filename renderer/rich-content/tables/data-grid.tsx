import { ChevronDown, ChevronRight } from 'lucide-react'
import { Fragment, memo } from 'react'
import { cn } from '../../ui'
import { cellValue, colAlign, type TableColumn, type TableRow } from './cell-values'
import { formatCell } from './cells'
import { SortIcon } from './sort-icon'
import type { TableView } from './use-table-view'
import { colIndexToLetter } from './workbook'

// The style of tables in a text ends where these classes begin.
export const gridLook = 'w-full border-separate border-spacing-0 whitespace-nowrap text-sm tabular-nums'
const ALIGN = { left: 'text-left', center: 'text-center', right: 'text-right' }

/** The rows as they are sorted and grouped, below a head that sorts them. */
export function DataGrid({ view }: { view: TableView }) {
  const { columns, sort, groups, sorted } = view
  const groupColumn = columns.find(({ key }) => key === view.grouping?.key)
  const count = Math.max(columns.length, 1)
  return (
    <table className={gridLook}>
      <thead>
        <tr>
          {columns.map(({ key, label, type, align }, place) => {
            const direction = sort?.key === key ? sort.direction : undefined
            return (
              <th
                // Two columns may show the same field.
                key={colIndexToLetter(place)}
                scope="col"
                aria-sort={direction && (direction === 'asc' ? 'ascending' : 'descending')}
                className="sticky top-0 z-1 border-b bg-background p-0"
              >
                <button
                  type="button"
                  onClick={() => view.sortBy(key)}
                  className={cn(
                    'flex h-8 w-full items-center gap-1 px-3 font-medium text-muted-foreground text-xs -outline-offset-2 hover:bg-hover',
                    { left: 'justify-start', center: 'justify-center', right: 'justify-end' }[colAlign(type, align)],
                  )}
                >
                  {label}
                  <SortIcon direction={direction} />
                </button>
              </th>
            )
          })}
        </tr>
      </thead>
      <tbody>
        {groups?.map(({ label, rows }) => {
          const isOpen = !view.collapsed.has(label)
          const Chevron = isOpen ? ChevronDown : ChevronRight
          return (
            <Fragment key={label}>
              <tr>
                <th colSpan={count} scope="rowgroup" className="border-b bg-foreground-3 p-0 text-left">
                  <button
                    type="button"
                    aria-expanded={isOpen}
                    onClick={() => view.toggleGroup(label)}
                    className="flex h-8 w-full items-center gap-1.5 px-3 font-medium text-foreground text-sm -outline-offset-2 hover:bg-hover"
                  >
                    <Chevron aria-hidden className="size-3.5 text-muted-foreground" />
                    {`${groupColumn?.label || groupColumn?.key}: ${label} `}
                    <span className="font-normal text-muted-foreground">({rows.length})</span>
                  </button>
                </th>
              </tr>
              {isOpen && <Rows columns={columns} rows={rows} />}
            </Fragment>
          )
        })}
        {!groups && <Rows columns={columns} rows={sorted} />}
        {!groups && sorted.length === 0 && (
          <tr>
            <td colSpan={count} className="px-3 py-6 text-center text-muted-foreground">
              No rows
            </td>
          </tr>
        )}
      </tbody>
    </table>
  )
}

interface RowsProps {
  columns: readonly TableColumn[]
  rows: readonly TableRow[]
}

const Rows = memo(function Rows({ columns, rows }: RowsProps) {
  const looks = columns.map(({ type, align }) =>
    cn('h-8 border-b px-3 py-1 align-middle', ALIGN[colAlign(type, align)]),
  )
  return rows.map((row, index) => (
    <tr key={String(index)} className="hover:bg-foreground-3">
      {columns.map((column, place) => (
        <td key={colIndexToLetter(place)} className={looks[place]}>
          {formatCell(cellValue(row, column), column.type)}
        </td>
      ))}
    </tr>
  ))
})
