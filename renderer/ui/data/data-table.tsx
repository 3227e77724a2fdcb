import type { ReactNode } from 'react'
import { cn } from '../cn'
import { ErrorNote } from '../page/error-note'
import { LateNote } from '../page/late-note'
import { Skeleton } from '../page/skeleton'
import { EllipsisText } from './ellipsis-text'
import { openUnlessHandled } from './open-unless-handled'

export interface DataColumn<R> {
  key: string
  title: ReactNode
  /** A text is cut where it is too long; anything else is drawn as it is. */
  render: (row: R) => ReactNode
  /** In pixels. Columns without a width share what is left. */
  width?: number
  align?: 'start' | 'end'
}

export interface DataTableProps<R> {
  label: string
  columns: readonly DataColumn<R>[]
  rows: readonly R[]
  rowKey: (row: R) => string
  /** Small controls at the end of the row. */
  rowActions?: (row: R) => ReactNode
  actionsWidth?: number
  onRowOpen?: (row: R) => void
  isRowSelected?: (row: R) => boolean
  loading?: boolean
  error?: ReactNode
  onRetry?: () => void
  empty?: ReactNode
  /** Below the last row, inside what scrolls: a `LoadMore`. */
  footer?: ReactNode
  className?: string
}

const cellLook = 'border-b px-3 first:pl-4 last:pr-4'

export function DataTable<R>({
  label,
  columns,
  rows,
  rowKey,
  rowActions,
  actionsWidth = 96,
  onRowOpen,
  isRowSelected,
  loading = false,
  error,
  onRetry,
  empty,
  footer,
  className,
}: DataTableProps<R>) {
  const waits = loading && rows.length === 0
  const width = columns.reduce((sum, column) => sum + (column.width ?? 140), rowActions ? actionsWidth : 0)
  return (
    <div className={cn('min-h-0 overflow-auto rounded-lg border bg-background', className)}>
      <table
        aria-label={label}
        aria-busy={loading || undefined}
        className="w-full table-fixed border-separate border-spacing-0 text-sm"
        style={{ minWidth: width }}
      >
        <thead>
          <tr>
            {columns.map(column => (
              <th
                key={column.key}
                scope="col"
                style={{ width: column.width }}
                className={cn(
                  cellLook,
                  'sticky top-0 z-1 h-9 bg-background text-left font-medium text-muted-foreground text-xs',
                  column.align === 'end' && 'text-right',
                )}
              >
                {column.title}
              </th>
            ))}
            {rowActions && (
              <th
                scope="col"
                style={{ width: actionsWidth }}
                className={cn(
                  cellLook,
                  'sticky top-0 z-1 h-9 bg-background text-right font-medium text-muted-foreground text-xs',
                )}
              >
                操作
              </th>
            )}
          </tr>
        </thead>
        <tbody>
          {waits
            ? SKELETON_WIDTHS.map(share => (
                <tr key={share} aria-hidden className="group">
                  {[...columns, ...(rowActions ? [{ key: 'actions' }] : [])].map((column, place) => (
                    <td key={column.key} className={cn(cellLook, 'h-11 group-last:border-b-0')}>
                      <Skeleton className={cn('h-3.5', place === 0 ? share : 'max-w-20')} />
                    </td>
                  ))}
                </tr>
              ))
            : rows.map(row => (
                <tr
                  key={rowKey(row)}
                  onClick={onRowOpen && (event => openUnlessHandled(event, () => onRowOpen(row)))}
                  aria-current={isRowSelected?.(row) || undefined}
                  className="group transition-colors hover:bg-foreground-3 aria-[current]:bg-brand/6"
                >
                  {columns.map((column, place) => (
                    <td
                      key={column.key}
                      className={cn(
                        cellLook,
                        'h-11 group-last:border-b-0',
                        column.align === 'end' && 'text-right tabular-nums',
                      )}
                    >
                      <Cell onOpen={place === 0 && onRowOpen ? () => onRowOpen(row) : undefined}>
                        {column.render(row)}
                      </Cell>
                    </td>
                  ))}
                  {rowActions && (
                    <td className={cn(cellLook, 'h-11 group-last:border-b-0')}>
                      <div className="-mr-1.5 flex items-center justify-end gap-0.5">{rowActions(row)}</div>
                    </td>
                  )}
                </tr>
              ))}
        </tbody>
      </table>
      {waits && <LateNote className="px-4 py-3">服务响应较慢，还在加载{label}…</LateNote>}
      {!loading &&
        rows.length === 0 &&
        (error ? (
          <ErrorNote onRetry={onRetry} className="m-4">
            {error}
          </ErrorNote>
        ) : (
          empty
        ))}
      {rows.length > 0 && footer}
    </div>
  )
}

const SKELETON_WIDTHS = ['w-4/5', 'w-3/5', 'w-11/12', 'w-2/3', 'w-3/4', 'w-1/2']

function Cell({ onOpen, children }: { onOpen?: () => void; children: ReactNode }) {
  const content =
    typeof children === 'string' || typeof children === 'number' ? <EllipsisText>{children}</EllipsisText> : children
  if (!onOpen) return content
  return (
    <button type="button" onClick={onOpen} className="block max-w-full rounded-sm text-left font-medium">
      {content}
    </button>
  )
}
