import type { PermissionMode } from '../config/permission-modes'
import type { ThinkingLevel } from '../config/thinking-levels'
import type { MessageAnnotation } from './message-annotation'
import type { MessageLane } from './message-lane'
import type { AuthRequestType, CredentialAuthRequest } from './session-requests'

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
  /** What the session's creator adds to the partner's prompt, in every turn. */
  systemPromptAppendOverride?: string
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
  /** Not in the transcript yet: the agent is being asked about files that it didn't deliver. */
  withheldAnswer?: WithheldAnswer
}

export interface WithheldAnswer {
  text: string
  turnId?: string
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

/** A file that was looked at and can be attached to a message. */
export interface UploadDescriptor {
  id: string
  type: 'image' | 'pdf' | 'office' | 'video' | 'text'
  name: string
  mimeType: string
  size: number
  /** PNG, Base64; only for pictures. */
  thumbnailBase64?: string
}

/** A skill, source or other mention inside a user message, shown as a badge in place of its text. */
export interface ContentBadge {
  type?: string
  label?: string
  /** The mention as it stands in the message. */
  rawText?: string
  start?: number
  end?: number
  [field: string]: unknown
}

/** How a tool call is shown. */
export interface ToolDisplayMeta {
  displayName: string
  iconDataUrl?: string
  description?: string
  category: 'native' | 'source' | 'skill'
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
  badges?: ContentBadge[]
  /** Waits for its turn. Such messages stand at the end of the transcript. */
  isQueued?: boolean
  /** What a waiting message goes out with, also when that is after a restart. */
  sendOptions?: SendMessageOptions
  annotations?: MessageAnnotation[]
  redactedThinking?: boolean
  toolName?: string
  toolUseId?: string
  toolInput?: Record<string, unknown>
  toolIntent?: string
  toolDisplayName?: string
  toolDisplayMeta?: ToolDisplayMeta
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
  authRequestType?: AuthRequestType
  authSourceSlug?: string
  authSourceName?: string
  authStatus?: 'pending' | 'completed' | 'cancelled' | 'failed'
  authError?: string
  authEmail?: string
  authWorkspace?: string
  authCredentialMode?: CredentialAuthRequest['mode']
  authLabels?: CredentialAuthRequest['labels']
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

/** A session in a list. */
export interface ListedSession extends SessionMetadata {
  isProcessing: boolean
}

export interface ListedSessionsPage {
  items: ListedSession[]
  /** Where the next page starts; null after the last one. */
  nextCursor: { lastUsedAt: number; id: string } | null
}

/** What a new session starts with. Everything left out follows the workspace. */
export interface CreateSessionOptions
  extends Partial<
    Pick<
      SessionHeader,
      | 'name'
      | 'permissionMode'
      | 'hidden'
      | 'sessionStatus'
      | 'labels'
      | 'isFlagged'
      | 'triggeredBy'
      | 'llmConnection'
      | 'businessWorkspaceCode'
      | 'agentId'
      | 'systemPromptAppend'
      | 'systemPromptAppendOverride'
      | 'systemPromptPreset'
      | 'enabledSourceSlugs'
      | 'allowedSkillSlugs'
      | 'source'
      | 'channelMeta'
    >
  > {
  /** "none", "user_default" for the workspace's own, or a folder. */
  workingDirectory?: string
  /** "fast" and "default" stand for the default model of the connection. */
  model?: string
  /** With `branchFromMessageId`: the new session goes on from this message of another one. */
  branchFromSessionId?: string
  branchFromMessageId?: string
}

/** What a message brings along besides its text and files. */
export interface SendMessageOptions {
  /** A message of the program itself: the user doesn't see it. */
  internal?: boolean
  badges?: ContentBadge[]
  /** The page's own id of the message; the `user_message` event repeats it. */
  optimisticMessageId?: string
  /** The sources that these skills require are switched on first. */
  skillSlugs?: string[]
  /** These sources are switched on for the turn, whatever the partner's role lists. */
  requiredSources?: string[]
  /** Waits for a running turn: it neither joins that nor cuts it off. */
  needsOwnTurn?: boolean
  /** For an internal message: sending ends with its turn, also when it is queued, and never if the queue is dropped. */
  waitsForAnswer?: boolean
  /** Official tools that the user chose for this one turn. */
  selectedOfficialToolSlugs?: string[]
  localKnowledgeFirst?: boolean
  /** Offers the tools that change the session's labels and status, whatever the message says. */
  allowSessionMetadataMutators?: boolean
}
