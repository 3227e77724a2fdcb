import type { PermissionMode } from '../../../common/config/permission-modes'
import type { SecurityAuditEvent } from '../../../common/config/permissions'
import type { ThinkingLevel } from '../../../common/config/thinking-levels'
import type { SessionEventType, ToolReceipt } from '../../../common/sessions/session-events'
import type {
  CredentialAuthRequest,
  PermissionRequest,
  UserInputRequest,
} from '../../../common/sessions/session-requests'
import type {
  SessionHeader,
  StoredAttachment,
  TokenUsage,
  ToolDisplayMeta,
} from '../../../common/sessions/session-types'

export type AITaskStatus = 'running' | 'completed' | 'failed' | 'cancelled' | 'interrupted'

/** A conversation with a partner. Times are ISO-8601 texts. */
export interface AITask {
  /** The session's id. */
  id: string
  /** The same. */
  sessionId: string
  workspaceId: string
  wkpCode: string
  /** The same as `wkpCode`. */
  agentId: string
  /** The conversation's first request. */
  prompt: string
  /** Its title in lists. */
  summary: string
  status: AITaskStatus
  createdAt: string
  updatedAt: string
  /** In order of arrival; empty for an entry of a list. */
  messages: AITaskMessage[]
  browserSessionEnabled: boolean
  thinkingLevel?: ThinkingLevel
  model?: string
  permissionMode?: PermissionMode
  /** Where the agent works, when that is not the partner's folder. */
  workingDirectory?: string
  systemPromptAppend?: string
  systemPromptPreset?: string
  labels: string[]
  source: 'dingtalk' | 'local'
  triggeredBy?: SessionHeader['triggeredBy']
  tokenUsage?: TokenUsage
  securityAuditEvents?: SecurityAuditEvent[]
  /** A source waits for a credential, and the conversation with it. */
  authRequest?: CredentialAuthRequest
}

export type AITaskMessageType =
  | 'user'
  /** The answer. */
  | 'assistant'
  /** What is said between tool calls. */
  | 'reasoning'
  /** The model's thinking. */
  | 'thought'
  | 'tool'
  | 'error'
  | 'plan'
  | 'system'

export type StreamState = 'pending' | 'intermediate' | 'final'

export interface AITaskMessage {
  /** Stays the same while the message's text grows. */
  id: string
  type: AITaskMessageType
  /** For a tool its result, or its input as JSON while it runs. */
  content: string
  timestamp: string
  planPath?: string
  /** As it is shown. */
  toolName?: string
  /** As the agent called it. */
  canonicalToolName?: string
  toolUseId?: string
  toolInput?: Record<string, unknown>
  toolIntent?: string
  toolDisplayMeta?: ToolDisplayMeta
  /** The model response that it belongs to. */
  turnId?: string
  /** The subagent's tool call, for what happens inside a subagent. */
  parentToolUseId?: string
  isIntermediate?: boolean
  redactedThinking?: boolean
  /** Its text is still arriving. */
  isPending?: boolean
  streamState?: StreamState
  attachments?: StoredAttachment[]
  status?: 'loading' | 'success' | 'error' | 'abort'
  reasoningLoading?: boolean
  /** On a piece of streamed text: it replaces what came before. */
  startsOver?: boolean
}

/** A tool call that waits for the user's permission. A conversation can have several. */
export interface TaskPermissionRequest
  extends Pick<PermissionRequest, 'requestId' | 'toolName' | 'reason' | 'impact' | 'rememberForMinutes'> {
  /** The same as `requestId`. */
  id: string
  taskId: string
  type: 'tool'
  promptType?: PermissionRequest['type']
  question: string
  /** The command, path, tool or endpoint to approve. */
  filePath: string
  createdAt: string
}

/**
 * A change of a conversation. Fields that it leaves alone are absent. A request that is null clears the open one, so
 * tell the two apart with `in`.
 */
export interface AITaskUpdateEvent {
  taskId: string
  /** The same. */
  sessionId: string
  type: SessionEventType
  status?: AITaskStatus
  message?: AITaskMessage
  /** The messages that a stop took back, because the model had not got them yet. */
  withdrawnIds?: string[]
  toolReceipt?: ToolReceipt
  permissionRequest?: TaskPermissionRequest | null
  securityAuditEvent?: SecurityAuditEvent
  permissionMode?: PermissionMode
  userInputRequest?: UserInputRequest | null
  /** Which question is settled. Without it, all of the conversation are. */
  userInputResolved?: { requestId: string; cancelled?: boolean }
  authRequest?: CredentialAuthRequest | null
  /** Which credential request is settled. */
  authResolved?: { requestId: string }
  tokenUsage?: TokenUsage
  error?: string
  title?: string
}
