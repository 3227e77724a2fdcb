import { ListTodo, MessagesSquare, SquarePen } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useNavigate } from 'react-router'
import { buildConversationHeaderView } from '../../conversation/model/header-view'
import { getLatestTodosFromTimeline } from '../../conversation/model/todos'
import { ConversationHeader } from '../../conversation/panel/conversation-header'
import { useAITaskStore } from '../../conversation/store/task-store'
import { aiBridge } from '../../shell/bridge/ai-bridge'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { buildWorkspaceChatPath } from '../../shell/paths'
import { usePageState } from '../../shell/stores/page-store'
import { IconButton, Popover } from '../../ui'
import { focusComposer } from '../composer/focus-composer'
import { buildAwaitingItems } from '../runs/awaiting-items'
import { RunPanel } from '../runs/run-panel'
import { buildTaskEntries, isUnseenResult } from '../runs/task-entries'
import { TaskListPopover } from '../runs/task-list-popover'
import { formatAttentionBadge } from '../runs/task-view-state'
import type { PartnerChat } from './state/partner-chat'
import { useTimeline } from './use-open-conversation'

/** Leads to the partner's conversations and says who one talks with. */
export const TopBar = ({ chat }: { chat: PartnerChat }) => (
  <header className="flex h-12 shrink-0 items-center gap-1 px-3">
    <TaskList chat={chat} />
    <IconButton
      label="开始新任务"
      icon={<SquarePen />}
      tooltipSide="bottom"
      onClick={() => {
        chat.newConversation()
        focusComposer()
      }}
    />
    <span aria-hidden className="mx-2 h-4 w-px shrink-0 bg-border" />
    <Header chat={chat} />
    <RunButton chat={chat} />
  </header>
)

function TaskList({ chat }: { chat: PartnerChat }) {
  const [open, setOpen] = useState(false)
  const [attentionOnly, setAttentionOnly] = useState(false)
  const tasks = useAITaskStore(state => state.tasks)
  const activeId = useAITaskStore(({ currentTask }) => currentTask?.id)
  const marks = usePageState(chat.marks)
  const skillNames = usePageState(chat.skills, state => state.skillNameBySlug)
  const entries = useMemo(
    () => (open ? buildTaskEntries(tasks, marks, skillNames) : []),
    [open, tasks, marks, skillNames],
  )
  const badge = formatAttentionBadge(tasks.filter(task => isUnseenResult(task, marks)).length)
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
    const task = { id: '', sessionId: '', summary: '', prompt: '', status: 'completed' as const, tokenUsage }
    return buildConversationHeaderView({ task, agentName: context?.wkpName || chat.wkpCode })
  }, [context, tokenUsage, chat.wkpCode])
  return <ConversationHeader header={header} />
}

/** What waits for the user in any conversation, and the to-dos of this one. */
function RunButton({ chat }: { chat: PartnerChat }) {
  const [open, setOpen] = useState(false)
  const navigate = useNavigate()
  const permissions = useAITaskStore(state => state.permissionRequestBySessionId)
  const questions = useAITaskStore(state => state.userInputRequestsBySessionId)
  const count = Object.keys(permissions).length + Object.keys(questions).length

  const openSession = async (sessionId: string) => {
    setOpen(false)
    if (useAITaskStore.getState().tasks.some(task => task.sessionId === sessionId)) {
      return chat.openConversation(sessionId)
    }
    try {
      // Another partner asks.
      const task = await aiBridge.loadTaskById(sessionId, chat.wkpCode)
      if (task) await navigate(`${buildWorkspaceChatPath(task.wkpCode)}?sessionId=${encodeURIComponent(sessionId)}`)
    } catch (error) {
      appToast.error(failureText(error, '打开任务失败'))
    }
  }

  return (
    <span className="relative">
      <Popover
        open={open}
        onOpenChange={setOpen}
        label="运行"
        align="end"
        width={320}
        className="max-h-[60vh] overflow-y-auto p-2"
        trigger={<IconButton label="运行" tooltip="待处理与待办" icon={<ListTodo />} tooltipSide="bottom" />}
      >
        <OpenRunPanel chat={chat} onOpenSession={openSession} />
      </Popover>
      {count > 0 && (
        <span role="status" className={`${BADGE_LOOK} pointer-events-none bg-warning`}>
          {count}
          <span className="sr-only">个问题等待处理</span>
        </span>
      )}
    </span>
  )
}

function OpenRunPanel({ chat, onOpenSession }: { chat: PartnerChat; onOpenSession: (sessionId: string) => void }) {
  const items = useTimeline(chat)
  const interrupted = useAITaskStore(({ currentTask }) => currentTask?.status === 'interrupted')
  const permissions = useAITaskStore(state => state.permissionRequestBySessionId)
  const questions = useAITaskStore(state => state.userInputRequestsBySessionId)
  const tasks = useAITaskStore(state => state.tasks)
  const skillNames = usePageState(chat.skills, state => state.skillNameBySlug)
  return (
    <RunPanel
      awaiting={buildAwaitingItems(permissions, questions, tasks, skillNames)}
      todos={getLatestTodosFromTimeline(items, { interrupted })}
      onOpenSession={onOpenSession}
    />
  )
}
