import type { FilePermissionMode, PermissionMode } from '../../../common/config/permission-modes'
import type { LoadedSkill } from '../../../common/config/skill'
import type { Workspace } from '../../../common/config/stored-config'
import type { PushTarget, SessionEvent, SessionEventBody, UnreadSummary } from '../../../common/sessions/session-events'
import type {
  CreateSessionOptions,
  ListedSessionsPage,
  PendingPlanExecution,
  Session,
  SessionHeader,
  SessionMessage,
  StoredAttachment,
  TokenUsage,
} from '../../../common/sessions/session-types'
import type { LoadedSource } from '../../../common/sources/source-types'
import type {
  MessagePage,
  MessagePageOptions,
  MessageProviderAnchor,
  SessionPageOptions,
} from '../../config/sessions/session-state-store'
import type { SessionEventSink } from '../../desktop/session-event-bridge'
import type { ManagedSession } from '../records/managed-session'

/** The transcript gives it its id, its time and its lane. */
export type NewMessage = Omit<SessionMessage, 'id' | 'timestamp'> & Partial<Pick<SessionMessage, 'id' | 'timestamp'>>

/** A field given as `undefined` is removed; one that is not given stays. */
export type HeaderChange = Partial<Omit<SessionHeader, 'id' | 'workspaceRootPath' | 'createdAt'>>

/** The services that keep sessions: in memory, in the store, and in the lists of the pages. */
export interface RegistryServices {
  clock: {
    /** The time, but never the same value twice. */
    monotonic(): number
  }

  startUp: {
    /** Doesn't wait for the sessions when there are many. */
    initialize(): Promise<void>
    /** Completes when all stored sessions are there. Fails with what made `initialize` fail. */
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
    /** The same, but others can work in between when there are many. */
    loadSessions(): Promise<void>
    getWorkspaces(): Workspace[]
    /** The newest message comes first. */
    getSessions(workspaceId?: string): Session[]
    getSessionsPage(workspaceNameOrId: string, options?: SessionPageOptions): ListedSessionsPage
    getSession(sessionId: string): Promise<Session | null>
    findSessionAttachment(sessionId: string, attachmentId: string): Promise<StoredAttachment | undefined>
    getSessionMessagesPage(sessionId: string, options?: MessagePageOptions): MessagePage
    getSessionPath(sessionId: string): string | null
    getSessionSources(sessionId: string): string[]
    getWorkspaceAppRuntimeState(
      sessionId: string,
    ): Pick<SessionHeader, 'appToolsetRevision' | 'appToolsetStale' | 'appToolsetStaleReason'>
  }

  transcript: {
    ensureMessagesLoaded(session: ManagedSession): Promise<void>
    /**
     * Before the given message, else at the end of what was said. Also keeps the session's counts, preview and last ids.
     * Writing is left to the caller.
     */
    append(session: ManagedSession, message: NewMessage, beforeId?: string): SessionMessage
    /** Gives the changed message, which is a new record; nothing when there is no such message. */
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
    /** Writes the session before it returns, the messages with these ids anew. A failure is logged. */
    persistNow(session: ManagedSession, changedIds?: readonly string[]): void
    flushSession(sessionId: string): Promise<void>
    /** Before the program ends: turns that still run are stored as interrupted, with what they have said so far. */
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
    forgetWorkspaceApprovals(workspaceId: string): void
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
}
