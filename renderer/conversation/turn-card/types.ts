import type { MessageAnnotation } from '../../../common/sessions/message-annotation'
import type { ToolDisplayMeta } from '../../../common/sessions/session-types'

/** One thing that the agent did in a turn, as the turn card lists it. */
export interface TurnActivity {
  /** Unique within the turn. */
  id: string
  /** "intermediate" is what the agent said between two steps. */
  type: 'thinking' | 'intermediate' | 'status' | 'tool' | 'plan'
  status: 'pending' | 'running' | 'backgrounded' | 'completed' | 'error'
  /** As the agent called the tool; for everything else a label. */
  toolName?: string
  toolUseId?: string
  /** In the order in which the agent wrote it. */
  toolInput?: Record<string, unknown>
  /** What was thought or said, or a summary of the tool's result. */
  content?: string
  /** What the call is for, in one line. */
  intent?: string
  /** A title that differs from the tool's name. */
  displayName?: string
  toolDisplayMeta?: ToolDisplayMeta
  /** Milliseconds since the epoch. */
  timestamp: number
  /** The tool call, such as that of a subagent, that this belongs to. */
  parentId?: string
  /** How many calls enclose this one, 10 at most. */
  depth: number
  /** The provider withheld the thinking. */
  redacted?: boolean
  messageId?: string
  /** Those of a plan. */
  annotations?: MessageAnnotation[]
  error?: string
  taskId?: string
  shellId?: string
  elapsedSeconds?: number
}

/** The answer or plan with which a turn ends. */
export interface TurnResponse {
  /** Markdown */
  text: string
  /** Its last text is still being written. */
  isStreaming: boolean
  /** When the text that is being written began; milliseconds since the epoch. */
  streamStartTime?: number
  isPlan: boolean
  messageId?: string
  timestamp?: number | string
  annotations?: MessageAnnotation[]
}
