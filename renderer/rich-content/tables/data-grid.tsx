/*
 * Draws a table of which only a part may be in the page. Sorted rows, or group headings with the
 * rows of open groups, form one flat list of lines, and useTableWindow gives the ranges of lines
 * and columns to draw. Head and body cut their columns by the same span, which keeps them aligned.
 * Sorting and folding belong to the view: a click calls into it, and the changed view then leads
 * to new lines.
 */
import { ChevronDown, ChevronRight } from 'lucide-react'
import { memo, useMemo } from 'react'
import { cn } from '../../ui'
import { cellValue, colAlign, type TableColumn, type TableRow } from './cell-values'
import { formatCell } from './cells'
import type { RowGroup } from './sort-and-group'
import { SortIcon } from './sort-icon'
import { fixedWidth, InSpan, TableRows } from './table-rows'
import type { TableView } from './use-table-view'
import { type TableSpan, useTableWindow, useWidestRow } from './use-table-window'
import { colIndexToLetter } from './workbook'

// The style of tables in a text ends where these classes begin.
export const gridLook =
  'w-full border-separate border-spacing-0 whitespace-nowrap text-sm tabular-nums [&_tbody>tr:last-child>*]:border-b-0'
const TEXT = { left: 'text-left', center: 'text-center', right: 'text-right' }
const LABEL = { left: 'justify-start', center: 'justify-center', right: 'justify-end' }
/**
 * In pixels. The h-8 of cells and group headings is the same height, so they must change together:
 * useTableWindow gets this one number for all lines.
 */
const ROW_HEIGHT = 32

/** The rows as they are sorted and grouped, below a head that sorts them. */
export function DataGrid({ view }: { view: TableView }) {
  const { columns, groups, sorted, collapsed } = view
  // A collapsed group leaves only its heading. Groups of 3 and 2 rows, the first one collapsed,
  // give 4 lines: two headings and two rows.
  const lines = useMemo(
    (): readonly (TableRow | RowGroup)[] =>
      groups?.flatMap(group => (collapsed.has(group.label) ? [group] : [group, ...group.rows])) ?? sorted,
    [groups, sorted, collapsed],
  )
  // Rows can have any fields, even "label" and "rows", so a heading is known by its identity and
  // not by its shape. The set must hold the same objects as the lines.
  const headings = useMemo(() => new Set<TableRow | RowGroup>(groups), [groups])
  const { tableRef, rows, columns: span, ...has } = useTableWindow(lines.length, ROW_HEIGHT, columns.length)
  // Asked for only when every column but not every row is drawn. The browser would then size the
  // columns by the rows at hand, and the widths could shift while scrolling. When columns are left
  // out, the cells get fixedWidth instead.
  const widest = useWidestRow(columns, sorted, has.hasAllColumns && !has.hasAllRows)
  const groupColumn = columns.find(({ key }) => key === view.grouping?.key)
  // The counts and indexes for screen readers describe the whole table, not just the drawn part.
  // The head is row 1, so the line at index 0 has aria-rowindex 2.
  return (
    <table ref={tableRef} aria-rowcount={lines.length + 1} aria-colcount={columns.length} className={gridLook}>
      <Head view={view} span={span} />
      <TableRows span={rows} widest={widest && <Cells columns={columns} span={span} row={widest} />}>
        {lines.slice(rows.first, rows.last).map((line, index) => (
          <tr key={String(rows.first + index)} aria-rowindex={rows.first + index + 2} className="hover:bg-foreground-3">
            {isGroup(line, headings) ? (
              <GroupHeading
                group={line}
                name={groupColumn?.label || groupColumn?.key}
                isOpen={!collapsed.has(line.label)}
                onToggle={() => view.toggleGroup(line.label)}
                width={span.last - span.first + 2}
              />
            ) : (
              <Cells columns={columns} span={span} row={line} />
            )}
          </tr>
        ))}
        {!groups && sorted.length === 0 && (
          <tr>
            <td colSpan={span.last - span.first + 2} className="px-3 py-6 text-center text-muted-foreground">
              No rows
            </td>
          </tr>
        )}
      </TableRows>
    </table>
  )
}

