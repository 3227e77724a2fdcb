/*
 * Draws one agent run as a button in a single row: its name, a status dot with a word for the
 * state, and the input it was given. It keeps no state of its own; a click hands the run's id to
 * the caller, and without a handler the button is disabled.
 */
import type { AgentRunStatus } from '../../../common/partners/runnable-agent'
import { StatusDot, type StatusDotProps } from '../../ui'
import type { AgentRunView } from '../model/timeline-types'

/**
 * The dot's status, then the words beside it. Being a full Record, it fails to compile when a run
 * status has no entry. Submitted and completed share one dot and differ only in their words.
 */
const STATUS: Record<AgentRunStatus, [StatusDotProps['status'], string]> = {
  queued: ['waiting', '排队中'],
  running: ['running', '运行中'],
  submitted: ['succeeded', '已提交'],
  completed: ['succeeded', '已完成'],
  failed: ['failed', '失败'],
  cancelled: ['stopped', '已取消'],
}

export interface AgentRunTrackerProps {
  run: AgentRunView
  /** What it was started with, in one line. */
  input?: string
  onClick?: (runId: string) => void
}

/** One run of an agent in the conversation: the way to its details. */
export function AgentRunTracker({ run, input, onClick }: AgentRunTrackerProps) {
  const [status, words] = STATUS[run.status]
  return (
    <button
      type="button"
      disabled={!onClick}
      onClick={() => onClick?.(run.id)}
      className="flex h-8 w-full min-w-0 items-center gap-3 rounded-md border px-3 text-left text-sm transition-colors enabled:active:bg-pressed enabled:hover:bg-hover"
    >
      <span className="max-w-[40%] shrink-0 truncate font-medium">{run.name}</span>
      <StatusDot status={status} className="shrink-0 text-muted-foreground text-xs">
        {words}
      </StatusDot>
      <span className="min-w-0 flex-1 truncate text-muted-foreground text-xs">{input}</span>
    </button>
  )
}
