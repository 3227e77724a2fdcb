/*
 * Turns the JSON of a fence into a table card whose rows can be sorted and grouped, with a larger
 * copy in an overlay. What useTableSource reports decides between plain code, a note while a data
 * file is read or after it failed, and the card itself. The card holds a single view, which feeds
 * its own grid and controls and those of the overlay, so a sorting chosen in one place shows in
 * the other.
 */
import { useState } from 'react'
import { t } from '../../shell/i18n'
import { BlockBoundary } from '../blocks/block-boundary'
import type { RichBlockProps } from '../blocks/rich-block'
import { CodeBlock } from '../markdown/code-block'
import { DataGrid } from './data-grid'
import { DataTableOverlay } from './data-table-overlay'
import { FullscreenButton, quietAction, TableCard, TableFileNote } from './table-card'
import { TableControls } from './table-controls'
import { TableExportDropdown } from './table-export-dropdown'
import { type TableSource, useTableSource } from './table-source'
import { useTableView } from './use-table-view'

/** A table that can be sorted, grouped and taken elsewhere. */
export const MarkdownDatatableBlock = ({ code, className }: RichBlockProps) => (
  <BlockBoundary name="datatable" code={code} language="json">
    <Datatable code={code} className={className} />
  </BlockBoundary>
)

function Datatable({ code, className }: RichBlockProps) {
  const { source, tooLarge, loading, error } = useTableSource(code, 'File does not contain valid datatable data')
  // There is no source for a fence that is still being written or too large. A table whose file is
  // loading or has failed does have one, without rows, so its title can be read below.
  if (!source) return <CodeBlock code={code} language="json" tooLarge={tooLarge} className={className} />
  const title = source.textOf('title') || t('datatable.defaultTitle')
  if (loading || error) return <TableFileNote title={title} error={error} className={className} />
  return <DatatableCard title={title} source={source} className={className} />
}

interface DatatableCardProps {
  title: string
  source: TableSource
  className?: string
}

function DatatableCard({ title, source: { columns, rows }, className }: DatatableCardProps) {
  // The hooks stand in this component because Datatable returns early, and a hook after such a
  // return would not run on each render.
  const view = useTableView(columns, rows)
  const [isOpen, setOpen] = useState(false)
  // The row count and the export take the rows of the source, not those of the view, so grouping
  // and sorting leave both as they are.
  return (
    <TableCard
      title={title}
      className={className}
      actions={
        <>
          <TableControls view={view} className={quietAction} />
          <FullscreenButton onClick={() => setOpen(true)} className={view.isActive ? undefined : quietAction} />
        </>
      }
    >
      <DataGrid view={view} />
      <DataTableOverlay
        isOpen={isOpen}
        onClose={() => setOpen(false)}
        title={title}
        subtitle={t('datatable.rowCount', { count: rows.length })}
        headerActions={
          <>
            <TableControls view={view} />
            <TableExportDropdown columns={columns} rows={rows} filename={title} />
          </>
        }
      >
        <DataGrid view={view} />
      </DataTableOverlay>
    </TableCard>
  )
}
