/*
 * Offers a table's rows as Markdown or CSV for the clipboard, or as an XLSX download. It works on
 * the columns and rows it is handed, in their order, and knows nothing of a view's sorting.
 */
import { Check, ChevronDown, Copy, Download, FileText } from 'lucide-react'
import { t } from '../../shell/i18n'
import { IconButton, Menu } from '../../ui'
import { useCopy } from '../overlays/header/use-copy'
import type { TableColumn, TableRow } from './cell-values'
import { tableToCsv, tableToMarkdown } from './export-text'
import { tableToXlsx } from './workbook'

export interface TableExportDropdownProps {
  columns: readonly TableColumn[]
  rows: readonly TableRow[]
  filename: string
}

/** Takes a whole table elsewhere: as text, or as a workbook. */
export function TableExportDropdown({ columns, rows, filename }: TableExportDropdownProps) {
  // Each format has a copy state of its own, so the tick appears only beside the one that was
  // copied.
  const markdown = useCopy()
  const csv = useCopy()
  const icon = ({ copied }: typeof csv) => (copied ? <Check className="text-success!" /> : <FileText />)
  return (
    <Menu
      align="end"
      trigger={
        <IconButton
          label={t('table.exportTable')}
          icon={
            <>
              <Copy />
              <ChevronDown className="size-3!" />
            </>
          }
          className="w-auto gap-0.5 px-1.5 [&_svg]:size-3.5"
        />
      }
      entries={[
        {
          label: t('table.copyAsMarkdown'),
          icon: icon(markdown),
          // The text is made on the click and not while rendering, since a long table would
          // otherwise be written out twice on each render.
          onSelect: () => void markdown.copy(tableToMarkdown(columns, rows)),
        },
        {
          label: t('table.copyAsCsv'),
          icon: icon(csv),
          onSelect: () => void csv.copy(tableToCsv(columns, rows)),
        },
        {
          label: t('table.downloadAsXlsx'),
          icon: <Download />,
          // The filename matters for this entry alone; the copied texts carry no name.
          onSelect: () => tableToXlsx(columns, rows, filename),
        },
      ]}
    />
  )
}
