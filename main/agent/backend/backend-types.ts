import type { BackendAuthType } from '../../../common/config/llm-connection'
import type { FilePermissionMode, PermissionMode } from '../../../common/config/permission-modes'
import type { SecurityAuditEvent, TrustedDirectory } from '../../../common/config/permissions'
import type { Workspace } from '../../../common/config/stored-config'
import type { ThinkingLevel } from '../../../common/config/thinking-levels'
import type {
  FileResourceOperation,
  FileResourceRef,
  NativeFileInput,
  NativeFileInputIssue,
} from '../../../common/knowledge/file-resources'
import type { Notice } from '../../../common/sessions/notices'
import type { ApprovalScope, AuthRequest, PermissionRequest } from '../../../common/sessions/session-requests'
import type { SessionHeader } from '../../../common/sessions/session-types'
import type { LoadedSource } from '../../../common/sources/source-types'
import type { ToolDescription } from '../../../platform/agent-sdk/in-process-server'
import type { HookMap, McpServerConfig, SdkMessage } from '../../../platform/agent-sdk/types'
import type { ProviderCallTraceContext } from '../../../platform/journal/trace-context'
import type {
  CallLlmRequest,
  SpawnSessionHelp,
  SpawnSessionRequest,
  SpawnSessionResult,
} from '../../tools/session-server/session-tool-callbacks'
import type { AgentEvent } from '../events/agent-event'
import type { ToolIndex } from '../events/tool-calls'

/** Why a running turn was stopped. */
export const AbortReason = {
  UserStop: 'user_stop',
  PlanSubmitted: 'plan_submitted',
  AuthRequest: 'auth_request',
  Redirect: 'redirect',
  SourceActivated: 'source_activated',
  Timeout: 'timeout',
  InternalError: 'internal_error',
} as const
export type AbortReason = (typeof AbortReason)[keyof typeof AbortReason]

/** A message of the transcript, retold to a conversation that doesn't know it. */
export interface RecoveryMessage {
  type: 'user' | 'assistant'
  content: string
}

export type SystemPromptPreset = 'default' | 'mini' | 'runtime'

/** The session's client pool for its sources, as far as the backend uses it. */
export interface SourcePool {
  /** Answers the slugs that could not be connected. */
  sync(mcpServers: Record<string, McpServerConfig>, apiServers?: Record<string, McpServerConfig>): Promise<string[]>
  disconnectAll(): Promise<void>
  getConnectedSlugs(): string[]
  isConnected(slug: string): boolean
  getTools(slug: string): Partial<ToolDescription>[]
  getConnectionFailure(slug: string): SourceFailure | undefined
  /** Never throws. */
  callTool(
    proxyName: string,
    input: Record<string, unknown>,
    signal?: AbortSignal,
  ): Promise<{ content: string; isError: boolean }>
}

export type SourceFailure = 'authentication_rejected' | 'connection_or_tool_discovery_failed'

/** The workspace's automations, as far as the backend uses them. */
export interface AgentAutomations {
  executeAgentEvent(event: string, input: Record<string, unknown>, signal?: AbortSignal): Promise<number>
  buildSdkHooks(): HookMap
}

/** What a backend is built from. It keeps this record for its whole life and rewrites parts of it. */
export interface BackendConfig {
  provider?: 'anthropic'
  /** The provider type of the LLM connection. */
  providerType?: string
  authType?: BackendAuthType
  connectionSlug?: string
  workspace: Workspace
  /** A snapshot: later changes of the session arrive through the backend's operations. */
  session?: Partial<SessionHeader> & Pick<SessionHeader, 'id'>
  businessWorkspaceCode?: string
  agentId?: string
  model?: string
  thinkingLevel?: string
  systemPromptPreset?: SystemPromptPreset
  systemPromptAppend?: string
  /** Workspace skills the session may use. */
  allowedSkillSlugs?: string[]
  /** Laid over the agent program's environment; holds the connection's credentials. */
  envOverrides?: Record<string, string>
  trustedDirectories?: TrustedDirectory[]
  filePermissionMode?: FilePermissionMode
  enable1MContext?: boolean
  mcpToken?: string
  mcpPool?: SourcePool
  automationSystem?: AgentAutomations
  /** Serves no conversation, but titles and summaries. */
  isHeadless?: boolean
  skipConfigWatcher?: boolean

