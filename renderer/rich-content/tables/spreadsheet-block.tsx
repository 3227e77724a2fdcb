/*
 * Shows the JSON of a fence as a worksheet, with lettered columns, numbered rows and the labels as
 * row 1. Spreadsheet picks between plain code, a note about the data file and the card, and puts
 * the same source into a second grid for the overlay. Each SheetGrid asks useTableWindow which
 * rows and columns to draw and leaves gaps of the right size for the others. Head, rows and hidden
 * measuring row must all use the same column span, or their cells would not line up.
 */
import { memo, useState } from 'react'
import { t } from '../../shell/i18n'
import { cn } from '../../ui'
import { BlockBoundary } from '../blocks/block-boundary'
import type { RichBlockProps } from '../blocks/rich-block'
import { CodeBlock } from '../markdown/code-block'
import { cellValue, isNumericType, isNumericValue, type TableColumn, type TableRow } from './cell-values'
import { formatSheetCell } from './cells'
import { gridLook } from './data-grid'
import { DataTableOverlay } from './data-table-overlay'
import { FullscreenButton, quietAction, TableCard, TableFileNote } from './table-card'
import { TableExportDropdown } from './table-export-dropdown'
import { fixedWidth, InSpan, TableRows } from './table-rows'
import { type TableSource, useTableSource } from './table-source'
import { type TableSpan, useTableWindow, useWidestRow } from './use-table-window'
import { colIndexToLetter } from './workbook'

/** A table that looks like a worksheet. */
export const MarkdownSpreadsheetBlock = ({ code, className }: RichBlockProps) => (
  <BlockBoundary name="spreadsheet" code={code} language="json">
    <Spreadsheet code={code} className={className} />
  </BlockBoundary>
)

function Spreadsheet({ code, className }: RichBlockProps) {
  const { source, tooLarge, loading, error } = useTableSource(code, 'File does not contain valid spreadsheet data')
  // Stands above the early returns, since React needs the same hooks on each render.
  const [isOpen, setOpen] = useState(false)
  if (!source) return <CodeBlock code={code} language="json" tooLarge={tooLarge} className={className} />
  // Empty names are dropped, so a missing file name leaves no stray dash in the label, and
  // names[0] below is then the sheet name. With neither, the export is named after the default
  // title.
  const names = [source.textOf('filename'), source.textOf('sheetName')].filter(Boolean)
  const label = names.join(' — ') || t('spreadsheet.defaultTitle')
  if (loading || error) return <TableFileNote title={label} error={error} className={className} />
  const { columns, rows } = source
  const size = [
    t('datatable.rowCount', { count: rows.length }),
    t('spreadsheet.colCount', { count: columns.length }),
  ].join(' × ')
  return (
    <TableCard
      title={label}
      className={className}
      actions={<FullscreenButton onClick={() => setOpen(true)} className={quietAction} />}
    >
      <SheetGrid source={source} />
      <DataTableOverlay
        isOpen={isOpen}
        onClose={() => setOpen(false)}
        title={label}
        subtitle={size}
        headerActions={<TableExportDropdown columns={columns} rows={rows} filename={names[0] ?? label} />}
      >
        <SheetGrid source={source} />
      </DataTableOverlay>
    </TableCard>
  )
}

const cellLook = 'h-7 border-r border-b px-2 py-0.5 align-middle last:border-r-0'
const headLook = 'bg-foreground-3 text-center font-normal text-[11px] text-muted-foreground'

/**
 * The h-7 of cellLook in pixels, at Tailwind's usual 4 pixels a step. The window reckons with this
 * height, so the two must change together.
 */
const ROW_HEIGHT = 28

