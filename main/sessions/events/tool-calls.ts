import type { SessionMessage } from '../../../common/sessions/session-types'
import type { ManagedSession } from '../records/managed-session'

/** The message of a tool call. Mostly it is one of the last. */
export const findToolCall = (
  { messages }: Pick<ManagedSession, 'messages'>,
  toolUseId: string,
): Readonly<SessionMessage> | undefined =>
  messages.findLast(message => message.role === 'tool' && message.toolUseId === toolUseId)

export const isTerminal = ({ toolStatus }: Pick<SessionMessage, 'toolStatus'>): boolean =>
  toolStatus === 'completed' || toolStatus === 'error'
