import type {
  SessionHeader,
  SessionMessage,
  StoredMessage,
  StoredSession,
} from '../../../common/sessions/session-types'
import { sessionPersistenceQueue } from '../../config/sessions/persistence-queue'
import { pickSessionFields } from '../../config/sessions/session-fields'
import type { MessageProviderAnchor } from '../../config/sessions/session-state-store'
import { updateSessionMetadata } from '../../config/sessions/session-storage'
import type { ManagedSession } from '../records/managed-session'
import { DEFAULT_TOKEN_USAGE, messageToStored } from '../records/message-records'
import { sessionLog } from '../session-platform'
import { queuedFields, undeliveredMessages } from '../turns/queued-messages'
import type { Transcript } from './transcript'

/** A field given as `undefined` is removed; one that is not given stays. */
export type HeaderChange = Partial<Omit<SessionHeader, 'id' | 'workspaceRootPath' | 'createdAt'>>

/** Writes sessions to the store. A session in use is written whole and a little later, any other at once and in part. */
export class SessionPersistence {
  private readonly abandoned = new WeakSet<ManagedSession>()
  private isQuitting = false

  constructor(private readonly transcript: Transcript) {}

  /** Changes the record alone, for callers that write anyway. */
  setHeader(session: ManagedSession, fields: HeaderChange): void {
    const header: Partial<SessionHeader> = session
    Object.assign(header, fields)
  }

  /** Changes the record and writes it soon. */
  changeHeader(session: ManagedSession, fields: HeaderChange): void {
    this.saveHeader(session, fields, false).catch(error => this.logFailure(session, error))
  }

  /** Changing a header doesn't count as using the session: it keeps its place in the lists. */
  async saveHeader(session: ManagedSession, fields: HeaderChange, isAwaited = true): Promise<void> {
    this.setHeader(session, fields)
    if (!this.canWrite(session)) return
    if (!session.messagesLoaded) return updateSessionMetadata(session.workspace.rootPath, session.id, fields)
    this.enqueue(session)
    if (isAwaited) await this.flushSession(session.id)
  }

  /** Writes the session soon. Does nothing while its transcript isn't loaded. */
  persistSession(session: ManagedSession, anchors: readonly MessageProviderAnchor[] = []): void {
    // Without its transcript, a session would overwrite the stored one with nothing.
    if (!session.messagesLoaded || !this.canWrite(session)) return
    this.setHeader(session, { lastUsedAt: Date.now() })
    try {
      this.enqueue(session, anchors)
    } catch (error) {
      this.logFailure(session, error)
    }
  }

  /** Writes the session before it returns, the messages with these ids anew. A failure is logged. */
  persistNow(session: ManagedSession, changedIds: readonly string[] = []): void {
    for (const id of changedIds) this.transcript.change(session, id, {})
    this.persistSession(session)
    // What could not be written stays pending.
    this.flushSession(session.id).catch(error => this.logFailure(session, error))
  }

  private enqueue(session: ManagedSession, anchors?: readonly MessageProviderAnchor[]): void {
    sessionPersistenceQueue.enqueue(snapshotOf(session), anchors, this.transcript.takeChangedIds(session))
  }

  flushSession(sessionId: string): Promise<void> {
    return sessionPersistenceQueue.flush(sessionId)
  }

  /** Nothing of the session is written any more, whoever still holds it. */
  abandon(session: ManagedSession): void {
    this.abandoned.add(session)
    sessionPersistenceQueue.cancel(session.id)
  }

  isAbandoned(session: ManagedSession): boolean {
    return this.abandoned.has(session)
  }

  /** The database closes next: from now on nothing is written, and no message is taken. */
  close(): void {
    this.isQuitting = true
  }

  isClosed(): boolean {
    return this.isQuitting
  }

  private canWrite(session: ManagedSession): boolean {
    return !this.isQuitting && !this.abandoned.has(session)
  }

  private logFailure(session: ManagedSession, error: unknown): void {
    sessionLog.error(`Failed to queue session ${session.id} for persistence:`, error)
  }
}

/** Most snapshots are replaced before they are written, so the messages are only converted when somebody reads them. */
function snapshotOf(session: ManagedSession): StoredSession {
  const { messages, tokenUsage = { ...DEFAULT_TOKEN_USAGE }, workspace } = session
  const undelivered = undeliveredMessages(session)
  // Stored as queued, so that it is sent after a quit or a crash.
  const toStored = (message: Readonly<SessionMessage>) => {
    const entry = undelivered.find(({ messageId }) => messageId === message.id)
    return messageToStored(entry ? { ...message, ...queuedFields(entry.options) } : message)
  }
  let stored: StoredMessage[] | undefined
  return {
    ...pickSessionFields(session),
    workspaceRootPath: workspace.rootPath,
    tokenUsage,
    get messages() {
      stored ??= messages.filter(({ role }) => role !== 'status').map(toStored)
      return stored
    },
  }
}
