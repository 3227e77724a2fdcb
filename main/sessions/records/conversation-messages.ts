import type { SessionMessage } from '../../../common/sessions/session-types'
import type { RecoveryMessage } from '../../agent/backend/backend-types'

/** What the user and the agent said to each other, without the narration between tool calls. */
export const conversationMessages = (messages: readonly Readonly<SessionMessage>[]): RecoveryMessage[] =>
  messages.flatMap(({ role, isIntermediate, content }) =>
    !isIntermediate && (role === 'user' || role === 'assistant') ? [{ type: role, content }] : [],
  )
