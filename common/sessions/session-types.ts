import type { PermissionMode } from '../config/permission-modes'
import type { ThinkingLevel } from '../config/thinking-levels'
import type { MessageLane } from './message-lane'

/** The persistent part of a session. */
export interface SessionHeader {
  id: string
  workspaceRootPath: string
  /** The agent program's own conversation, used to resume. */
  sdkSessionId?: string
  /** The folder the agent program runs in and keeps its transcript for. */
  sdkCwd?: string
  createdAt: number
  lastUsedAt: number
  lastMessageAt?: number
  name?: string
  isFlagged?: boolean
  sessionStatus?: string
  labels?: string[]
  hidden?: boolean
  lastReadMessageId?: string
  hasUnread?: boolean
  enabledSourceSlugs?: string[]
  allowedSkillSlugs?: string[]
  permissionMode?: PermissionMode
  previousPermissionMode?: PermissionMode
  workingDirectory?: string
  model?: string
  llmConnection?: string
  connectionLocked?: boolean
  thinkingLevel?: ThinkingLevel
  /** The partner the session belongs to. */
  businessWorkspaceCode?: string
  agentId?: string
  appToolsetRevision?: string
  appToolsetStale?: boolean
  appToolsetStaleReason?: string
  appToolsetStaleAt?: string
  systemPromptAppend?: string
  systemPromptPreset?: string
  source?: 'local' | 'dingtalk'
  channelMeta?: Record<string, unknown>
  sharedUrl?: string
  sharedId?: string
  pendingPlanExecution?: PendingPlanExecution
  isArchived?: boolean
  archivedAt?: number
  branchFromMessageId?: string
  branchFromSessionId?: string
  branchFromSdkSessionId?: string
  branchFromSdkCwd?: string
  branchFromSdkTurnId?: string
  transferredSessionSummary?: string
  transferredSessionSummaryApplied?: boolean
  triggeredBy?: { automationName?: string; event?: string; timestamp: number }
}

export interface PendingPlanExecution {
  planPath: string
  draftInputSnapshot?: string
  awaitingCompaction: boolean
  executionDispatched?: boolean
}

export interface TokenUsage {
  inputTokens: number
  outputTokens: number
  totalTokens: number
  contextTokens: number
  costUsd: number
  contextWindow?: number
  cacheReadTokens?: number
  cacheCreationTokens?: number
}

export type MessageRole =
  'user' | 'assistant' | 'tool' | 'plan' | 'auth-request' | 'error' | 'info' | 'status' | 'warning'

/** A file a user message brought along, as the transcript keeps it. */
export interface StoredAttachment {
  id: string
  type: string
  name: string
  mimeType: string
  size: number
  originalSize?: number
  storedPath: string
  thumbnailPath?: string
  thumbnailBase64?: string
  markdownPath?: string
  resizedBase64?: string
  [field: string]: unknown
}

interface MessageFields {
  id: string
  content: string
  timestamp: number
  lane?: MessageLane
  turnId?: string
  parentToolUseId?: string
  /** Assistant text between tool calls. */
  isIntermediate?: boolean
  attachments?: StoredAttachment[]
  badges?: unknown[]
  isQueued?: boolean
  annotations?: unknown[]
  redactedThinking?: string
  toolName?: string
  toolUseId?: string
  toolInput?: Record<string, unknown>
  toolIntent?: string
  toolDisplayName?: string
  toolDisplayMeta?: Record<string, unknown>
  toolResult?: string
  toolStructuredContent?: unknown
  toolStatus?: 'executing' | 'completed' | 'error'
  isError?: boolean
  errorCode?: string
  errorTitle?: string
  errorDetails?: string[]
  errorOriginal?: string
  errorCanRetry?: boolean
  statusType?: string
  planPath?: string
  authRequestId?: string
  authRequestType?: string
  authSourceSlug?: string
  authSourceName?: string
  authStatus?: string
  authError?: string
  authEmail?: string
  authWorkspace?: string
  authCredentialMode?: string
  authLabels?: Record<string, string>
  authDescription?: string
  authHint?: string
  authHeaderName?: string
  authHeaderNames?: string[]
  authSourceUrl?: string
  authPasswordRequired?: boolean
}

/** One entry of a transcript. */
export interface SessionMessage extends MessageFields {
  role: MessageRole
  /** Only in memory, never stored. */
  isStreaming?: boolean
  /** Only in memory, never stored. */
  isPending?: boolean
}

/** The stored form of a message: the role is called `type`. */
export interface StoredMessage extends Partial<Omit<MessageFields, 'id'>> {
  id: string
  type: MessageRole
}

export interface StoredSession extends SessionHeader {
  messages: StoredMessage[]
  tokenUsage: TokenUsage
}

export interface SessionMetadata extends SessionHeader {
  messageCount: number
  tokenUsage: TokenUsage
  lastMessageRole?: string
  preview?: string
  lastFinalMessageId?: string
}

/** The plain copy of a session that pages and other services get. */
export interface Session extends SessionHeader {
  preview?: string
  lastMessageRole?: string
  tokenUsage?: TokenUsage
  messageCount?: number
  lastFinalMessageId?: string
  workspaceId: string
  workspaceName: string
  messages: SessionMessage[]
  isProcessing: boolean
  sessionFolderPath: string
  supportsBranching: boolean
}
