import type { ReactNode } from 'react'

/** Stands for rows that are not drawn. */
const Gap = ({ height }: { height: number }) =>
  height > 0 && (
    <tr aria-hidden>
      <td className="border-0 p-0" style={{ height }} />
    </tr>
  )

interface TableRowsProps {
  /** How high the rows are that are missing on both sides. */
  above: number
  below: number
  /** Cells that take part in the widths of the columns, and are not seen. */
  widest?: ReactNode
  children: ReactNode
}

export const TableRows = ({ above, below, widest, children }: TableRowsProps) => (
  <tbody>
    {widest && (
      <tr aria-hidden className="collapse">
        {widest}
      </tr>
    )}
    <Gap height={above} />
    {children}
    <Gap height={below} />
  </tbody>
)
