import type {
  SessionHeader,
  SessionMetadata,
  StoredMessage,
  StoredSession,
} from '../../../common/sessions/session-types'
import { installOnce } from '../../store/install-once'

export interface ProviderTurnAnchor {
  anchorId: string
  sdkSessionId?: string
}

export type ProviderAnchorKind = 'claude-message-uuid' | 'provider-sidecar'

/** Where the provider's own conversation can be forked for a message. */
export interface MessageProviderAnchor {
  messageId: string
  providerKind: ProviderAnchorKind
  anchor: ProviderTurnAnchor
}

export interface SessionPageCursor {
  lastUsedAt?: number
  id?: string
}

export interface SessionPageOptions {
  limit?: number
  cursor?: SessionPageCursor
  /** Only archived sessions, only others, or both when absent. */
  archived?: boolean
}

export interface SessionPage {
  items: SessionMetadata[]
  nextCursor: { lastUsedAt: number; id: string } | null
}

export interface MessagePageOptions {
  limit?: number
  beforeSequence?: number
  afterSequence?: number
}

export interface MessagePage {
  items: StoredMessage[]
  nextSequence: number | null
}

export interface MessageSearchOptions {
  maxMatchesPerSession?: number
  maxSessions?: number
  ignoreCase?: boolean
}

export interface MessageSearchMatch {
  sessionId: string
  lineNumber: number
  snippet: string
  matchText: string
}

export interface SessionSearchResult {
  sessionId: string
  matchCount: number
  matches: MessageSearchMatch[]
}

export interface MemoryDistillationState {
  lastFinalMessageId?: string
  updatedAt?: string
}

export interface DeletedSession {
  id: string
  /** The agent program's conversations that nobody needs any more. */
  conversations: string[]
  /** A branch has yet to copy another one. */
  isAwaited: boolean
}

/** Where sessions are kept. Other reads than `listAllSessionIds` and `listSessionsWithLeftovers` see no deleted ones. */
export interface SessionStateStore {
  listSessionIds(workspaceRootPath: string): string[]
  /** Every id ever used, or every one that begins so, in all workspaces, those of deleted sessions too. */
  listAllSessionIds(prefix?: string): string[]
  /** Without the ids of the changed messages, the whole transcript is compared. A deleted session stays deleted. */
  persistSession(
    session: StoredSession,
    anchors?: readonly MessageProviderAnchor[],
    changedMessageIds?: readonly string[],
  ): void
  loadSession(workspaceRootPath: string, sessionId: string): StoredSession | null
  loadSessionConfig(workspaceRootPath: string, sessionId: string): SessionHeader | null
  loadSessionConfigById(sessionId: string): SessionHeader | null
  listSessions(workspaceRootPath: string, options?: SessionPageOptions): SessionPage
  loadMessages(workspaceRootPath: string, sessionId: string, options?: MessagePageOptions): MessagePage
  searchMessages(workspaceRootPath: string, query: string, options?: MessageSearchOptions): SessionSearchResult[]
  /** A field given as `undefined` is removed; one that is not given stays. */
  updateSessionMetadata(workspaceRootPath: string, sessionId: string, updates: Partial<SessionHeader>): void
  clearSessionMessages(workspaceRootPath: string, sessionId: string): void
  deleteSession(workspaceRootPath: string, sessionId: string): boolean
  /** The deleted sessions of which something may still lie outside of the store. */
  listSessionsWithLeftovers(): DeletedSession[]
  noteLeftoversRemoved(sessionId: string): void
  markWorkspaceAppToolsetsStale(businessWorkspaceCode: string, reason: string, staleAt: number): string[]
  getProviderTurnAnchor(sessionId: string, messageId: string, kind: ProviderAnchorKind): ProviderTurnAnchor | null
  saveProviderTurnAnchor(
    sessionId: string,
    messageId: string,
    kind: ProviderAnchorKind,
    anchor: ProviderTurnAnchor,
  ): void
  getMemoryDistillationState(sessionId: string): MemoryDistillationState
  saveMemoryDistillationState(sessionId: string, state: Required<MemoryDistillationState>): void
}

const port = installOnce<SessionStateStore>('SessionStateStore is not configured by the main process')

export const configureSessionStateStore = port.install
export const getSessionStateStore = port.reach
