/*
 * Draws the account's apps as a table, the counterpart of the card view. The columns only read the
 * row; the buttons at its end go through the same actions and menu as the cards, so both views
 * offer the same operations.
 */
import type { ReactNode } from 'react'
import type { CloudAppRow } from '../../../common/cloud/apps'
import { Badge, Button, type DataColumn, DataTable, EllipsisText } from '../../ui'
import { AppActionMenu, type AppActions, ManagedAppIcon } from './managed-app-card'

/**
 * Kept outside the component, so the columns are the same array on every render.
 */
const COLUMNS: DataColumn<CloudAppRow>[] = [
  {
    key: 'name',
    title: '应用名称',
    // The min-w-0 lets the text column shrink below its content; a flex child wouldn't do so by
    // itself, and long names would push the cell wide instead of being cut.
    render: app => (
      <div className="flex items-center gap-3 py-2">
        <ManagedAppIcon app={app} size={32} />
        <div className="min-w-0">
          <EllipsisText className="font-medium">{app.name}</EllipsisText>
          <EllipsisText className="text-muted-foreground text-xs">{app.description || '-'}</EllipsisText>
        </div>
      </div>
    ),
  },
  { key: 'version', title: '版本', width: 90, render: app => app.version || '-' },
  {
    key: 'partners',
    title: '已赋能的数字伙伴',
    width: 240,
    // Covers two cases with one dash: a missing list gives undefined, an empty one joins to an
    // empty string.
    render: app => app.relationWkpList?.map(({ wkpName }) => wkpName).join('、 ') || '-',
  },
  {
    key: 'source',
    title: '来源',
    width: 100,
    render: ({ source }) => <Badge tone={source === 1 ? 'brand' : 'grey'}>{source === 1 ? '应用商店' : '自建'}</Badge>,
  },
]

export const ManagedAppTable = ({
  apps,
  actions,
  footer,
}: {
  apps: CloudAppRow[]
  actions: AppActions
  /**
   * The page passes the list's end here, which loads further rows or states the count.
   */
  footer: ReactNode
}) => (
  <DataTable
    label="我的应用"
    columns={COLUMNS}
    rows={apps}
    rowKey={app => app.code}
    footer={footer}
    actionsWidth={120}
    rowActions={app => (
      <>
        <Button size="sm" className="mr-1" disabled={!actions.canEnable(app)} onClick={() => actions.onEnable(app)}>
          赋能
        </Button>
        <AppActionMenu app={app} actions={actions} />
      </>
    )}
  />
)
