import type { WithheldAnswer } from '../../../common/sessions/session-types'
import type { ManagedSession } from '../records/managed-session'
import type { NewMessage } from '../registry/transcript'
import { providerAnchors } from '../sources/turn-anchors'
import { isDeliveryCheck } from '../turns/final-file-delivery-guard'
import type { EventServices } from './event-handlers'

type Services = Pick<EventServices, 'transcript' | 'persistence' | 'publisher'>

/**
 * Keeps an answer while the agent is asked about files that it didn't deliver. It is stored with the session, so that
 * nothing that ends the check loses it.
 */
export const withholdAnswer = ({ persistence }: Services, session: ManagedSession, answer: WithheldAnswer) =>
  persistence.saveHeader(session, { withheldAnswer: answer })

/** The check has brought a better answer. */
export const dropWithheldAnswer = ({ persistence }: Services, session: ManagedSession): void =>
  persistence.setHeader(session, { withheldAnswer: undefined })

/** Shows the answer after all. False when there is none. */
export function releaseWithheldAnswer(services: Services, session: ManagedSession): boolean {
  const { transcript, persistence, publisher } = services
  const { withheldAnswer } = session
  if (!withheldAnswer) return false
  const { text, turnId } = withheldAnswer
  dropWithheldAnswer(services, session)
  const { id: messageId, timestamp } = transcript.append(session, withheldMessage(withheldAnswer))
  persistence.persistSession(session, providerAnchors(session, messageId, { turnId }))
  const shown = { text, isIntermediate: false, lane: 'response' as const, turnId, timestamp, messageId }
  publisher.send(session, { type: 'text_complete', ...shown })
  return true
}

export const withheldMessage = ({ text: content, turnId }: WithheldAnswer): NewMessage => ({
  role: 'assistant',
  content,
  turnId,
  isIntermediate: false,
  lane: 'response',
})

/** The user knows nothing of the check. When it fails, the answer that it was about still stands. */
export const isFailureUnseen = ({ lastSent, withheldAnswer }: ManagedSession): boolean =>
  withheldAnswer !== undefined && lastSent !== undefined && isDeliveryCheck(lastSent)
