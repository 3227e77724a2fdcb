import type { SendMessageOptions, SessionMessage } from '../../../common/sessions/session-types'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'
import type { Service, SessionServices } from '../session-services'
import type { QueuedMessage, Turn } from './turn-fields'

type Services = Pick<
  SessionServices,
  'registry' | 'turnState' | 'transcript' | 'persistence' | 'publisher' | 'turnRunner'
>

/** What the transcript keeps of a message that waits, besides its text and files. */
export const queuedFields = ({
  badges: _,
  optimisticMessageId: _id,
  ...sendOptions
}: SendMessageOptions = {}): Pick<SessionMessage, 'isQueued' | 'sendOptions'> => ({ isQueued: true, sendOptions })

/** What was accepted for the running turn, and is not in the model's conversation yet. */
export const undeliveredMessages = ({ undeliveredMessage, steeredMessages }: ManagedSession): QueuedMessage[] =>
  undeliveredMessage ? [undeliveredMessage, ...steeredMessages] : steeredMessages

const NO_LONGER_QUEUED = { isQueued: undefined, sendOptions: undefined }

/** Sends the messages that had to wait, each as a turn of its own. */
export class MessageQueue implements Service<'messageQueue'> {
  constructor(private readonly services: Services) {}

  processNextQueuedMessage(sessionId: string): void {
    const { registry, turnState } = this.services
    const session = registry.get(sessionId)
    if (!session || session.messageQueue.length === 0) return
    const turn = turnState.claim(session)
    if (turn) this.runNext(session, turn)
  }

  runNext(session: ManagedSession, turn: Turn): void {
    const { turnState, transcript, persistence, publisher, turnRunner } = this.services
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
      turnRunner.runTurn(session, turn, entry).catch(error => {
        sessionLog.error(`Error processing queued message of session ${session.id}:`, error)
      })
    })
  }
}
