import type { FilePermissionMode, PermissionMode } from '../../common/config/permission-modes'
import type { LoadedSkill } from '../../common/config/skill'
import type { Workspace } from '../../common/config/stored-config'
import type { ThinkingLevel } from '../../common/config/thinking-levels'
import type { MessageAnnotation } from '../../common/sessions/message-annotation'
import type {
  PermissionModeChange,
  PushTarget,
  SessionEvent,
  SessionEventBody,
  ToolReceipt,
  UnreadSummary,
} from '../../common/sessions/session-events'
import type {
  AuthRequest,
  AuthResult,
  CredentialResponse,
  PermissionRequest,
  UserInputRequest,
  UserInputResponse,
} from '../../common/sessions/session-requests'
import type {
  CreateSessionOptions,
  ListedSessionsPage,
  PendingPlanExecution,
  SendMessageOptions,
  Session,
  SessionHeader,
  SessionMessage,
  StoredAttachment,
  TokenUsage,
} from '../../common/sessions/session-types'
import type { LoadedSource } from '../../common/sources/source-types'
import type { AgentBackend } from '../agent/backend/backend-types'
import type { AgentEvent, AgentEventOf } from '../agent/events/agent-event'
import type { AutomationSystem } from '../config/automations/automation-system'
import type { PendingPrompt } from '../config/automations/prompt-handler'
import type { SessionBundle } from '../config/sessions/session-bundle'
import type {
  MessagePage,
  MessagePageOptions,
  MessageProviderAnchor,
  SessionPageOptions,
} from '../config/sessions/session-state-store'
import type { SessionEventSink } from '../shell/session-event-bridge'
import type { SessionAttachment } from '../tools/session-server/session-tool-callbacks'
import type { BrowserPaneManager } from './agents/browser-pane-manager'
import type { ManagedSession } from './records/managed-session'
import type { FileResourceRuntimeContext, StopReason } from './session-runtime-hooks'
import type { BackgroundTaskOutput } from './turns/background-fields'
import type { QueuedMessage, Turn, TurnFields } from './turns/turn-fields'

/** A field given as `undefined` is removed; one that is not given stays. */
export type HeaderChange = Partial<Omit<SessionHeader, 'id' | 'workspaceRootPath' | 'createdAt'>>

/** The transcript gives it its id, its time and its lane. */
export type NewMessage = Omit<SessionMessage, 'id' | 'timestamp'> & Partial<Pick<SessionMessage, 'id' | 'timestamp'>>

export type Outcome<Result = unknown> = ({ success: true } & Result) | { success: false; error: string }

/** How the stream of a turn's events ended. */
export type ChatLoopResult =
  | {
      kind: 'complete'
      disposition: 'auth_retry_pending' | 'already_stopped' | 'complete'
      event: AgentEventOf<'complete'>
    }
  | { kind: 'loop_exit'; disposition: 'already_stopped' | 'interrupted' | 'unexpected' }

/** What a turn starts with. */
export type TurnStart = Pick<
  TurnFields,
  | 'currentClientTurnId'
  | 'turnStartFinalMessageId'
  | 'lastSentMessage'
  | 'lastSentStoredAttachments'
  | 'lastSentOptions'
> & { isAuthRetry?: boolean }

/** What was known of a turn that has just ended. */
export type EndedTurn = Pick<
  TurnFields,
  'currentClientTurnId' | 'turnStartFinalMessageId' | 'currentContentExecutionRunId' | 'stopRequested'
>

/** A conversation on its way to another workspace: its summary in place of its messages. */
export interface RemoteSessionTransfer
  extends Pick<SessionHeader, 'name' | 'sessionStatus' | 'labels' | 'permissionMode'> {
  sourceSessionId: string
  summary: string
}

/**
 * Every service of the session manager. Each is a class that implements its `Service` and gets the ones it needs through
 * its constructor. They form circles, so a service calls another only while it works, never while it is being built.
 */
export interface SessionServices {
  clock: {
    /** The time, but never the same value twice. */
    monotonic(): number
  }

  startUp: {
    initialize(): Promise<void>
    /** Fails with what made `initialize` fail. */
    waitForInit(): Promise<void>
  }

