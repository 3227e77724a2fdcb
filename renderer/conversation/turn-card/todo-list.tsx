/*
 * Shows the agent's steps under a small heading, and nothing when there are none. Each step enters
 * with a delay of 0.03 more than the one above it, so the list fills from the top. What a row
 * looks like follows from the status of its step: it picks the icon, the strike-through and which
 * of two wordings is shown.
 */
import { Ban, Circle, CircleCheck } from 'lucide-react'
import { cn } from '../../ui'
import type { TodoEntry } from '../model/timeline-types'
import { Entering } from './fold'
import { ActivitySpinner } from './rows/activity-status-icon'
import { TEXTS } from './texts'

/** The steps that the agent has set itself. */
export const TodoList = ({ todos }: { todos: readonly TodoEntry[] }) =>
  todos.length > 0 && (
    <section aria-label={TEXTS.todoList} className="text-sm">
      <h4 className="mb-0.5 font-medium text-muted-foreground text-xs">{TEXTS.todoList}</h4>
      <ul>
        {todos.map((todo, index) => (
          // The agent writes the whole list anew each time; a step is known by its place in it.
          <li key={String(index)}>
            <Entering delay={index * 0.03}>
              <TodoRow todo={todo} />
            </Entering>
          </li>
        ))}
      </ul>
    </section>
  )

/**
 * A step in progress is worded by `activeForm`, and by `content` if that is missing or empty. An
 * interrupted step keeps its plain `content`: only a completed one is struck through.
 */
function TodoRow({ todo: { status, content, activeForm } }: { todo: TodoEntry }) {
  return (
    <div className={cn('flex h-6 items-center gap-2', status === 'completed' && 'text-muted-foreground line-through')}>
      <TodoStatusIcon status={status} />
      <span className="truncate">{(status === 'in_progress' && activeForm) || content}</span>
    </div>
  )
}

const TodoStatusIcon = ({ status }: Pick<TodoEntry, 'status'>) => (
  <span className="inline-flex size-3.5 shrink-0 items-center justify-center [&_svg]:size-3.5">{ICONS[status]}</span>
)

/**
 * The `Record` over the status type makes a new status fail to compile until it has an icon here.
 */
const ICONS: Record<TodoEntry['status'], React.ReactNode> = {
  pending: <Circle className="text-foreground-30" />,
  in_progress: <ActivitySpinner className="text-accent" />,
  completed: <CircleCheck className="text-accent" />,
  interrupted: <Ban className="text-foreground-30" />,
}
