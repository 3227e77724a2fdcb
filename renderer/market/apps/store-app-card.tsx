/*
 * Draws a store app as a card, and supplies its icon and acquire button to the details dialog too.
 * The button combines two sources: the workspace store, which knows what the account owns, and the
 * page's Acquisitions, which knows what is running or was acquired during this visit. A click goes
 * to Acquisitions, and its state change reaches every button that shares the object.
 */
import { Flame } from 'lucide-react'
import type { StoreAppSummary } from '../../../common/cloud/apps'
import { isPictureAddress } from '../../shell/picture-address'
import { showTime } from '../../shell/show-time'
import { usePageState } from '../../shell/stores/page-store'
import { workSpaceStore } from '../../shell/stores/workspace-store'
import { Avatar, Button, type ButtonProps, Card } from '../../ui'
import type { Acquisitions } from './acquire-app'

const ICON_COLORS = ['#18181b', '#27272a', '#3f3f46', '#52525b', '#71717a', '#a1a1aa']

/**
 * Reads the last two characters as a hex number and wraps it to the palette: a code ending in "1f"
 * gives 31, and 31 % 6 is 1, the second colour. The same code keeps its colour everywhere.
 * Characters that aren't hex give NaN and no colour, which leaves the brand background of the
 * class.
 */
const getIconColor = (appCode: string) => ICON_COLORS[Number.parseInt(appCode.slice(-2), 16) % ICON_COLORS.length]

export function StoreAppIcon({
  appCode,
  name,
  icon,
  size,
}: Pick<StoreAppSummary, 'appCode' | 'name' | 'icon'> & { size: number }) {
  if (isPictureAddress(icon)) return <Avatar name={name} src={icon} size={size} />
  // Without a picture, the first character of the name stands in. Spreading the string splits it
  // by code points, so an emoji isn't cut in half.
  return (
    <span
      aria-hidden
      style={{ width: size, height: size, fontSize: size * 0.42, background: getIconColor(appCode) }}
      className="flex shrink-0 items-center justify-center rounded-lg bg-brand font-medium text-white"
    >
      {[...name][0]}
    </span>
  )
}

export function AcquireButton({
  appCode,
  acquisitions,
  ...look
}: { appCode: string; acquisitions: Acquisitions } & ButtonProps) {
  // Keyed by app code within one shared object, so the card's button spins along with the one in
  // the dialog.
  const { running, acquired } = usePageState(acquisitions)
  const isOwned = usePageState(workSpaceStore, ({ appItems }) => appItems.some(({ code }) => code === appCode))
  // Either source is enough. The visit's own record covers the time until the workspace store,
  // which is only marked as outdated after a download, lists the app.
  const has = isOwned || acquired.has(appCode)
  return (
    <Button {...look} disabled={has} loading={running.has(appCode)} onClick={() => acquisitions.acquire(appCode)}>
      {has ? '已获取' : '获取'}
    </Button>
  )
}

/**
 * An app without a creater is shown as 官方, with 官 as its mark, and a missing download count as 0.
 */
export function StoreAppCard({
  app,
  acquisitions,
  onOpen,
}: {
  app: StoreAppSummary
  acquisitions: Acquisitions
  onOpen: () => void
}) {
  const created = showTime(app.createTime || Date.now(), 'yyyy/MM/dd')
  return (
    <Card
      aria-label={app.name}
      onOpen={onOpen}
      picture={<StoreAppIcon {...app} size={40} />}
      title={app.name}
      actions={<AcquireButton size="sm" className="mr-1.5" appCode={app.appCode} acquisitions={acquisitions} />}
      description={app.description ?? ''}
      footer={
        <div className="flex min-w-0 flex-1 items-center gap-3 text-muted-foreground text-xs tabular-nums">
          <span className="flex min-w-0 flex-1 items-center gap-1.5">
            <span
              aria-hidden
              className="flex size-4.5 shrink-0 items-center justify-center rounded-sm bg-foreground text-[10px] text-background"
            >
              {[...(app.creater || '官')][0]?.toUpperCase()}
            </span>
            <span className="truncate">{app.creater || '官方'}</span>
          </span>
          <span className="flex items-center gap-0.5">
            <Flame role="img" aria-label="获取次数" className="size-3.5" />
            {app.downloadCount ?? 0}
          </span>
          {created && <span>{created}</span>}
        </div>
      }
    />
  )
}
