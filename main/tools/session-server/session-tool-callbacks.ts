import type { FilePermissionMode, PermissionMode } from '../../../common/config/permission-modes'
import type { AppliedOutput } from '../../../common/content/views'
import type { FileResourceRef } from '../../../common/knowledge/file-resources'
import type { AuthRequest, UserInputRequest, UserInputResponse } from '../../../common/sessions/session-requests'
import { createLogger } from '../../logging/debug-logger'

/** One completion without tools, beside the conversation. */
export interface CallLlmRequest {
  prompt: string
  systemPrompt?: string
  maxTokens?: number
  temperature?: number
  /** JSON Schema of the answer. */
  outputSchema?: Record<string, unknown>
}

/** A session that the agent starts beside its own. Fields left out come from the calling session. */
export interface SpawnSessionRequest {
  prompt: string
  name?: string
  llmConnection?: string
  model?: string
  enabledSourceSlugs?: string[]
  permissionMode?: PermissionMode
  labels?: string[]
  workingDirectory?: string
  attachments?: SessionAttachment[]
}

/** A file on disk that goes along with a message. */
export interface SessionAttachment {
  path: string
  name?: string
}

export interface SpawnSessionResult {
  sessionId: string
  name: string
  status: 'started'
  connection?: string
  model?: string
}

/** What a session can be started with. */
export interface SpawnSessionHelp {
  connections: {
    slug: string
    name: string
    isDefault: boolean
    providerType: string
    models: string[]
    defaultModel?: string
  }[]
  /** `enabled` means that the source's tools were found in this session. */
  sources: { slug: string; name: string; type: string; enabled: boolean }[]
  defaults: { defaultConnection: string | null; permissionMode: PermissionMode }
}

/** A session as its agent, or one beside it, sees it. */
export interface SessionInfo {
  id: string
  /** The session's name, or its id. */
  name: string
  labels: string[]
  status: string
  permissionMode: PermissionMode
  /** 0 when unknown. */
  createdAt: number
  workingDirectory?: string
  llmConnection?: string
  model?: string
  /** Whether the session has a live agent. */
  isActive: boolean
}

export interface SessionListOptions {
  status?: string
  label?: string
  /** A part of the name. */
  search?: string
  sortBy?: 'recent' | 'name' | 'status'
  limit?: number
  offset?: number
}

export interface SessionListPage {
  /** How many sessions the filters let through. */
  total: number
  returned: number
  sessions: Pick<SessionInfo, 'id' | 'name' | 'labels' | 'status' | 'createdAt'>[]
}

export interface FileResourceTextQuery {
  resourceId: string
  expectedRevision: string
  query: 'text_head'
  maxResultBytes?: number
}

type MaybePromise<T> = T | Promise<T>

/**
 * The way from a session's tools to the session's owners. The agent backend registers the first four members,
 * the session manager merges in the rest. An absent session id means the session itself.
 */
export interface SessionScopedToolCallbacks {
  /** The call stays open until its turn is interrupted, or the model would go on. */
  onPlanSubmitted?: (planPath: string) => Promise<void> | void
  onAuthRequest?: (request: AuthRequest) => void
  queryFn?: (request: CallLlmRequest) => Promise<{ text: string }>
  spawnSessionFn?: (
    input: Partial<SpawnSessionRequest> & { help?: boolean },
  ) => Promise<SpawnSessionHelp | SpawnSessionResult>

  requestUserInputFn?: (request: UserInputRequest) => Promise<UserInputResponse>
  setSessionLabelsFn?: (sessionId: string | undefined, labels: string[]) => MaybePromise<void>
  setSessionStatusFn?: (sessionId: string | undefined, status: string) => MaybePromise<void>
  /** Null for a session that the workspace doesn't have. */
  getSessionInfoFn?: (sessionId?: string) => MaybePromise<SessionInfo | null>
  listSessionsFn?: (options: SessionListOptions) => MaybePromise<SessionListPage>
  /** Labels may be given by id or by name. */
  resolveLabelsFn?: (labels: string[]) => { resolved: string[]; unknown: string[]; available: string[] }
  resolveStatusFn?: (status: string) => { resolved?: string | null; available: string[] }
  /** Ends when the message is delivered, which for an idle session means after its turn. */
  sendAgentMessageFn?: (targetSessionId: string, text: string, attachments?: SessionAttachment[]) => Promise<void>

  fileResourceListFn?: () => MaybePromise<FileResourceRef[]>
  fileResourceInspectFn?: (input: { resourceId: string }) => MaybePromise<unknown>
  fileResourceQueryNativeTextFn?: (query: FileResourceTextQuery) => MaybePromise<unknown>
  /** Takes over every file below the staging folder. */
  applyExecutionOutputsFn?: (operation: { operationId: string; stagingOutputsPath: string }) => Promise<AppliedOutput[]>

  getExecutionPermissionStateFn?: () => { permissionMode: PermissionMode; filePermissionMode: FilePermissionMode }
  writeExecutionAuditFn?: (event: string, details: Record<string, unknown>) => void
  browserPaneFns?: Record<string, unknown>
}

const log = createLogger('session-scoped-tools')
const callbacksBySession = new Map<string, SessionScopedToolCallbacks>()

/** Replaces what was registered for the session. */
export function registerSessionScopedToolCallbacks(sessionId: string, callbacks: SessionScopedToolCallbacks): void {
  callbacksBySession.set(sessionId, callbacks)
  log.debug(`Registered callbacks for session ${sessionId}`)
}

export function mergeSessionScopedToolCallbacks(sessionId: string, callbacks: SessionScopedToolCallbacks): void {
  callbacksBySession.set(sessionId, { ...callbacksBySession.get(sessionId), ...callbacks })
  log.debug(`Merged callbacks for session ${sessionId}`)
}

export function unregisterSessionScopedToolCallbacks(sessionId: string): void {
  callbacksBySession.delete(sessionId)
  log.debug(`Unregistered callbacks for session ${sessionId}`)
}

export const getSessionScopedToolCallbacks = (sessionId: string): SessionScopedToolCallbacks | undefined =>
  callbacksBySession.get(sessionId)
