import { Plus, UsersRound } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { appToast } from '../../shell/feedback/toast'
import type { WorkspaceChatAction } from '../../shell/paths'
import { usePageState } from '../../shell/stores/page-store'
import { workSpaceStore } from '../../shell/stores/workspace-store'
import { Button, CardGrid, EmptyState, LoadMore, PageHeader, SearchField } from '../../ui'
import { EditWorkspaceModal } from '../edit/edit-workspace-modal'
import { PartnerCard, PartnerCardSkeleton } from './partner-card'
import { PartnersStore } from './partners-store'
import { usePartnerDialog } from './use-partner-dialog'

/** Drawing hundreds of cards would hold up the first ones. */
const DRAWN_AT_ONCE = 24

export interface WorkspaceListPageProps {
  /** The user came to choose a partner for it. */
  pendingConversationAction?: WorkspaceChatAction
  onOpenWorkspace: (wkpCode: string, options?: { replace: boolean }) => void
}

export function WorkspaceListPage({ pendingConversationAction, onOpenWorkspace }: WorkspaceListPageProps) {
  const [store] = useState(() => new PartnersStore())
  useEffect(() => store.start(), [store])
  const loading = usePageState(store, ({ loading }) => loading)
  const error = usePageState(store, ({ error }) => error)
  const deleted = usePageState(store, ({ deleted }) => deleted)
  const listed = usePageState(workSpaceStore, ({ workspaceItems }) => workspaceItems)
  const partners = listed.filter(({ wkpCode }) => !deleted.has(wkpCode))
  const [search, setSearch] = useState('')
  const wanted = search.trim().toLowerCase()
  const shown = partners.filter(({ wkpName }) => wkpName.toLowerCase().includes(wanted))

  const [limit, setLimit] = useState(DRAWN_AT_ONCE)

  const { dialog, openCreateModal, openEditWorkspaceModal } = usePartnerDialog(wkpCode => {
    if (pendingConversationAction) onOpenWorkspace(wkpCode)
  })

  const isActionHandled = useRef(false)
  useEffect(() => {
    const [first] = partners
    if (!pendingConversationAction || loading || isActionHandled.current || !first) return
    isActionHandled.current = true
    // The way back must not lead here again, where the only partner would open once more.
    if (partners.length === 1) onOpenWorkspace(first.wkpCode, { replace: true })
    else appToast.info(`请选择要${pendingConversationAction === 'create-agent' ? '创建' : '修改'}智能体的数字伙伴`)
  })

  return (
    <div className="px-6 pb-6">
      <PageHeader
        title="数字伙伴"
        className="sticky top-0 z-10 bg-background py-5"
        actions={
          <>
            <SearchField className="w-60" placeholder="搜索数字伙伴名称" value={search} onValueChange={setSearch} />
            <Button variant="primary" icon={<Plus />} onClick={openCreateModal}>
              创建
            </Button>
          </>
        }
      />
      <CardGrid
        label="数字伙伴"
        minWidth={290}
        loading={loading && partners.length === 0}
        placeholder={<PartnerCardSkeleton />}
        error={partners.length === 0 && error}
        onRetry={store.loadWorkspaces}
        empty={
          wanted ? (
            <EmptyState
              title="未找到匹配的数字伙伴"
              description={`没有找到包含 "${search}" 的数字伙伴，请尝试更换关键词`}
            />
          ) : (
            <EmptyState
              picture={<UsersRound />}
              title="暂无数字伙伴"
              description="您可以直接新建一个自定义数字伙伴"
              action={<Button onClick={openCreateModal}>新建数字伙伴</Button>}
            />
          )
        }
      >
        {shown.slice(0, limit).map(partner => (
          <PartnerCard
            key={partner.wkpCode}
            partner={partner}
            store={store}
            onOpen={onOpenWorkspace}
            onEdit={openEditWorkspaceModal}
          />
        ))}
      </CardGrid>
      {/* The key makes each new end of the list watched anew: a large window shows several portions. */}
      {limit < shown.length && (
        <LoadMore key={limit} hasMore loading={false} onLoad={() => setLimit(current => current + DRAWN_AT_ONCE)} />
      )}
      <EditWorkspaceModal {...dialog} />
    </div>
  )
}
