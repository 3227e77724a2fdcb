import type { PermissionMode } from '../config/permission-modes'
import type { SecurityAuditEvent } from '../config/permissions'
import type { MessageAnnotation } from './message-annotation'
import type { MessageLane } from './message-lane'
import type { Notice } from './notices'
import type { AuthRequest, PermissionRequest, UserInputRequest } from './session-requests'
import type { SessionMessage, TokenUsage, ToolDisplayMeta } from './session-types'
import type { TypedError } from './typed-error'

/** Whom a push of the session manager concerns. Every window receives every push; the target only tells. */
export type PushTarget = { to: 'all' } | { to: 'workspace'; workspaceId: string }

interface StreamOrigin {
  /** The model response that the text or tool call belongs to. */
  turnId?: string
  /** The subagent's tool call, for what happens inside a subagent. */
  parentToolUseId?: string
}

/** How the work that a tool call started in the background stands. */
export interface ToolReceipt {
  taskId: string
  toolUseId?: string
  status: 'running' | 'completed' | 'failed' | 'cancelled'
  appCode?: string
  appName?: string
  summary?: string
}

/** A change of the permission mode, as it was recorded. */
export interface PermissionModeChange {
  permissionMode: PermissionMode
  modeVersion: number
  changedBy: string
  /** ISO-8601 */
  changedAt: string
  previousPermissionMode?: PermissionMode
  transitionDisplay?: string
}

type Nothing = Record<never, never>

/** What each event carries besides its type and the session's id. */
interface SessionEventFields {
  /** With `startsOver` the delta replaces the text so far. */
  text_delta: StreamOrigin & { delta: string; startsOver?: true; isIntermediate?: boolean; lane?: MessageLane }
  thinking_delta: StreamOrigin & { delta: string }
  /** The whole text of its block, whatever deltas came before. */
  text_complete: StreamOrigin & {
    text: string
    isIntermediate?: boolean
    lane: MessageLane
    timestamp: number
    messageId: string
  }
  thinking_complete: StreamOrigin & { text: string; redacted?: boolean; timestamp: number; messageId: string }
  /** Comes a second time when the tool's input was not known the first time. */
  tool_start: StreamOrigin & {
    toolName: string
    toolUseId: string
    toolInput: Record<string, unknown>
    toolIntent?: string
    toolDisplayName?: string
    toolDisplayMeta?: ToolDisplayMeta
    timestamp: number
  }
  tool_result: StreamOrigin & {
    toolUseId: string
    toolName: string
    result: string
    structuredContent?: unknown
    isError?: boolean
    timestamp?: number
  }
  tool_receipt: ToolReceipt & { timestamp: number }
  status: { message: Notice; statusType?: 'compacting' }
  /** With a `statusType` it takes the place of the status before it. */
  info: {
    message: Notice
    statusType?: 'compaction_complete' | 'sources_connected'
    timestamp?: number
    level?: string
  }
  error: { error: string; timestamp?: number }
  typed_error: {
    error: Pick<TypedError, 'code' | 'title' | 'message' | 'actions' | 'canRetry' | 'details' | 'originalError'>
    timestamp?: number
  }
  usage_update: { tokenUsage: Pick<TokenUsage, 'inputTokens' | 'contextWindow'> }
  source_activated: { sourceSlug: string; originalMessage: string }
  task_backgrounded: { toolUseId: string; taskId: string; turnId?: string; intent?: string }
  task_progress: { toolUseId: string; elapsedSeconds: number; turnId?: string }
  task_completed: { taskId: string; status: string; outputFile?: string; summary?: string; turnId?: string }
  shell_backgrounded: { toolUseId: string; shellId: string; turnId?: string; intent?: string; command?: string }
  shell_killed: { shellId: string }
  /** The session is idle: nothing runs and nothing waits. With `isHandOff` the turn goes on once the user has acted. */
  complete: { tokenUsage?: TokenUsage; hasUnread?: boolean; clientTurnId?: string; isHandOff?: true }
  /** `queuedMessages` are the texts that the model never got; `withdrawnIds` has their ids, the page's own too. */
  interrupted: { message?: SessionMessage; queuedMessages?: string[]; withdrawnIds?: string[] }
  user_message: {
    message: SessionMessage
    status: 'accepted' | 'queued' | 'processing'
    /** The page's own id of the message, until it learns the real one. */
    optimisticMessageId?: string
  }

  permission_request: { request: PermissionRequest }
  permission_mode_changed: PermissionModeChange
  security_audit: { event: SecurityAuditEvent }
  plan_submitted: { message: SessionMessage }
  auth_request: { message: SessionMessage; request: AuthRequest }
  auth_completed: { requestId: string; success: boolean; cancelled?: boolean; error?: string }
  user_input_request: { request: UserInputRequest }
  user_input_resolved: { requestId: string; cancelled?: boolean }

  session_created: Nothing
  session_deleted: Nothing
  session_archived: Nothing
  session_unarchived: Nothing
  session_flagged: Nothing
  session_unflagged: Nothing
  session_status_changed: { sessionStatus: string }
  title_generated: { title: string }
  title_regenerating: { isRegenerating: boolean }
  /** Something takes a while that is no turn, such as sharing. */
  async_operation: { isOngoing: boolean }
  session_shared: { sharedUrl: string }
  session_unshared: Nothing
  labels_changed: { labels: string[] }
  sources_changed: { enabledSourceSlugs: string[] }
  connection_changed: { connectionSlug: string; supportsBranching: boolean }
  /** Null follows the connection's default model. */
  session_model_changed: { model: string | null }
  working_directory_changed: { workingDirectory: string }
  working_directory_error: { error: string }
  message_annotations_updated: { messageId: string; annotations: MessageAnnotation[] }
  app_toolset_stale: { appToolsetRevision?: string; appToolsetStaleReason: string; appToolsetStaleAt: string }
}

export type SessionEventType = keyof SessionEventFields

/** An event before its session is named. */
export type SessionEventBody = {
  [Type in SessionEventType]: { type: Type } & SessionEventFields[Type]
}[SessionEventType]

/** Everything that the pages and the observers in the main process learn of a session, on "session:event". */
export type SessionEvent = SessionEventBody & { sessionId: string }

export type SessionEventOf<Type extends SessionEventType> = Extract<SessionEvent, { type: Type }>

/** How many sessions have an answer that the user hasn't seen. Every workspace has its entry. */
export interface UnreadSummary {
  totalUnreadSessions: number
  byWorkspace: Record<string, number>
  hasUnreadByWorkspace: Record<string, boolean>
}
