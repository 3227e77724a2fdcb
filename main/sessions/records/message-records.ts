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

/** The order of the fields stays: the store tells changed messages by their text. */
export function messageToStored({ role, isStreaming, isPending, ...fields }: SessionMessage): StoredMessage {
  return { ...fields, type: role }
}

export function storedToMessage({ type, ...fields }: StoredMessage): SessionMessage {
  return {
    ...fields,
    content: fields.content ?? '',
    role: type,
    timestamp: fields.timestamp ?? Date.now(),
    lane: fields.lane ?? deriveLegacyLane({ type, isIntermediate: fields.isIntermediate }),
  }
}

/** The newest answer that is no narration between tool calls. Thinking counts. */
export const getLastFinalAssistantMessageId = (messages: readonly SessionMessage[]): string | undefined =>
  messages.findLast(({ role, isIntermediate }) => role === 'assistant' && !isIntermediate)?.id