function SheetGrid({ source: { columns, rows } }: { source: TableSource }) {
  // The card and the overlay each run this for their own table element, so each has its own window
  // of drawn rows.
  const { tableRef, rows: lines, columns: span, ...has } = useTableWindow(rows.length, ROW_HEIGHT, columns.length)
  // With some rows left out, the browser would size the columns by the drawn ones alone, and
  // widths would jump while scrolling. A collapsed row of wide cells prevents that. It is not
  // needed when columns are left out too, because fixedWidth then sets the widths.
  const widest = useWidestRow(columns, rows, has.hasAllColumns && !has.hasAllRows)
  // The end of a span is exclusive. Letters and keys below add span.first to the index, so a
  // column keeps its own while the window moves: with first at 10, the third drawn column is
  // number 12, counted from 0.
  const drawn = columns.slice(span.first, span.last)
  const width = has.hasAllColumns ? undefined : fixedWidth
  // Two head rows, the letters and the labels, count for aria-rowcount as well. The first data row
  // is therefore the third of the table, with aria-rowindex 3, though it shows the number 2, as
  // the row of letters has none.
  return (
    <table ref={tableRef} aria-rowcount={rows.length + 2} className={gridLook}>
      <thead>
        <tr>
          <td className={cn(cellLook, headLook, 'sticky top-0 z-1 w-9 min-w-9')} />
          <InSpan span={span}>
            {drawn.map((_, index) => (
              <th
                key={colIndexToLetter(span.first + index)}
                scope="col"
                style={width}
                className={cn(cellLook, headLook, 'sticky top-0 z-1')}
              >
                {colIndexToLetter(span.first + index)}
              </th>
            ))}
          </InSpan>
        </tr>
        <tr>
          <RowNumber value={1} />
          <InSpan span={span}>
            {drawn.map(({ label, type }, index) => (
              <td
                key={colIndexToLetter(span.first + index)}
                style={width}
                className={cn(cellLook, 'font-semibold', isNumericType(type) && 'text-right')}
              >
                {label}
              </td>
            ))}
          </InSpan>
        </tr>
      </thead>
      <TableRows span={lines} widest={widest && <SheetRow columns={columns} span={span} row={widest} number={0} />}>
        {rows.slice(lines.first, lines.last).map((row, index) => (
          <tr key={String(lines.first + index)} aria-rowindex={lines.first + index + 3}>
            <SheetRow columns={columns} span={span} row={row} number={lines.first + index + 2} />
          </tr>
        ))}
      </TableRows>
    </table>
  )
}

interface SheetRowProps {
  columns: readonly TableColumn[]
  span: TableSpan
  row: TableRow
  /**
   * The number shown at the left, where the labels are 1 and data begins at 2. The hidden
   * measuring row passes 0.
   */
  number: number
}

/**
 * Rows that stay drawn during a scroll are skipped by memo, but only as long as columns, span and
 * row are the very same objects as before.
 */
const SheetRow = memo(function SheetRow({ columns, span, row, number }: SheetRowProps) {
  // Fixed as soon as one column is left out: 12 drawn of 40 gives fixedWidth, 40 of 40 gives none.
  // The head cells must come to the same choice.
  const width = span.last - span.first < columns.length ? fixedWidth : undefined
  return (
    <>
      <RowNumber value={number} />
      <InSpan span={span}>
        {columns.slice(span.first, span.last).map((column, index) => {
          const value = cellValue(row, column)
          // A number in a column of another type is set to the right as well, so the value is
          // asked besides the type.
          const isNumeric = isNumericType(column.type) || isNumericValue(value)
          return (
            <td
              key={colIndexToLetter(span.first + index)}
              style={width}
              className={cn(cellLook, isNumeric && 'text-right', column.type === 'formula' && 'text-info-text')}
            >
              {formatSheetCell(value, column.type, column.hasCents)}
            </td>
          )
        })}
      </InSpan>
    </>
  )
})

const RowNumber = ({ value }: { value: number }) => (
  <th scope="row" className={cn(cellLook, headLook, 'min-w-9 font-mono')}>
    {value}
  </th>
)
