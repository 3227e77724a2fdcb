import type { SendMessageOptions, SessionMessage } from '../../../common/sessions/session-types'
import type { ManagedSession } from '../records/managed-session'
import type { QueuedMessage } from './turn-fields'

/** What the transcript keeps of a message that waits, besides its text and files. */
export const queuedFields = ({
  badges: _,
  optimisticMessageId: _id,
  ...sendOptions
}: SendMessageOptions = {}): Pick<SessionMessage, 'isQueued' | 'sendOptions'> => ({ isQueued: true, sendOptions })

/** What was accepted for the running turn, and is not in the model's conversation yet. */
export const undeliveredMessages = ({ undeliveredMessage, steeredMessages }: ManagedSession): QueuedMessage[] =>
  undeliveredMessage ? [undeliveredMessage, ...steeredMessages] : steeredMessages
