/*
 * Draws permission rows as a table of access, kind, pattern and comment. The columns are constant
 * and each row's place in the list is added to serve as its key.
 */
import { Badge, type DataColumn, DataTable } from '../../ui'
import { CodeLine } from '../controls'
import type { PermissionsTableRow } from './permission-rows'

const TYPE_NAMES = { bash: 'Bash', mcp: 'MCP', api: 'API', tool: '工具' }

/**
 * The pattern column has no width of its own, unlike the other three.
 */
const COLUMNS: DataColumn<PermissionsTableRow>[] = [
  {
    key: 'access',
    title: '访问',
    width: 68,
    render: ({ access }) =>
      access === 'allowed' ? <Badge tone="success">允许</Badge> : <Badge tone="danger">阻止</Badge>,
  },
  { key: 'type', title: '类型', width: 60, render: ({ type }) => <span>{TYPE_NAMES[type]}</span> },
  { key: 'pattern', title: '模式', render: ({ pattern }) => <CodeLine>{pattern}</CodeLine> },
  {
    key: 'comment',
    title: '说明',
    width: 200,
    // A null comment shows a dash and sets no `title`, so hovering over the dash brings up
    // nothing.
    render: ({ comment }) => (
      <span title={comment ?? undefined} className="block truncate text-muted-foreground">
        {comment ?? '—'}
      </span>
    ),
  },
]

/**
 * Keys follow position, so a row's key changes when rules are inserted before it.
 */
export const PermissionsDataTable = ({ label, rows }: { label: string; rows: readonly PermissionsTableRow[] }) => (
  <DataTable
    label={label}
    className="max-h-90 shadow-card"
    columns={COLUMNS}
    // Nothing forbids the same rule twice.
    rows={rows.map((row, place) => ({ ...row, place }))}
    rowKey={({ place }) => String(place)}
  />
)
