/*
 * Draws two lists from what it is given: questions that wait for the user, possibly from several
 * conversations, and the to-dos of the open one. It keeps no state. A click on a waiting row
 * reports its session to the owner, while the to-dos are for reading alone. An empty list gets a
 * line of its own, and a further hint appears when both are empty.
 */
import { CircleCheck, CircleDashed, ListTodo, LoaderCircle, MessageSquareText, ShieldCheck } from 'lucide-react'
import type { ReactNode } from 'react'
import type { TodoEntry } from '../../conversation/model/timeline-types'
import { cn, EllipsisText } from '../../ui'
import type { RunAwaitingItem } from './awaiting-items'

export interface RunPanelProps {
  /**
   * Shown in the order given. Two items of the same session must differ in kind, since both
   * together make the row key.
   */
  awaiting: readonly RunAwaitingItem[]
  /** The list that the agent of the open conversation keeps. */
  todos: readonly TodoEntry[]
  /**
   * Gets the session of the clicked question, which need not be the open one.
   */
  onOpenSession: (sessionId: string) => void
}

/** What waits for the user, and what the agent still has to do. */
export const RunPanel = ({ awaiting, todos, onOpenSession }: RunPanelProps) => (
  <div className="flex flex-col gap-4">
    <section aria-label="需要处理">
      <SectionHeader icon={<ShieldCheck />} title="需要处理" count={awaiting.length} />
      {awaiting.length === 0 && <Muted>暂无待处理事项</Muted>}
      {awaiting.map(item => (
        <AwaitingRow key={`${item.sessionId}:${item.kind}`} item={item} onOpen={() => onOpenSession(item.sessionId)} />
      ))}
    </section>
    <section aria-label="待办">
      <SectionHeader icon={<ListTodo />} title="待办" />
      {todos.length === 0 && <Muted>当前任务暂无待办</Muted>}
      <ul>
        {todos.map((todo, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two to-dos may say the same.
          <TodoRow key={`${place}:${todo.content}`} todo={todo} />
        ))}
      </ul>
    </section>
    {awaiting.length + todos.length === 0 && (
      <p className="text-balance px-2 pb-1 text-center text-muted-foreground text-xs">
        任务运行时，待处理事项与待办会显示在这里
      </p>
    )}
  </div>
)

/**
 * Zero shows no number, which is why the to-do section can leave the count out. The count is also
 * the key of its span: going from 1 to 2 mounts a new one, so the zoom plays again.
 */
const SectionHeader = ({ icon, title, count = 0 }: { icon: ReactNode; title: string; count?: number }) => (
  <h3 className="flex h-7 items-center gap-2 px-2 font-medium [&>svg]:size-4 [&>svg]:text-muted-foreground">
    {icon}
    {title}
    {count > 0 && (
      <span
        key={count}
        className="zoom-in-60 min-w-4.5 animate-in rounded-full bg-brand px-1 text-center text-brand-foreground text-xs tabular-nums duration-200"
      >
        {count}
      </span>
    )}
  </h3>
)

const Muted = ({ children }: { children: string }) => <p className="px-2 py-1 text-muted-foreground">{children}</p>

/**
 * The whole row is one button, because answering happens in the conversation and not here.
 */
function AwaitingRow({ item, onOpen }: { item: RunAwaitingItem; onOpen: () => void }) {
  const isPermission = item.kind === 'permission'
  const Sign = isPermission ? ShieldCheck : MessageSquareText
  // Stands before the description, or alone without one: a permission described as 'Bash' reads
  // '等待授权：Bash', and one without description '等待授权'.
  const what = isPermission ? '等待授权' : '等待输入'
  return (
    <button
      type="button"
      onClick={onOpen}
      className="fade-in-0 slide-in-from-bottom-1 flex w-full animate-in items-start gap-2 rounded-md px-2 py-1.5 text-left transition-colors duration-200 hover:bg-hover active:bg-pressed"
    >
      <Sign className="mt-0.5 size-4 shrink-0 text-warning" />
      <span className="min-w-0 flex-1">
        <EllipsisText>{item.description ? `${what}：${item.description}` : what}</EllipsisText>
        <EllipsisText className="text-muted-foreground text-xs">{item.title}</EllipsisText>
      </span>
    </button>
  )
}

/**
 * The active form is used only while the to-do is in progress; if it is missing or empty, the
 * content stands in. The row key is made of place and content, so a new status changes the row in
 * place, while a new text mounts it again and fades it in.
 */
const TodoRow = ({ todo: { content, status, activeForm } }: { todo: TodoEntry }) => (
  <li className="fade-in-0 slide-in-from-bottom-1 flex animate-in items-start gap-2 px-2 py-1 duration-200">
    <TodoStatusIcon status={status} />
    <span className={cn('min-w-0 flex-1', status === 'completed' && 'text-muted-foreground line-through')}>
      {(status === 'in_progress' && activeForm) || content}
    </span>
  </li>
)

/**
 * The labels put the status into words for screen readers, which cannot see shape or colour.
 */
function TodoStatusIcon({ status }: Pick<TodoEntry, 'status'>) {
  const look = 'mt-0.5 size-4 shrink-0'
  if (status === 'completed') return <CircleCheck aria-label="已完成" className={cn(look, 'text-success')} />
  if (status === 'in_progress')
    return <LoaderCircle aria-label="进行中" className={cn(look, 'animate-spin text-brand')} />
  // Whatever is neither completed nor in progress counts as not begun, so a status unknown here
  // still gets an icon.
  return <CircleDashed aria-label="未开始" className={cn(look, 'text-muted-foreground')} />
}