const isGroup = (line: TableRow | RowGroup, headings: ReadonlySet<TableRow | RowGroup>): line is RowGroup =>
  headings.has(line)

const Head = ({ view: { columns, sort, sortBy }, span }: { view: TableView; span: TableSpan }) => (
  <thead>
    <tr>
      <InSpan span={span}>
        {columns.slice(span.first, span.last).map(({ key, label, type, align }, index) => {
          // The index counts within the slice. If the span starts at 3, its first column has place
          // 3 and aria-colindex 4.
          const place = span.first + index
          // Sorting goes by field, so two columns with the same key both show the direction.
          const direction = sort?.key === key ? sort.direction : undefined
          return (
            <th
              // Two columns may show the same field.
              key={colIndexToLetter(place)}
              scope="col"
              aria-colindex={place + 1}
              style={isPart(span, columns) ? fixedWidth : undefined}
              aria-sort={direction && (direction === 'asc' ? 'ascending' : 'descending')}
              className="sticky top-0 z-1 border-b bg-background p-0"
            >
              <button
                type="button"
                onClick={() => sortBy(key)}
                className={cn(
                  '-outline-offset-2 flex h-8 w-full items-center gap-1 px-3 font-medium text-muted-foreground text-xs hover:bg-hover',
                  LABEL[colAlign(type, align)],
                )}
              >
                {label}
                <SortIcon direction={direction} />
              </button>
            </th>
          )
        })}
      </InSpan>
    </tr>
  </thead>
)

interface GroupHeadingProps {
  group: RowGroup
  name?: string
  isOpen: boolean
  onToggle: () => void
  /**
   * A number of table columns for colSpan, not pixels.
   */
  width: number
}

/**
 * The button is 31px high (h-7.75), which with the 1px border below makes the 32 of ROW_HEIGHT.
 */
function GroupHeading({ group: { label, rows }, name, isOpen, onToggle, width }: GroupHeadingProps) {
  const Chevron = isOpen ? ChevronDown : ChevronRight
  return (
    <th colSpan={width} className="h-8 border-b bg-foreground-3 p-0 text-left">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={onToggle}
        className="-outline-offset-2 flex h-7.75 w-full items-center gap-1.5 px-3 font-medium text-foreground text-sm hover:bg-hover"
      >
        <Chevron aria-hidden className="size-3.5 text-muted-foreground" />
        {`${name}: ${label} `}
        <span className="font-normal text-muted-foreground">({rows.length})</span>
      </button>
    </th>
  )
}

/**
 * True when columns are left out: 0 to 5 of 8 is a part, 0 to 8 is not. Head and cells both ask
 * this, so they switch to fixed widths together.
 */
const isPart = ({ first, last }: TableSpan, columns: readonly TableColumn[]) => last - first < columns.length

interface CellsProps {
  columns: readonly TableColumn[]
  span: TableSpan
  row: TableRow
}

/**
 * Scrolling through rows renders the table often, and memo skips each row whose three props are
 * the same objects as before. A new span or columns object with equal content would draw all rows
 * again.
 */
const Cells = memo(function Cells({ columns, span, row }: CellsProps) {
  return (
    <InSpan span={span}>
      {columns.slice(span.first, span.last).map((column, index) => (
        <td
          key={colIndexToLetter(span.first + index)}
          style={isPart(span, columns) ? fixedWidth : undefined}
          className={cn('h-8 border-b px-3 py-1 align-middle', TEXT[colAlign(column.type, column.align)])}
        >
          {formatCell(cellValue(row, column), column.type, column.hasCents)}
        </td>
      ))}
    </InSpan>
  )
})
