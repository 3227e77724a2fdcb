/*
 * Draws an app of the account as a card, and supplies the icon and the menu that the table view
 * uses as well. The pieces hold no state: they read the app's row and report clicks through the
 * actions handed in by the page. The source of an app decides its badge and whether the menu
 * offers editing or details.
 */
import { Ellipsis, Info, Pencil, Plus, Trash2 } from 'lucide-react'
import type { CloudAppRow } from '../../../common/cloud/apps'
import { isPictureAddress } from '../../shell/picture-address'
import { DEFAULT_APP_ICON_URL } from '../../shell/preset-icons'
import { Avatar, Badge, Card, IconButton, Menu, Tooltip } from '../../ui'

/**
 * What can be done with an app, supplied once by the page, so that cards and table behave alike.
 */
export interface AppActions {
  /** Whether some partner still lacks the app. */
  canEnable: (app: CloudAppRow) => boolean
  onEnable: (app: CloudAppRow) => void
  onEdit: (app: CloudAppRow) => void
  onViewDetail: (app: CloudAppRow) => void
  /**
   * Called straight from the menu, without a question here; whoever implements it has to ask
   * before deleting.
   */
  onDelete: (app: CloudAppRow) => void
}

interface AppProps {
  app: CloudAppRow
  actions: AppActions
}

/**
 * An icon that isn't a picture address is replaced by the default picture, so the src is never the
 * unusable text.
 */
export const ManagedAppIcon = ({ app, size }: { app: CloudAppRow; size?: number }) => (
  <Avatar name={app.name} src={isPictureAddress(app.icon) ? app.icon : DEFAULT_APP_ICON_URL} size={size} />
)

/**
 * Only source 0 leads to the editor; any other value, a missing one included, gets the details
 * entry instead.
 */
export const AppActionMenu = ({ app, actions }: AppProps) => (
  <Menu
    align="end"
    trigger={<IconButton label="应用设置" icon={<Ellipsis />} />}
    entries={[
      app.source === 0
        ? { label: '编辑应用', icon: <Pencil />, onSelect: () => actions.onEdit(app) }
        : { label: '查看应用详情', icon: <Info />, onSelect: () => actions.onViewDetail(app) },
      'separator',
      { label: '删除应用', icon: <Trash2 />, danger: true, onSelect: () => actions.onDelete(app) },
    ]}
  />
)

export function ManagedAppCard({ app, actions }: AppProps) {
  // Asked once, so that the button and the tooltip explaining why it is disabled can't disagree.
  const canEnable = actions.canEnable(app)
  return (
    <Card
      aria-label={app.name}
      picture={<ManagedAppIcon app={app} />}
      title={app.name}
      subtitle={<Badge tone={app.source === 1 ? 'brand' : 'grey'}>{app.source === 1 ? '应用商店' : '自建应用'}</Badge>}
      actions={<AppActionMenu app={app} actions={actions} />}
      description={app.description || '暂无应用描述'}
      footer={
        <>
          <span className="text-muted-foreground text-xs">
            已赋能的数字伙伴 <span className="font-medium text-foreground">{app.relationWkpList?.length ?? 0} 个</span>
          </span>
          {/* A disabled button hears no pointer, so the reason hangs on what is around it. */}
          <Tooltip content={canEnable ? undefined : '已无可赋能的数字伙伴'}>
            <span className="flex">
              <IconButton
                label="赋能"
                variant="plain"
                icon={<Plus />}
                disabled={!canEnable}
                onClick={() => actions.onEnable(app)}
                className="disabled:pointer-events-none"
              />
            </span>
          </Tooltip>
        </>
      }
    />
  )
}
