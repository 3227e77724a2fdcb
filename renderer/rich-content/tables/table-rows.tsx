import type { ReactNode } from 'react'
import { COLUMN_WIDTH, type TableSpan } from './use-table-window'

/** Stands for rows that are not drawn. */
const Gap = ({ height }: { height: number }) =>
  height > 0 && (
    <tr aria-hidden>
      <td className="border-0 p-0" style={{ height }} />
    </tr>
  )

interface TableRowsProps {
  /** Which rows are drawn. */
  span: TableSpan
  /** Cells that take part in the widths of the columns, and are not seen. */
  widest?: ReactNode
  children: ReactNode
}

export const TableRows = ({ span, widest, children }: TableRowsProps) => (
  <tbody>
    {widest && (
      <tr aria-hidden className="collapse">
        {widest}
      </tr>
    )}
    <Gap height={span.before} />
    {children}
    <Gap height={span.behind} />
  </tbody>
)

const ColumnGap = ({ width }: { width: number }) =>
  width > 0 && <td aria-hidden className="border-0 p-0" style={{ minWidth: width }} />

/** The cells of a row that are drawn, between the space of those that are not. */
export const InSpan = ({ span, children }: { span: TableSpan; children: ReactNode }) => (
  <>
    <ColumnGap width={span.before} />
    {children}
    <ColumnGap width={span.behind} />
  </>
)

/** For the cells of a table that doesn't draw all its columns: none may change the place of the others. */
export const fixedWidth = {
  minWidth: COLUMN_WIDTH,
  maxWidth: COLUMN_WIDTH,
  overflow: 'hidden',
  textOverflow: 'ellipsis',
}