  registry: {
    get(sessionId: string): ManagedSession | undefined
    all(): ManagedSession[]
    /** Restores the session's permission mode, and tells the workspace's automations what it is like. */
    add(session: ManagedSession, defaultMode?: PermissionMode): void
    remove(session: ManagedSession): void
    /** Registers a stored session that isn't there yet. Null when none is stored. */
    load(sessionId: string): ManagedSession | null
    /** Reads the newest stored sessions of every workspace. Sessions in use stay as they are. */
    reloadSessions(): void
    getWorkspaces(): Workspace[]
    /** The newest message comes first. */
    getSessions(workspaceId?: string): Session[]
    getSessionsPage(workspaceNameOrId: string, options?: SessionPageOptions): ListedSessionsPage
    getSession(sessionId: string): Promise<Session | null>
    getSessionMessagesPage(sessionId: string, options?: MessagePageOptions): MessagePage
    getSessionPath(sessionId: string): string | null
    getSessionSources(sessionId: string): string[]
    getWorkspaceAppRuntimeState(
      sessionId: string,
    ): Pick<SessionHeader, 'appToolsetRevision' | 'appToolsetStale' | 'appToolsetStaleReason'>
  }

  transcript: {
    ensureMessagesLoaded(session: ManagedSession): Promise<void>
    /** Also keeps the session's counts, preview and last ids. Writing is left to the caller. */
    append(session: ManagedSession, message: NewMessage): SessionMessage
    /** Nothing when there is no such message. */
    change(session: ManagedSession, messageId: string, fields: Partial<SessionMessage>): SessionMessage | undefined
    remove(session: ManagedSession, messageIds: readonly string[]): void
    setTokenUsage(session: ManagedSession, usage: TokenUsage): void
    /** Gives the ids of the messages that changed, and forgets them. */
    takeChangedIds(session: ManagedSession): string[]
    /** A message that the user sees and the model doesn't get. */
    appendLocalMessage(
      sessionId: string,
      message: Pick<SessionMessage, 'role' | 'content' | 'badges'>,
    ): Promise<SessionMessage>
  }

  persistence: {
    /** Changes the record alone, for callers that write anyway. */
    setHeader(session: ManagedSession, fields: HeaderChange): void
    /** Changes the record and writes it soon. */
    changeHeader(session: ManagedSession, fields: HeaderChange): void
    /** Changes the record and completes when that is written. */
    saveHeader(session: ManagedSession, fields: HeaderChange): Promise<void>
    /** Writes the session soon. Does nothing while its transcript isn't loaded. */
    persistSession(session: ManagedSession, anchors?: readonly MessageProviderAnchor[]): void
    flushSession(sessionId: string): Promise<void>
    flushAllSessions(): Promise<void>
    /** Nothing of the session is written any more, whoever still holds it. */
    abandon(session: ManagedSession): void
    isAbandoned(session: ManagedSession): boolean
    /** The database closes next: from now on nothing is written, and no message is taken. */
    close(): void
    isClosed(): boolean
  }

  publisher: {
    setEventSink(sink: SessionEventSink): void
    /** To every window and observer. Never fails. */
    push(channel: string, target: PushTarget, ...args: unknown[]): void
    publishSessionEvent(event: SessionEvent, workspaceId: string | undefined): void
    /** An event of this session, for its workspace. */
    send(session: ManagedSession, event: SessionEventBody): void
  }

  broadcasts: {
    broadcastSourcesChanged(workspaceId: string, sources: LoadedSource[]): void
    broadcastStatusesChanged(workspaceId: string): void
    broadcastLabelsChanged(workspaceId: string): void
    broadcastAutomationsChanged(workspaceId: string): void
    broadcastSkillsChanged(workspaceId: string, skills: LoadedSkill[]): void
    broadcastAppThemeChanged(theme: unknown): void
    broadcastLlmConnectionsChanged(): void
    broadcastDefaultPermissionsChanged(): void
  }

  unread: {
    getUnreadSummary(): UnreadSummary
    refreshBadge(): void
    emitUnreadSummaryChanged(): void
    setActiveViewingSession(sessionId: string | null, workspaceId: string): void
    clearActiveViewingSession(workspaceId: string): void
    isSessionBeingViewed(sessionId: string, workspaceId: string): boolean
    markSessionRead(sessionId: string): Promise<void>
    markSessionUnread(sessionId: string): Promise<void>
    markAllSessionsRead(workspaceId: string): Promise<void>
    /** A turn brought a new answer: the user sees it now, or the session becomes unread. */
    noteNewAnswer(session: ManagedSession): Promise<void>
  }

