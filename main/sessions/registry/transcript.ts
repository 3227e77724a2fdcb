import { deriveLegacyLane } from '../../../common/sessions/message-lane'
import type { SessionMessage, TokenUsage } from '../../../common/sessions/session-types'
import type { ManagedSession } from '../records/managed-session'
import { generateMessageId, getLastFinalAssistantMessageId } from '../records/message-records'
import type { MessageClock } from './message-clock'
import type { TranscriptFields } from './transcript-fields'

const PREVIEW_LENGTH = 160

/** The transcript gives it its id, its time and its lane. */
export type NewMessage = Omit<SessionMessage, 'id' | 'timestamp'> & Partial<Pick<SessionMessage, 'id' | 'timestamp'>>

/** What was said in each session. Whoever changes a message does it here, so that the change is also written. */
export class Transcript {
  constructor(private readonly clock: MessageClock) {}

  /**
   * Before the given message, else at the end of what was said. Also keeps the session's counts, preview and last ids.
   * Writing is left to the caller.
   */
  append(session: ManagedSession, { id, timestamp, ...fields }: NewMessage, beforeId?: string): SessionMessage {
    const transcript: TranscriptFields = session
    const { role, isIntermediate } = fields
    const message: SessionMessage = {
      id: id ?? generateMessageId(),
      ...fields,
      timestamp: timestamp ?? this.clock.monotonic(),
      lane: fields.lane ?? deriveLegacyLane({ type: role, isIntermediate }),
    }
    transcript.messages = insertMessage(transcript.messages, message, beforeId)
    if (timestamp === undefined) transcript.lastMessageAt = message.timestamp
    transcript.messageCount = transcript.messages.length
    const isAnswer = role === 'assistant' && !isIntermediate
    if (isAnswer || role === 'user' || role === 'plan') transcript.lastMessageRole = role
    if (isAnswer) transcript.lastFinalMessageId = message.id
    if (role === 'user') transcript.preview ||= previewOf(message)
    return message
  }

  /** Gives the changed message, which is a new record; nothing when there is no such message. */
  change(session: ManagedSession, messageId: string, fields: Partial<SessionMessage>): SessionMessage | undefined {
    const transcript: TranscriptFields = session
    // What is changed is mostly what came last.
    const position = transcript.messages.findLastIndex(({ id }) => id === messageId)
    const message = transcript.messages[position]
    if (!message) return undefined
    const changed = { ...message, ...fields }
    transcript.messages = transcript.messages.with(position, changed)
    transcript.changedMessageIds.add(messageId)
    return changed
  }

  remove(session: ManagedSession, messageIds: readonly string[]): void {
    const transcript: TranscriptFields = session
    const isRemoved = ({ id }: Readonly<SessionMessage>) => messageIds.includes(id)
    for (const { id } of transcript.messages.filter(isRemoved)) transcript.changedMessageIds.add(id)
    transcript.messages = transcript.messages.filter(message => !isRemoved(message))
    updateCounts(transcript)
  }

  /** The whole transcript as it was stored, and what follows from it. Without one the session begins anew. */
  restore(session: ManagedSession, stored?: { messages: SessionMessage[]; tokenUsage?: TokenUsage }): void {
    const transcript: TranscriptFields = session
    if (stored) {
      transcript.messages = stored.messages
      transcript.tokenUsage = stored.tokenUsage
    }
    transcript.messagesLoaded = true
    updateCounts(transcript)
  }

  setTokenUsage(session: ManagedSession, usage: TokenUsage): void {
    const transcript: TranscriptFields = session
    transcript.tokenUsage = usage
  }

  /** Gives the ids of the messages that changed, and forgets them. */
  takeChangedIds({ changedMessageIds }: ManagedSession): string[] {
    const ids = [...changedMessageIds]
    changedMessageIds.clear()
    return ids
  }
}

/** Messages that wait for their turn stay at the end, so that each answer follows its question. */
function insertMessage(
  messages: readonly Readonly<SessionMessage>[],
  message: SessionMessage,
  beforeId?: string,
): SessionMessage[] {
  const before = beforeId === undefined ? -1 : messages.findLastIndex(({ id }) => id === beforeId)
  const end = message.isQueued ? messages.length : messages.findLastIndex(({ isQueued }) => !isQueued) + 1
  return messages.toSpliced(before < 0 ? end : before, 0, message)
}

/** What follows from the transcript as a whole. */
function updateCounts(transcript: TranscriptFields): void {
  const { messages } = transcript
  const firstUserMessage = messages.find(({ role }) => role === 'user')
  transcript.messageCount = messages.length
  transcript.lastFinalMessageId = getLastFinalAssistantMessageId(messages)
  transcript.preview = firstUserMessage && previewOf(firstUserMessage)
}

const previewOf = ({ content }: Pick<SessionMessage, 'content'>): string =>
  content.replace(/\s+/g, ' ').trim().slice(0, PREVIEW_LENGTH)
