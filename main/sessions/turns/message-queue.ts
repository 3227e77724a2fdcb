import type { SessionEventPublisher } from '../events/session-event-publisher'
import type { ManagedSession } from '../records/managed-session'
import type { SessionPersistence } from '../registry/session-persistence'
import type { SessionRegistry } from '../registry/session-registry'
import type { Transcript } from '../registry/transcript'
import { sessionLog } from '../session-platform'
import type { QueuedMessage, Turn } from './turn-fields'
import type { TurnState } from './turn-state'

const NO_LONGER_QUEUED = { isQueued: undefined, sendOptions: undefined }

/** Sends the messages that had to wait, each as a turn of its own. */
export class MessageQueue {
  constructor(
    private readonly registry: SessionRegistry,
    private readonly turnState: TurnState,
    private readonly transcript: Transcript,
    private readonly persistence: SessionPersistence,
    private readonly publisher: SessionEventPublisher,
    /** Takes a message through the turn that was claimed for it. */ private readonly runTurn: (
      session: ManagedSession,
      turn: Turn,
      entry: QueuedMessage,
    ) => Promise<void>,
  ) {}

  /** Starts the oldest message that waits, when the session is free. */
  processNextQueuedMessage(sessionId: string): void {
    const { registry, turnState } = this
    const session = registry.get(sessionId)
    if (!session || session.messageQueue.length === 0) return
    const turn = turnState.claim(session)
    if (turn) this.runNext(session, turn)
  }

  /** The same under a turn that is the caller's already. */
  runNext(session: ManagedSession, turn: Turn): void {
    const { turnState, transcript, persistence, publisher } = this
    const entry = turnState.takeNext(session)
    if (!entry) {
      turnState.release(session)
      return
    }
    sessionLog.info(`Processing queued message for session ${session.id}`)
    const message = entry.messageId && transcript.change(session, entry.messageId, NO_LONGER_QUEUED)
    if (message) {
      turnState.noteSending(session, entry)
      persistence.persistSession(session)
      const { optimisticMessageId } = entry.options ?? {}
      publisher.send(session, { type: 'user_message', message, status: 'processing', optimisticMessageId })
    }
    // What is being handled at this moment, such as the last events of the turn before, comes first.
    setImmediate(() => {
      this.runTurn(session, turn, entry).catch(error => {
        sessionLog.error(`Error processing queued message of session ${session.id}:`, error)
      })
    })
  }
}