  edits: {
    renameSession(sessionId: string, name: string): Promise<void>
    flagSession(sessionId: string): Promise<void>
    unflagSession(sessionId: string): Promise<void>
    archiveSession(sessionId: string): Promise<void>
    unarchiveSession(sessionId: string): Promise<void>
    setSessionStatus(sessionId: string, statusId: string): Promise<void>
    setPendingPlanExecution(sessionId: string, planPath: string, draftInputSnapshot?: string): Promise<void>
    getPendingPlanExecution(sessionId: string): PendingPlanExecution | null
    markCompactionComplete(sessionId: string): Promise<void>
    markPendingPlanExecutionDispatched(sessionId: string): Promise<void>
    clearPendingPlanExecution(sessionId: string): Promise<void>
    updateWorkspaceFilePermissionMode(workspaceId: string, mode: FilePermissionMode): void
    /** The pages show that something is going on until the work has ended, however it ends. */
    whileOngoing<Result>(session: ManagedSession, work: () => Promise<Result>): Promise<Result>
  }

  removal: {
    deleteSession(sessionId: string): Promise<void>
    /** The one way in which a session goes: nothing can write it again, and nothing of it is left. */
    discard(session: ManagedSession): Promise<void>
    /** At quit, after everything is written. */
    cleanup(): void
  }

  creation: {
    createSession(workspaceNameOrId: string, options?: CreateSessionOptions): Promise<Session>
  }

  turnState: {
    /** The turn is the caller's from this moment on. Nothing when the session has one already. */
    claim(session: ManagedSession): Turn | undefined
    /** From preparing to running: the pages show the session as working. */
    start(session: ManagedSession, turn: Turn, fields: TurnStart): void
    isCurrent(session: ManagedSession, turn: Turn): boolean
    /** Whether the turn must not go on, because the user stopped it or the session is gone. */
    isCancelled(session: ManagedSession, turn: Turn): boolean
    requestStop(session: ManagedSession): void
    /** Takes and clears everything of the turn at once. Nothing when it is no longer the current one. */
    end(session: ManagedSession, turn: Turn): EndedTurn | undefined
    /** After the ending: the session is free again. */
    release(session: ManagedSession): void
    /** The user has to act, so the session is idle at once, while the old stream still runs out. */
    handOff(session: ManagedSession): void
    setCurrentTurn(
      session: ManagedSession,
      fields: Pick<Partial<TurnFields>, 'currentAllowSessionMetadataMutators' | 'currentContentExecutionRunId'>,
    ): void
    setAuthRetry(session: ManagedSession, fields: Pick<TurnFields, 'authRetryAttempted' | 'authRetryInProgress'>): void
    setInterrupted(session: ManagedSession, wasInterrupted: boolean): void
    enqueue(session: ManagedSession, entry: QueuedMessage, place?: 'first' | 'last'): void
    takeNext(session: ManagedSession): QueuedMessage | undefined
    /** Empties the queue. */
    takeQueue(session: ManagedSession): QueuedMessage[]
    noteSteered(session: ManagedSession, entry: QueuedMessage): void
    /** Queues what was steered and never reached the model, as the messages that they were. */
    requeueSteered(session: ManagedSession, undeliveredText: string): void
  }

  turnRunner: {
    /** Completes when the message was steered or queued, or when its turn has ended. */
    sendMessage(
      sessionId: string,
      message: string,
      storedAttachments?: StoredAttachment[],
      options?: SendMessageOptions,
      existingMessageId?: string,
      isAuthRetry?: boolean,
    ): Promise<void>
    cancelProcessing(sessionId: string, silent?: boolean): Promise<void>
    /** True when the turn's message will be sent again with a fresh sign-in. */
    attemptAuthRetry(session: ManagedSession, failureErrorCode?: string): boolean
    /** Sends the turn's message again, now that the source's tools are there. Once for each message. */
    retryAfterActivation(session: ManagedSession): void
  }

  turnEnd: {
    /** The only place where a turn ends. */
    onProcessingStopped(session: ManagedSession, turn: Turn, reason: StopReason): Promise<void>
  }

  messageQueue: {
    processNextQueuedMessage(sessionId: string): void
  }

  turnContext: {
    prepareRuntimePolicyForTurn(session: ManagedSession, message: string, internal: boolean): Promise<void>
    /** The text for the model, with the reminders that apply. */
    assembleChatContext(
      session: ManagedSession,
      message: string,
      options: SendMessageOptions,
    ): { effectiveMessage: string; toolMetadataSessionDir: string }
    /** Enables the usable sources that the skills require. */
    prepareSkillSourcePreload(
      session: ManagedSession,
      skillSlugs: readonly string[],
    ): Promise<{ toEnable: string[]; skipped: string[] }>
    applySourceRuntime(session: ManagedSession, agent: AgentBackend): Promise<void>
  }

