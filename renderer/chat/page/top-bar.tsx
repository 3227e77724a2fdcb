/*
 * Draws the strip above a partner's conversation: the task list with its badge, a new
 * conversation, the header, partner management and the sidebar toggle. The bar keeps no state and
 * hands the chat down; the parts that show changing data subscribe to it themselves, to the shared
 * task store or to the page stores of the chat. Clicks go back the same way, as calls on the chat,
 * the task store or the previews, and the subscriptions then bring the new state into view.
 */
import { LayoutGrid, MessagesSquare, PanelRight, SquarePen } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useNavigate } from 'react-router'
import { buildConversationHeaderView } from '../../conversation/model/header-view'
import { ConversationHeader } from '../../conversation/panel/conversation-header'
import { useAITaskStore } from '../../conversation/store/task-store'
import { buildWorkspaceManagePath } from '../../shell/paths'
import { usePageState } from '../../shell/stores/page-store'
import { IconButton } from '../../ui'
import { focusComposer } from '../composer/focus-composer'
import { buildTaskEntries, isUnseenResult } from '../runs/task-entries'
import { TaskListPopover } from '../runs/task-list-popover'
import { formatAttentionBadge } from '../runs/task-view-state'
import type { PartnerChat } from './state/partner-chat'

/** Leads to the partner's conversations and says who one talks with. */
export const TopBar = ({ chat }: { chat: PartnerChat }) => (
  <header className="flex h-12 shrink-0 items-center gap-1 px-3">
    <TaskList chat={chat} />
    <IconButton
      label="开始新任务"
      icon={<SquarePen />}
      tooltipSide="bottom"
      onClick={() => {
        // The conversation is changed before the focus moves, so that the user can type the first
        // message at once.
        chat.newConversation()
        focusComposer()
      }}
    />
    <span aria-hidden className="mx-2 h-4 w-px shrink-0 bg-border" />
    <Header chat={chat} />
    {chat.wkpCode && <ManageButton wkpCode={chat.wkpCode} />}
    <SidebarToggle chat={chat} />
  </header>
)

/**
 * The popover and the badge share the two states here: the badge opens the same list, narrowed to
 * what is new.
 */
function TaskList({ chat }: { chat: PartnerChat }) {
  const [open, setOpen] = useState(false)
  const [attentionOnly, setAttentionOnly] = useState(false)
  const tasks = useAITaskStore(state => state.tasks)
  const activeId = useAITaskStore(({ currentTask }) => currentTask?.id)
  const marks = usePageState(chat.marks)
  const skillNames = usePageState(chat.skills, state => state.skillNameBySlug)
  // A closed list gets an empty array, so changes of tasks or marks sort nothing while nobody
  // looks. Opening is a dependency and builds the entries from the current state.
  const entries = useMemo(
    () => (open ? buildTaskEntries(tasks, marks, skillNames) : []),
    [open, tasks, marks, skillNames],
  )
  // Counted from the tasks and not from the entries, which are empty while the list is closed.
  const badge = formatAttentionBadge(tasks.filter(task => isUnseenResult(task, marks)).length)
  // Opening by the trigger resets the filter to everything, by the badge to new results. Closing
  // leaves the filter alone, since the next opening sets it anyway.
  const show = (next: boolean, onlyNew = false) => {
    if (next) setAttentionOnly(onlyNew)
    setOpen(next)
  }
  return (
    <span className="relative">
      <TaskListPopover
        open={open}
        onOpenChange={next => show(next)}
        entries={entries}
        activeId={activeId}
        attentionOnly={attentionOnly}
        onAttentionOnlyChange={setAttentionOnly}
        onSelect={chat.openConversation}
        onDelete={id => void useAITaskStore.getState().deleteTask(id)}
        onNew={chat.newConversation}
        trigger={<IconButton label="任务列表" icon={<MessagesSquare />} tooltipSide="bottom" />}
      />
      {badge && (
        <button type="button" aria-label={`${badge} 条新结果`} onClick={() => show(true, true)} className={BADGE_LOOK}>
          {badge}
        </button>
      )}
    </span>
  )
}

const BADGE_LOOK =
  'absolute -top-1.5 -right-2 flex h-3.5 min-w-3.5 items-center justify-center rounded-full border-2 border-background bg-brand box-content px-0.5 font-medium text-[10px] text-brand-foreground leading-none tabular-nums'

function Header({ chat }: { chat: PartnerChat }) {
  const context = usePageState(chat.partner, state => state.context)
  const tokenUsage = useAITaskStore(({ currentTask }) => currentTask?.tokenUsage)
  const header = useMemo(() => {
    // The view builder takes a whole task, but the token usage is the one live value here. With
    // the rest fixed, new messages or another status in the open conversation do not make the memo
    // compute again.
    const task = { id: '', sessionId: '', summary: '', prompt: '', status: 'completed' as const, tokenUsage }
    // The code of the partner stands in while the context is missing or has an empty name.
    return buildConversationHeaderView({ task, agentName: context?.wkpName || chat.wkpCode })
  }, [context, tokenUsage, chat.wkpCode])
  return <ConversationHeader header={header} />
}

function ManageButton({ wkpCode }: { wkpCode: string }) {
  const navigate = useNavigate()
  return (
    <IconButton
      label="数字伙伴管理"
      icon={<LayoutGrid />}
      tooltipSide="bottom"
      onClick={() => navigate(buildWorkspaceManagePath(wkpCode))}
    />
  )
}

/**
 * Both the pressed look and the tooltip follow the store, so they stay right when something else
 * opens or closes the sidebar.
 */
function SidebarToggle({ chat: { previews } }: { chat: PartnerChat }) {
  const open = usePageState(previews, state => state.isSidebarOpen)
  return (
    <IconButton
      label="右侧栏"
      tooltip={open ? '收起侧边栏' : '展开侧边栏'}
      icon={<PanelRight />}
      tooltipSide="bottom"
      pressed={open}
      onClick={() => previews.setSidebarOpen(!open)}
    />
  )
}
