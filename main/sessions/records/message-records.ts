/*
 * Turns messages from the form used in memory into the stored one and back, where `role` is called
 * `type`. Both directions fill the same weak map, so a record that was read or written once gives
 * the same stored object again. This holds only while records are replaced and not changed in
 * place: a field set on a known record would never be written.
 */
import { deriveLegacyLane } from '../../../common/sessions/message-lane'
import type { SessionMessage, StoredMessage, TokenUsage } from '../../../common/sessions/session-types'

export const DEFAULT_TOKEN_USAGE: Readonly<TokenUsage> = {
  inputTokens: 0,
  outputTokens: 0,
  totalTokens: 0,
  contextTokens: 0,
  costUsd: 0,
}

export const generateMessageId = (): string => `msg-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`

/** Long conversations are written again and again, while most of their messages stay the same records. */
const storedForms = new WeakMap<Readonly<SessionMessage>, StoredMessage>()

export function messageToStored(message: Readonly<SessionMessage>): StoredMessage {
  const known = storedForms.get(message)
  if (known) return known
  // The two flags of a running turn are left out, so they don't survive a reload.
  const { role, isStreaming, isPending, ...fields } = message
  const stored = { ...fields, type: role }
  storedForms.set(message, stored)
  return stored
}

export function storedToMessage(stored: StoredMessage): SessionMessage {
  const { type, ...fields } = stored
  const message: SessionMessage = {
    ...fields,
    content: fields.content ?? '',
    role: type,
    timestamp: fields.timestamp ?? Date.now(),
    lane: fields.lane ?? deriveLegacyLane({ type, isIntermediate: fields.isIntermediate }),
  }
  // The stored form is kept as it was read. Defaults filled in above, such as the present time for
  // a missing timestamp, don't get into it.
  storedForms.set(message, stored)
  return message
}

/** The newest answer that is no narration between tool calls. Thinking counts. */
export const getLastFinalAssistantMessageId = (messages: readonly Readonly<SessionMessage>[]): string | undefined =>
  messages.findLast(({ role, isIntermediate }) => role === 'assistant' && !isIntermediate)?.id
