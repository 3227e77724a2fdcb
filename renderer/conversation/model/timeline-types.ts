import type { AgentRun } from '../../../common/partners/runnable-agent'
import type { AITaskMessage } from '../../shell/bridge/task-records'

export type TimelineItemKind =
  | 'user'
  /** The partner's answer. */
  | 'assistant'
  | 'plan'
  /** What is said between two steps. */
  | 'reasoning'
  /** The model's thinking. */
  | 'thought'
  | 'system'
  | 'tool'
  | 'agent-run'
  /** Why a turn could not go on. */
  | 'error'

/** One message, tool call or agent run of a conversation. The same object comes again until something in it changes. */
export interface ConversationTimelineView
  extends Pick<
    AITaskMessage,
    | 'turnId'
    | 'parentToolUseId'
    | 'isIntermediate'
    | 'isPending'
    | 'streamState'
    | 'status'
    | 'reasoningLoading'
    | 'redactedThinking'
    | 'attachments'
    | 'planPath'
    | 'toolUseId'
    | 'toolName'
    | 'canonicalToolName'
    | 'toolInput'
    | 'toolIntent'
    | 'toolDisplayMeta'
  > {
  id: string
  kind: TimelineItemKind
  /** When it began, ISO-8601. */
  timestamp: string
  /** The same in milliseconds since the epoch. Within a turn it never goes back. */
  time: number
  /** For a tool its result; none while it runs and when it failed. */
  content?: string
  /** Of tools and agent runs. */
  title?: string
  /** Of tools and agent runs, in one line. */
  /** Why a tool call failed. */
  error?: string
  description?: string
  agentRun?: AgentRunView
}

export interface AgentRunView extends Omit<AgentRun, 'sessionId' | 'runnableAgentSlug'> {
  slug: string
  name: string
}

export type ToolPrefix = 'browser' | 'workspace' | 'task' | 'complete' | 'file' | 'shell' | 'search' | 'default'

/** Tool calls of one sort, with nothing else between them. */
export interface ToolGroupView {
  kind: 'tool_group'
  id: string
  prefix: ToolPrefix
  items: ConversationTimelineView[]
}

/** A step of the agent. Tool calls always stand in a group. */
export type TurnActivityView = ConversationTimelineView | ToolGroupView

export interface TodoEntry {
  content: string
  status: 'pending' | 'in_progress' | 'completed' | 'interrupted'
  /** Its wording while it is in progress. */
  activeForm?: string
}

/** What the user said, and all that came of it. The same object comes again until something in it changes. */
export interface ConversationTurnView {
  id: string
  /** Absent where the agent spoke first. */
  user?: ConversationTimelineView
  /** The steps, in order. */
  activities: TurnActivityView[]
  /** Answers and plans, in order. */
  responses: ConversationTimelineView[]
  /**
   * The text that is being written and, as far as one can tell, the answer. It stands in neither list above: it is a
   * step while it is too short to show, then the end of the response.
   */
  liveAnswer?: ConversationTimelineView
  errors: ConversationTimelineView[]
  /** The list that the agent wrote last. */
  todos: TodoEntry[]
  /** Ids by which a delivered file finds its turn. */
  artifactAnchorKeys: string[]
  /** Nothing more will come of it. */
  isArchived: boolean
  /** Archived, with a response. */
  isReview: boolean
  /** The user stopped it. */
  isInterrupted: boolean
}