  orchestrator: {
    /** True when the message went into the running turn or its queue; false when the caller has to start one. */
    handleProcessingMessage(
      session: ManagedSession,
      input: {
        message: string
        storedAttachments?: StoredAttachment[]
        options?: SendMessageOptions
        allowSessionMetadataMutators: boolean
      },
    ): boolean
    runChatEventLoop(
      session: ManagedSession,
      turn: Turn,
      chat: { agent: AgentBackend; events: AsyncIterable<AgentEvent>; recordEvent(event: AgentEvent): void },
    ): Promise<ChatLoopResult>
    /** False when no turn runs. */
    handleCancelProcessing(session: ManagedSession, silent: boolean): boolean
  }

  contentRun: {
    fileResourceRuntimeContext(session: ManagedSession): FileResourceRuntimeContext
    getCurrentContentExecutionRunId(sessionId: string): string | undefined
    adoptContentExecutionRun(sessionId: string, rootExecutionRunId: string): void
  }

  background: {
    noteShell(session: ManagedSession, shellId: string, command: string): void
    noteTaskOutput(session: ManagedSession, taskId: string, output: Omit<BackgroundTaskOutput, 'completedAt'>): void
    killShell(sessionId: string, shellId: string): Promise<Outcome>
    getTaskOutput(taskId: string): Promise<string | undefined>
  }

  agents: {
    getOrCreateAgent(session: ManagedSession): Promise<AgentBackend>
    /** Ends the agent with its sources; the next use creates a new one. */
    dropAgent(session: ManagedSession): Promise<void>
    setBrowserPaneManager(manager: BrowserPaneManager): void
    getBrowserPaneManager(): BrowserPaneManager | undefined
  }

  events: {
    processEvent(session: ManagedSession, event: AgentEvent): Promise<void>
    /** Keeps the text of an answer that a stop cut off. */
    keepStreamedText(session: ManagedSession): void
    /** Sends what waits, and gives the answer that is being written, as far as it is. */
    getStreamedMessage(session: ManagedSession): SessionMessage | undefined
  }

  deltas: {
    queueDelta(session: ManagedSession, delta: AgentEventOf<'text_delta'>): void
    queueThinkingDelta(session: ManagedSession, delta: AgentEventOf<'thinking_delta'>): void
    /** Text that a tool call follows was narration. */
    markPendingDeltaAsIntermediate(session: ManagedSession, turnId?: string, parentToolUseId?: string): void
    flushDelta(session: ManagedSession): void
    flushThinkingDelta(session: ManagedSession): void
    /** Nothing is sent. */
    discardPendingDelta(sessionId: string): void
    discardAll(): void
  }

  receipts: {
    publishToolReceipt(sessionId: string, receipt: ToolReceipt): void
  }

  userInput: {
    requestUserInput(sessionId: string, request: UserInputRequest): Promise<UserInputResponse>
    getPendingUserInputRequest(sessionId: string): UserInputRequest | null
    respondToUserInput(sessionId: string, requestId: string, response: UserInputResponse): boolean
    clearPendingUserInputRequestsForSession(sessionId: string, cancelled?: boolean): void
    /** Answers every request as cancelled, without an event. */
    cancelAll(): void
  }

  permissions: {
    /** Asks the user, unless an approval is still remembered. */
    requestPermission(session: ManagedSession, request: PermissionRequest): void
    getPendingPermissions(sessionId: string): PermissionRequest[]
    respondToPermission(
      sessionId: string,
      requestId: string,
      allowed: boolean,
      alwaysAllow: boolean,
      options?: { rememberForMinutes?: number },
    ): boolean
    clearPendingPermissionRequestsForSession(sessionId: string): void
    clearAdminRememberApprovalsForSession(sessionId: string): void
    clearAll(): void
  }

  auth: {
    /** The conversation waits for this sign-in. */
    setPendingAuthRequest(session: ManagedSession, request: AuthRequest): void
    completeAuthRequest(sessionId: string, result: AuthResult): Promise<void>
    respondToCredential(sessionId: string, requestId: string, response: CredentialResponse): Promise<boolean>
  }

