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
import { INTERRUPTION } from '../records/interruption'
import type { ManagedSession } from '../records/managed-session'
import { DEFAULT_TOKEN_USAGE, messageToStored } from '../records/message-records'
import { sessionLog } from '../session-platform'
import type { Service, SessionServices } from '../session-services'
import { queuedFields, undeliveredMessages } from '../turns/message-queue'
import type { HeaderChange } from './registry-services'

/** Writes sessions to the store. A session in use is written whole and a little later, any other at once and in part. */
export class SessionPersistence implements Service<'persistence'> {
  private readonly abandoned = new WeakSet<ManagedSession>()
  private isQuitting = false

  constructor(private readonly services: Pick<SessionServices, 'transcript' | 'registry' | 'events'>) {}

  setHeader(session: ManagedSession, fields: HeaderChange): void {
    const header: Partial<SessionHeader> = session
    Object.assign(header, fields)
  }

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

  persistNow(session: ManagedSession, changedIds: readonly string[] = []): void {
    for (const id of changedIds) this.services.transcript.change(session, id, {})
    this.persistSession(session)
    // What could not be written stays pending.
    this.flushSession(session.id).catch(error => this.logFailure(session, error))
  }

  private enqueue(session: ManagedSession, anchors?: readonly MessageProviderAnchor[]): void {
    sessionPersistenceQueue.enqueue(snapshotOf(session), anchors, this.services.transcript.takeChangedIds(session))
  }

  flushSession(sessionId: string): Promise<void> {
    return sessionPersistenceQueue.flush(sessionId)
  }

  async flushAllSessions(): Promise<void> {
    const { registry, events, transcript } = this.services
    for (const session of registry.all().filter(({ isProcessing }) => isProcessing)) {
      events.keepStreamedText(session)
      // A turn whose message is still on its way begins anew at the next start.
      if (!session.undeliveredMessage) transcript.append(session, INTERRUPTION)
      this.persistSession(session)
    }
    return sessionPersistenceQueue.flushAll()
  }

  abandon(session: ManagedSession): void {
    this.abandoned.add(session)
    sessionPersistenceQueue.cancel(session.id)
  }

  isAbandoned(session: ManagedSession): boolean {
    return this.abandoned.has(session)
  }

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
