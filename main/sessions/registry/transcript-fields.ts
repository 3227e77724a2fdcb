import type { SessionMessage, TokenUsage } from '../../../common/sessions/session-types'

/** Written by `Transcript` alone. */
export interface TranscriptFields {
  /** A message never changes in place: a changed one is a new record in a new list. */
  messages: readonly Readonly<SessionMessage>[]
  /** Until then `messages` is empty, whatever is stored, and the transcript is never written. */
  messagesLoaded: boolean
  /** Messages that changed since the last write, so that the store finds them among the unchanged. */
  changedMessageIds: Set<string>
  lastMessageAt: number
  messageCount?: number
  preview?: string
  lastMessageRole?: string
  lastFinalMessageId?: string
  tokenUsage?: TokenUsage
}
