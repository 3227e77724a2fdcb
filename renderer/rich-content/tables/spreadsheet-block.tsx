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
import { TableRows } from './table-rows'
import { type TableSource, useTableSource } from './table-source'
import { useRowWindow, useWidestRow } from './use-row-window'
import { colIndexToLetter } from './workbook'

/** A table that looks like a worksheet. */
export const MarkdownSpreadsheetBlock = ({ code, className }: RichBlockProps) => (
  <BlockBoundary name="spreadsheet" code={code} language="json">
    <Spreadsheet code={code} className={className} />
  </BlockBoundary>
)

function Spreadsheet({ code, className }: RichBlockProps) {
  const { source, loading, error } = useTableSource(code, 'File does not contain valid spreadsheet data')
  const [isOpen, setOpen] = useState(false)
  if (!source) return <CodeBlock code={code} language="json" className={className} />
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

const ROW_HEIGHT = 28

function SheetGrid({ source: { columns, rows } }: { source: TableSource }) {
  const { tableRef, first, last, above, below } = useRowWindow(rows.length, ROW_HEIGHT)
  const widest = useWidestRow(columns, rows)
  return (
    <table ref={tableRef} aria-rowcount={rows.length + 2} className={gridLook}>
      <thead>
        <tr>
          <td className={cn(cellLook, headLook, 'sticky top-0 z-1 w-9 min-w-9')} />
          {columns.map((_, place) => (
            <th key={colIndexToLetter(place)} scope="col" className={cn(cellLook, headLook, 'sticky top-0 z-1')}>
              {colIndexToLetter(place)}
            </th>
          ))}
        </tr>
        <tr>
          <RowNumber value={1} />
          {columns.map(({ label, type }, place) => (
            <td
              key={colIndexToLetter(place)}
              className={cn(cellLook, 'font-semibold', isNumericType(type) && 'text-right')}
            >
              {label}
            </td>
          ))}
        </tr>
      </thead>
      <TableRows above={above} below={below} widest={widest && <SheetRow columns={columns} row={widest} number={0} />}>
        {rows.slice(first, last).map((row, index) => (
          <tr key={String(first + index)} aria-rowindex={first + index + 3}>
            <SheetRow columns={columns} row={row} number={first + index + 2} />
          </tr>
        ))}
      </TableRows>
    </table>
  )
}

interface SheetRowProps {
  columns: readonly TableColumn[]
  row: TableRow
  number: number
}

const SheetRow = memo(function SheetRow({ columns, row, number }: SheetRowProps) {
  return (
    <>
      <RowNumber value={number} />
      {columns.map((column, place) => {
        const value = cellValue(row, column)
        const isNumeric = isNumericType(column.type) || isNumericValue(value)
        return (
          <td
            key={colIndexToLetter(place)}
            className={cn(cellLook, isNumeric && 'text-right', column.type === 'formula' && 'text-info-text')}
          >
            {formatSheetCell(value, column.type, column.hasCents)}
          </td>
        )
      })}
    </>
  )
})

const RowNumber = ({ value }: { value: number }) => (
  <th scope="row" className={cn(cellLook, headLook, 'min-w-9 font-mono')}>
    {value}
  </th>
)
