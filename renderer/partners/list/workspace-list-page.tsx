/*
 * Shows the user's partners as a searchable grid and joins the ways to add one: the market, a ZIP
 * package and the dialog. The partners come from the shared `workSpaceStore`; the page's own
 * `PartnersStore` adds loading state, card details and deletions. The list passes through three
 * steps: deleted partners are taken out, the search narrows it, and the rest is drawn in portions.
 * Placeholder and error appear only while there is no partner to show, so a reload leaves the
 * cards in place.
 */
import { ChevronDown, FileArchive, Plus, Store, UsersRound } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { appToast } from '../../shell/feedback/toast'
import { useUnfinishedInstall } from '../../shell/partner-creation/use-unfinished-install'
import type { WorkspaceChatAction } from '../../shell/paths'
import { usePageState } from '../../shell/stores/page-store'
import { workSpaceStore } from '../../shell/stores/workspace-store'
import { Button, CardGrid, EmptyState, Menu, PageHeader, SearchField } from '../../ui'
import { EditWorkspaceModal } from '../edit/edit-workspace-modal'
import { LazyImportDialog } from '../import/lazy-import-dialog'
import { TemplateImport } from '../import/template-import'
import { usePortions } from '../use-portions'
import { PartnerCard, PartnerCardSkeleton } from './partner-card'
import { PartnersStore } from './partners-store'
import { usePartnerDialog } from './use-partner-dialog'

/** Drawing hundreds of cards would hold up the first ones. */
const DRAWN_AT_ONCE = 24

export interface WorkspaceListPageProps {
  /** The user came to choose a partner for it. */
  pendingConversationAction?: WorkspaceChatAction
  /**
   * With `replace` the opened partner takes this page's place in the history.
   */
  onOpenWorkspace: (wkpCode: string, options?: { replace: boolean }) => void
  onOpenWorkspaceManage: (wkpCode: string) => void
  /** Leads to the market of partners. */
  onRecruit: () => void
}

export function WorkspaceListPage({
  pendingConversationAction,
  onOpenWorkspace,
  onOpenWorkspaceManage,
  onRecruit,
}: WorkspaceListPageProps) {
  // The initializer makes one store for as long as the page is mounted; a store made on each draw
  // would lose the details already loaded.
  const [store] = useState(() => new PartnersStore())
  // `start` returns the function that stops the store, which thus serves as the effect's cleanup.
  useEffect(() => store.start(), [store])
  const loading = usePageState(store, ({ loading }) => loading)
  const error = usePageState(store, ({ error }) => error)
  const deleted = usePageState(store, ({ deleted }) => deleted)
  const listed = usePageState(workSpaceStore, ({ workspaceItems }) => workspaceItems)
  // The shared list may still name a partner that was just deleted, so it is filtered here.
  const partners = listed.filter(({ wkpCode }) => !deleted.has(wkpCode))
  const [search, setSearch] = useState('')
  // Trimmed and in lower case, so " Shop " finds "my shop". An empty search is part of every name
  // and lets all partners through.
  const wanted = search.trim().toLowerCase()
  const shown = partners.filter(({ wkpName }) => wkpName.toLowerCase().includes(wanted))

  // The search runs before the portions are cut, so it also finds partners whose cards are not
  // drawn yet.
  const { drawn, more } = usePortions(shown, DRAWN_AT_ONCE)
  const [templateImport] = useState(() => new TemplateImport())
  const inspecting = usePageState(templateImport, state => state.inspecting)
  useUnfinishedInstall(templateImport.goOn)

  // Without a pending action the user stays on the list after a creation; with one, the new
  // partner is the obvious choice and opens at once.
  const { dialog, openCreateModal, openEditWorkspaceModal } = usePartnerDialog(wkpCode => {
    if (pendingConversationAction) onOpenWorkspace(wkpCode)
  })

  // A ref, because the mark must outlast draws and need not cause one. Without it the toast would
  // come again after every draw.
  const isActionHandled = useRef(false)
  // Runs after each draw, as `partners` is a new array every time and a dependency on it would
  // hold nothing back.
  useEffect(() => {
    const [first] = partners
    // Waits for loading to end, because a list kept from earlier may lack partners: one shown now
    // could be two in a moment, and the wrong one would open. With no partner the action stays
    // unhandled and is looked at again after the next draw.
    if (!pendingConversationAction || loading || isActionHandled.current || !first) return
    // Set before acting, since opening or the toast may itself lead to another draw.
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
            <Menu
              align="end"
              trigger={
                <Button loading={inspecting} disabled={inspecting}>
                  添加
                  <ChevronDown />
                </Button>
              }
              entries={[
                { label: '从商店招募', icon: <Store />, onSelect: onRecruit },
                { label: '从 ZIP 导入', icon: <FileArchive />, onSelect: templateImport.choosePackage },
              ]}
            />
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
              description="您可以从商店招募现成的伙伴，或直接新建一个自定义数字伙伴"
              action={
                <div className="flex gap-2">
                  <Button onClick={onRecruit}>从商店招募</Button>
                  <Button onClick={openCreateModal}>新建数字伙伴</Button>
                </div>
              }
            />
          )
        }
      >
        {drawn.map(partner => (
          <PartnerCard
            key={partner.wkpCode}
            partner={partner}
            store={store}
            onOpen={onOpenWorkspace}
            onEdit={openEditWorkspaceModal}
            onManage={onOpenWorkspaceManage}
          />
        ))}
      </CardGrid>
      {more}
      <LazyImportDialog templateImport={templateImport} onImported={onOpenWorkspaceManage} />
      <EditWorkspaceModal {...dialog} />
    </div>
  )
}