  onSdkSessionIdUpdate?: (sdkSessionId: string) => void
  onSdkSessionIdCleared?: () => void
  getRecoveryMessages?: () => RecoveryMessage[]
  getBranchFallbackMessages?: () => RecoveryMessage[]
  getBranchSeedMessages?: () => RecoveryMessage[]
  markBranchSeedApplied?: () => void
  getTransferredSessionSummary?: () => string | null | undefined
  markTransferredSessionSummaryApplied?: () => void
  /** Gives the path of a copy that fits the limit in bytes, or null. */
  onImageResize?: (path: string, maxBytes: number) => Promise<string | null>
}

/** What the model is sent at the start of a turn, for the debug trace. No file contents. */
export interface ProviderPromptTrace {
  provider: string
  transport: 'claude_agent_sdk'
  userPromptKind: 'slash_command' | 'sdk_user_message' | 'text'
  systemPromptTransport: 'direct_system_prompt' | 'claude_code_preset_append'
  systemPrompt: unknown
  userPrompt: unknown
  options: {
    model?: string
    cwd?: string
    permissionMode?: string
    resume?: string
    forkSession?: boolean
    resumeSessionAt?: string
    maxTurns?: number
    mcpServers: string[]
    disallowedTools: string[]
  }
  metadata: {
    sessionId: string
    isRetry: boolean
    systemPromptPreset?: SystemPromptPreset
    systemPromptAppendChars: number
  }
}

/** What belongs to one turn alone. */
export interface ChatOptions {
  /** The id of the turn's user message. */
  clientTurnId?: string
  /** The model's conversation holds these messages now: the turn's own, or those given to `redirect`. */
  onDelivered?(messageIds: string[]): void
  /** The model has had the message, and is to get it once more with what has changed around it. */
  isToldAgain?: boolean
  observabilityContext?: ProviderCallTraceContext
  /** The user's own text, which decides about mentioned skills. */
  routingMessage?: string
  /** A turn the application asked for: no skill handling. */
  internal?: boolean
  /** The attempt repeats a failed one; it is not repeated again. */
  isRetry?: boolean
  allowSessionMetadataMutators?: boolean
  selectedOfficialToolSlugs?: string[]
  /** Texts that follow the message, each only in a turn that has the tool that it is filed under. */
  toolReminders?: Record<string, string>
  fileResources?: FileResourceRef[]
  fileResourceOperation?: FileResourceOperation
  nativeFileInputs?: NativeFileInput[]
  nativeFileInputIssues?: NativeFileInputIssue[]
  onProviderPrompt?: (trace: ProviderPromptTrace) => void
}

export interface UsageUpdate {
  inputTokens: number
  contextWindow?: number
  cacheHitRate: number
}

/** Slots that the backend's owner fills after construction. */
export interface BackendCallbacks {
  onPermissionRequest: ((request: PermissionRequest) => void) | null
  onPlanSubmitted: ((planPath: string) => Promise<void> | void) | null
  onAuthRequest: ((request: AuthRequest) => void) | null
  /** The source is null when it was deleted. */
  onSourceChange: ((slug: string, source: LoadedSource | null) => void) | null
  onSourcesListChange: ((sources: LoadedSource[]) => void) | null
  onConfigValidationError: ((file: string, errors: string[]) => void) | null
  onPermissionModeChange: ((mode: PermissionMode) => void) | null
  onSecurityAudit: ((event: SecurityAuditEvent) => void) | null
  onDebug: ((text: string) => void) | null
  /** Resolves to true when the source was enabled and its server built. */
  onSourceActivationRequest: ((slug: string) => Promise<SourceActivation>) | null
  onUsageUpdate: ((update: UsageUpdate) => void) | null
  onBackendAuthRequired: ((reason: string) => void) | null
  onSpawnSession: ((request: SpawnSessionRequest) => Promise<SpawnSessionResult>) | null
}

/** What came of the wish for a source. "left-to-user": the partner's role says which sources its sessions have. */
export type SourceActivation = 'activated' | 'refused' | 'not-connected' | 'left-to-user'

