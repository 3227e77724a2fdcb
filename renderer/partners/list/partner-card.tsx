/*
 * Draws one partner as a card and tells the list's store whether the card is near the visible
 * area. That report makes the store load the details, which come back through `extras` and fill
 * the activity and capability rows. Work that runs is put together from two sources: the previews
 * in the details and the app queue in `appExecutionStore`. Opening, editing and managing go to the
 * page, deleting goes to the store after a confirmation.
 */
import { Ellipsis, Pencil, Settings2, Trash2 } from 'lucide-react'
import { memo, useEffect, useRef } from 'react'
import { confirm } from '../../shell/feedback/confirm'
import { resolveWorkspaceIconUrl } from '../../shell/preset-icons'
import { appExecutionStore } from '../../shell/stores/app-execution-store'
import { usePageState } from '../../shell/stores/page-store'
import type { WorkspaceItem } from '../../shell/stores/workspace-store'
import { Avatar, Badge, Button, Card, cn, IconButton, Menu, Skeleton } from '../../ui'
import { PartnerActivity } from './partner-activity'
import { PartnerCapabilities } from './partner-capabilities'
import type { PartnersStore } from './partners-store'

export interface PartnerCardProps {
  partner: WorkspaceItem
  store: PartnersStore
  /**
   * These three callbacks must keep their identity between draws of the page. `memo` compares
   * props by identity, so a new function each time would draw all cards again.
   */
  onOpen: (wkpCode: string) => void
  onEdit: (partner: WorkspaceItem) => void
  onManage: (wkpCode: string) => void
}

/** Drawn again only when its own partner changes: a page has dozens of them. */
export const PartnerCard = memo(function PartnerCard({ partner, store, onOpen, onEdit, onManage }: PartnerCardProps) {
  const { wkpCode, wkpName, wkpIcon, remark } = partner
  const extras = usePageState(store, ({ extras }) => extras.get(wkpCode))
  const isDeleting = usePageState(store, ({ deleting }) => deleting.has(wkpCode))
  // Selects the running entry itself instead of the whole queue, so that a change in another
  // partner's queue gives the same result here.
  const appRun = usePageState(appExecutionStore, ({ queueMap }) =>
    queueMap.get(wkpCode)?.find(({ status }) => status === 'running'),
  )
  const card = useRef<HTMLElement>(null)
  // The 200px margin counts a card as in view shortly before it is scrolled there, so its details
  // can be asked for early. The cleanup reports the card as out of view, because a disconnected
  // observer says nothing more and the store would go on asking for a card that is gone.
  useEffect(() => {
    if (!card.current) return
    const watcher = new IntersectionObserver(([entry]) => store.setInView(wkpCode, entry?.isIntersecting ?? false), {
      scrollMargin: '200px',
    })
    watcher.observe(card.current)
    return () => {
      watcher.disconnect()
      store.setInView(wkpCode, false)
    }
  }, [store, wkpCode])
  const open = () => onOpen(wkpCode)
  // A copy, because the push below would otherwise change the array that the store's state holds.
  const running = [...(extras?.runningPreviews ?? [])]
  if (appRun) running.push({ id: appRun.id, title: appRun.appName || appRun.appCode })

  return (
    <Card
      ref={card}
      picture={<Avatar name={wkpName} src={resolveWorkspaceIconUrl(wkpIcon)} size={44} />}
      title={wkpName}
      description={remark || '这个数字伙伴还没有简介'}
      onOpen={open}
      className={cn(running.length > 0 && 'border-brand/35')}
      actions={
        <>
          {extras?.hasDingTalk && <Badge>钉钉</Badge>}
          <Menu
            align="end"
            trigger={
              <IconButton label={`${wkpName} 的更多操作`} tooltip="更多操作" icon={<Ellipsis />} loading={isDeleting} />
            }
            entries={[
              { label: '编辑', icon: <Pencil />, onSelect: () => onEdit(partner) },
              { label: '管理', icon: <Settings2 />, onSelect: () => onManage(wkpCode) },
              { label: '删除', icon: <Trash2 />, danger: true, onSelect: () => confirmDeleteWorkspace(store, partner) },
            ]}
          />
        </>
      }
      footer={
        <>
          <PartnerCapabilities apps={partner.appInstanceList} extras={extras} onSetUp={open} />
          <Button size="sm" onClick={open}>
            开始任务
          </Button>
        </>
      }
    >
      <PartnerActivity extras={extras} running={running} />
    </Card>
  )
})

const confirmDeleteWorkspace = (store: PartnersStore, partner: WorkspaceItem) =>
  void confirm({
    title: `删除数字伙伴「${partner.wkpName}」？`,
    description: '将先调用数字伙伴删除接口，成功后删除对应的本地工作区文件夹。',
    confirmLabel: '删除',
    intent: 'destructive',
    // The promise goes back to the dialog. It rejects with a text for the user if the partner has
    // no code or the cloud deletion fails.
    onConfirm: () => store.deletePartner(partner),
  })

/**
 * Without extras the activity row draws its own placeholder, so the row has the same height before
 * and after loading.
 */
export const PartnerCardSkeleton = () => (
  <Card
    picture={<Skeleton className="size-11 rounded-lg" />}
    title={<Skeleton className="w-28" />}
    footer={<Skeleton className="my-0.5 h-6 w-20" />}
  >
    <Skeleton className="mt-4 h-3.5" />
    <Skeleton className="mt-2 h-3.5 w-4/5" />
    <PartnerActivity extras={undefined} />
  </Card>
)