  preferences: {
    setSessionPermissionMode(sessionId: string, mode: PermissionMode): void
    getSessionPermissionModeState(sessionId: string): PermissionModeChange | null
    setSessionLabels(sessionId: string, labels: string[]): void
    setSessionThinkingLevel(sessionId: string, level: ThinkingLevel): void
  }

  connection: {
    setSessionConnection(sessionId: string, connectionSlug: string): Promise<void>
    updateSessionModel(
      sessionId: string,
      workspaceId: string,
      model: string | null,
      connectionSlug?: string,
    ): Promise<void>
  }

  sources: {
    setSessionSources(sessionId: string, sourceSlugs: string[]): Promise<void>
    reloadSourcesForWorkspace(workspaceRootPath: string): Promise<void>
  }

  folders: {
    updateWorkingDirectory(sessionId: string, path: string): void
    /** Takes the entries as a page gives them. */
    updateWorkspaceTrustedDirectories(workspaceId: string, trustedDirectories: unknown): void
  }

  toolset: {
    captureAppToolsetRevision(session: ManagedSession): Promise<void>
    markWorkspaceAppToolsetsStale(businessWorkspaceCode: string, change: AppToolsetChange): Promise<number>
    /** The model was told about the staleness that the session has now. */
    noteStaleNoticeGiven(session: ManagedSession): void
  }

  watchers: {
    setupConfigWatcher(workspaceRootPath: string, workspaceId: string): void
    getAutomationSystem(workspaceRootPath: string): AutomationSystem | undefined
    notifyConfigFileChange(workspaceRootPath: string, relativePath: string): void
    notifyAutomationsChanged(workspaceId: string, workspaceRootPath: string): void
    notifyLabelsChanged(workspaceId: string, workspaceRootPath: string): void
    dispose(): void
  }

  annotations: {
    updateMessageContent(sessionId: string, messageId: string, content: string): void
    addMessageAnnotation(sessionId: string, messageId: string, annotation: MessageAnnotation): void
    updateMessageAnnotation(
      sessionId: string,
      messageId: string,
      annotationId: string,
      patch: Partial<MessageAnnotation>,
    ): void
    removeMessageAnnotation(sessionId: string, messageId: string, annotationId: string): void
  }

  titles: {
    /** Names a new session after its first message, and asks the model for something better. */
    nameAfterFirstMessage(session: ManagedSession, message: SessionMessage): Promise<void>
    refreshTitle(sessionId: string): Promise<Outcome<{ title: string }>>
    runUtilityCompletion(sessionId: string, prompt: string): Promise<string>
  }

  distillation: {
    scheduleSessionMemoryDistillation(session: ManagedSession, finalMessageId: string): void
  }

  sharing: {
    shareToViewer(sessionId: string): Promise<Outcome<{ url: string }>>
    updateShare(sessionId: string): Promise<Outcome<{ url: string }>>
    revokeShare(sessionId: string): Promise<Outcome>
  }

  automations: {
    /** Completes after the first turn of the new session. */
    executePromptAutomation(
      workspace: Pick<Workspace, 'id' | 'rootPath'>,
      prompt: Omit<PendingPrompt, 'matcherId' | 'automationName'> & { automationName?: string },
    ): Promise<{ sessionId: string }>
  }

  transfer: {
    exportRemoteSessionTransfer(sessionId: string, workspaceId: string): Promise<RemoteSessionTransfer | null>
    importRemoteSessionTransfer(workspaceId: string, payload: unknown): Promise<{ sessionId: string }>
  }

  bundles: {
    exportSession(sessionId: string, workspaceId: string): Promise<SessionBundle | null>
    importSession(
      workspaceId: string,
      bundle: unknown,
      mode: 'move' | 'fork',
    ): Promise<{ sessionId: string; warnings?: string[] }>
  }

  attachments: {
    /** Copies files that an agent's tool hands over into the session's own folder. */
    storeToolAttachments(
      session: ManagedSession,
      attachments: readonly SessionAttachment[] | undefined,
      extraAllowedDirs?: readonly string[],
    ): Promise<StoredAttachment[] | undefined>
  }
}

/** What the class behind a service implements: `class MessageClock implements Service<'clock'>`. */
export type Service<Name extends keyof SessionServices> = SessionServices[Name]

/** How the apps of a partner changed. */
export interface AppToolsetChange {
  reason?: string
  oldRevision?: string
  newRevision?: string
  addedAppCodes: string[]
  removedAppCodes: string[]
  updatedAppCodes: string[]
}