export interface PostInitResult {
  authInjected: boolean
  authWarning?: Notice
  authWarningLevel?: 'error'
}

export interface TitleOptions {
  /** The language the title is wanted in. */
  language?: string
}

/** One session's agent, from the session's first turn until `dispose`. */
export interface AgentBackend extends BackendCallbacks {
  readonly supportsBranching: boolean

  /** Prepares the connection's credentials; called once, before the first turn. */
  postInit(): Promise<PostInitResult>
  ensureBranchReady(): Promise<void>
  dispose(): void

  /** One turn. Never fails: every failure is an event, and the last event is `complete`. */
  chat(message: string, options?: ChatOptions): AsyncGenerator<AgentEvent, void, undefined>
  /** Gives the running turn a message. False: no turn runs, and the message is left to the caller. */
  redirect(message: string, messageId?: string): boolean
  /** A hard stop; the default reason is `UserStop`. */
  forceAbort(reason?: AbortReason): void
  /** Lets the turn end by itself, because the user has to act first. */
  interruptForHandoff(reason: AbortReason): void
  isProcessing(): boolean
  respondToPermission(requestId: string, allowed: boolean, alwaysAllow?: boolean, scope?: ApprovalScope): void

  /** The agent program's conversation, not the application's session. */
  getSessionId(): string | null
  setSessionId(sdkSessionId: string | null): void
  clearHistory(): void

  getModel(): string
  setModel(model: string): void
  getThinkingLevel(): ThinkingLevel
  setThinkingLevel(level: ThinkingLevel): void
  getPermissionMode(): PermissionMode
  setPermissionMode(mode: PermissionMode): void
  cyclePermissionMode(): PermissionMode
  getWorkspace(): Workspace
  setWorkspace(workspace: Workspace): void
  updateWorkingDirectory(path: string): void
  updateSdkCwd(path: string): void
  updateTrustedDirectories(directories: TrustedDirectory[]): void
  updateFilePermissionMode(mode: FilePermissionMode): void
  /** Of what the user allowed always, only the workspace's stored rules go on counting. */
  forgetApprovals(): void
  /** Counts from the next turn on. */
  updateSystemPromptAppend(text: string | undefined): void

  /** Connects the sources; those without an entry stay intended but inactive. */
  setSourceServers(
    mcpServers: Record<string, McpServerConfig>,
    apiServers: Record<string, McpServerConfig>,
    intendedSlugs?: string[],
  ): Promise<void>
  setAllSources(sources: LoadedSource[]): void
  getAllSources(): LoadedSource[]
  getActiveSourceSlugs(): string[]
  isSourceServerActive(slug: string): boolean
  /** The source is introduced to the model once more. */
  markSourceUnseen(slug: string): void
  applyBridgeUpdates(context: Record<string, unknown>): Promise<void>

  /** A completion with the session's model, outside its conversation. */
  runMiniCompletion(prompt: string): Promise<string | null>
  queryLlm(request: CallLlmRequest): Promise<{ text: string }>
  getSummarizeCallback(): (prompt: string) => Promise<string | null>
  generateTitle(message: string, options?: TitleOptions): Promise<string | null>
  regenerateTitle(userMessages: string[], lastReply: string, options?: TitleOptions): Promise<string | null>
  getSpawnSessionHelp(): Promise<SpawnSessionHelp>
}

export interface MiniAgentConfig {
  enabled: boolean
  tools: string[]
  mcpServerKeys: string[]
  minimizeThinking: boolean
}

/** What turns the agent program's messages into events, for one turn after the other. */
export interface TurnEventAdapter {
  updateSessionDir(folder: string): void
  startTurn(turnId?: string): void
  adapt(message: SdkMessage): AgentEvent[]
  /** The turn's tool calls so far. */
  getToolIndex(): ToolIndex
  flushPending(): AgentEvent | null
}

export interface ContextPartsOptions {
  runFolderPath?: string
  plansFolderPath?: string
  dataFolderPath?: string
  outputsFolderPath?: string
  uploadsFolderPath?: string
  permissionsContext?: string
  exposeRuntimePaths?: boolean
}
