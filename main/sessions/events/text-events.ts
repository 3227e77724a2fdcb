/*
 * Collects the agent's streamed text and reasoning on the session and turns them into transcript
 * messages. Deltas grow the streaming fields and are queued for the pages; a completion stores the
 * whole and clears the fields. When a stop or failure cuts in, the part so far is stored, and a
 * completion that still comes replaces it. The session's delivery guard can hold text back from
 * the pages, or withhold a finished answer until a delivery check has run.
 */
import type { SessionMessage } from '../../../common/sessions/session-types'
import type { AgentEventOf } from '../../agent/events/agent-event'
import { getLlmConnection } from '../../config/llm/llm-connections'
import type { ManagedSession } from '../records/managed-session'
import type { NewMessage } from '../registry/transcript'
import { sessionRuntimeHooks } from '../session-runtime-hooks'
import { providerAnchors } from '../sources/turn-anchors'
import { FINAL_FILE_DELIVERY_CHECK_PROMPT } from '../turns/final-file-delivery-guard'
import type { EventHandlers, EventServices } from './event-handlers'
import type { StreamingFields } from './streaming-fields'
import { dropWithheldAnswer, withholdAnswer } from './withheld-answer'

export const textEvents: EventHandlers<'text_delta' | 'text_complete' | 'thinking_delta' | 'thinking_complete'> = {
  text_delta({ deltas }, session, event) {
    const streaming: StreamingFields = session
    // What a failed turn left behind doesn't belong to this answer.
    if (event.startsOver || event.turnId !== streaming.streamingTurnId) endStreamedText(session)
    // The turn id is set after the comparison above, which needs the old one to notice a new turn.
    streaming.streamingTurnId = event.turnId
    // Only the first piece of a text sets this mark; later it tells which user messages came in
    // while the text grew.
    if (!streaming.streamingText) streaming.streamedAfterId = session.messages.at(-1)?.id
    streaming.streamingText += event.text
    if (!session.finalFileDeliveryGuard.shouldBufferText()) deltas.queueDelta(session, event)
  },

  async text_complete(services, session, event) {
    const { deltas, persistence, publisher, turnState } = services
    const { text, isIntermediate, lane, turnId, parentToolUseId } = event
    // The guard may ask for a check instead of accepting the answer. Then the queued delta is
    // dropped, the check goes to the front of the queue, and the answer is withheld rather than
    // stored as a message here.
    if (session.finalFileDeliveryGuard.completeText({ isIntermediate }) === 'request-delivery-check') {
      deltas.discardPendingDelta(session.id)
      endStreamedText(session)
      const check = { message: FINAL_FILE_DELIVERY_CHECK_PROMPT, options: { internal: true } }
      turnState.enqueue(session, check, 'first')
      return withholdAnswer(services, session, { text, turnId })
    }
    if (!isIntermediate) dropWithheldAnswer(services, session)
    // The last queued delta goes out before text_complete, so no piece of the text follows its
    // end.
    deltas.flushDelta(session)
    // This reads the turn id, the mark and the kept message from the streaming fields, so it must
    // run before endStreamedText clears them.
    const { id: messageId, timestamp } = storeText(services, session, event)
    endStreamedText(session)
    if (!isIntermediate) await secureFinalAnswer(services, session, event, messageId)
    const origin = { turnId, parentToolUseId }
    publisher.send(session, { type: 'text_complete', text, isIntermediate, lane, ...origin, timestamp, messageId })
    if (isIntermediate) persistence.persistSession(session)
  },

  thinking_delta({ deltas }, session, event) {
    const streaming: StreamingFields = session
    const { turnId } = event
    // Pieces of the same turn add up: "Let " and "me" give "Let me". Another turn starts from an
    // empty text.
    const earlier = streaming.streamingThinking?.turnId === turnId ? streaming.streamingThinking?.text : ''
    streaming.streamingThinking = { text: `${earlier ?? ''}${event.text}`, turnId }
    deltas.queueThinkingDelta(session, event)
  },

  thinking_complete: storeThinking,
}

/**
 * Serves both the finished event and keepStreamedText, which passes the partial reasoning in the
 * same shape.
 */
function storeThinking(
  { deltas, transcript, publisher, persistence }: EventServices,
  session: ManagedSession,
  { text, redacted, turnId, parentToolUseId }: Omit<AgentEventOf<'thinking_complete'>, 'type'>,
): void {
  const streaming: StreamingFields = session
  streaming.streamingThinking = undefined
  deltas.flushThinkingDelta(session)
  const fields = { content: text, lane: 'thinking', redactedThinking: redacted, turnId, parentToolUseId } as const
  // After a stop, the whole of it may still come.
  const kept = session.messages.findLast(message => message.lane === 'thinking' && message.turnId === turnId)
  // With "Let me" kept, a whole text "Let me see" changes that message. A text with another
  // beginning is a separate block of the turn and is appended, as it is when the change finds
  // nothing.
  const whole = kept?.content && text.startsWith(kept.content) && transcript.change(session, kept.id, fields)
  const { id: messageId, timestamp } = whole || transcript.append(session, { role: 'assistant', ...fields })
  const origin = { turnId, parentToolUseId }
  publisher.send(session, { type: 'thinking_complete', text, redacted, ...origin, timestamp, messageId })
  persistence.persistSession(session)
}

function storeText({ transcript }: EventServices, session: ManagedSession, event: AgentEventOf<'text_complete'>) {
  const { text: content, isIntermediate, lane, turnId, parentToolUseId } = event
  const fields = { content, isIntermediate, lane, turnId, parentToolUseId }
  const isStreamed = turnId !== undefined && turnId === session.streamingTurnId
  // Only a text of the turn that was streaming may replace the kept part; otherwise it becomes a
  // message of its own.
  const kept = isStreamed && session.keptMessageId && transcript.change(session, session.keptMessageId, fields)
  if (kept) return kept
  const laterMessageId = isStreamed ? findInterjection(session) : undefined
  return transcript.append(session, { role: 'assistant', ...fields }, laterMessageId)
}

/** What the user wrote while the text grew. On the page it stands below the text. */
function findInterjection({ messages, streamedAfterId }: ManagedSession): string | undefined {
  // With the mark on m1, followed by a queued user message m2 and a sent one m3, the result is m3.
  // If the mark is unset or its message is gone, there is no interjection.
  const start = messages.findLastIndex(({ id }) => id === streamedAfterId)
  const written = messages.slice(start + 1).find(({ role, isQueued }) => role === 'user' && !isQueued)
  return start < 0 ? undefined : written?.id
}

/**
 * The turn id stays, because text_delta compares the next piece with it.
 */
function endStreamedText(session: ManagedSession): void {
  const streaming: StreamingFields = session
  streaming.streamingText = ''
  streaming.streamedAfterId = undefined
  streaming.keptMessageId = undefined
}

/** The answer is on disk, and its task knows of it, before anybody sees it as finished. */
async function secureFinalAnswer(
  { persistence, contentRun }: EventServices,
  session: ManagedSession,
  { turnId, sdkTurnAnchor }: AgentEventOf<'text_complete'>,
  messageId: string,
): Promise<void> {
  const { id, sdkSessionId, llmConnection } = session
  persistence.persistSession(session, providerAnchors(session, messageId, { turnId, sdkTurnAnchor }))
  // text_complete awaits this function before it publishes, so the flush has to be awaited here
  // too.
  await persistence.flushSession(id)

  const providerTurnId = turnId ?? sdkTurnAnchor
  // Without both ids there is no provider turn to bind, but the answer is already saved.
  if (!providerTurnId || !sdkSessionId) return
  await sessionRuntimeHooks().bindWorkspaceTaskProviderTurn({
    ...contentRun.fileResourceRuntimeContext(session),
    provider: (llmConnection && getLlmConnection(llmConnection)?.providerType) || llmConnection || 'unknown',
    providerSessionId: sdkSessionId,
    providerTurnId,
  })
}

/** A stop or a failure cuts the answer off. What the user has read of it stays in the transcript. */
export function keepStreamedText(services: EventServices, session: ManagedSession): void {
  // Reasoning is stored first, so that it stands above the text it led to.
  if (session.streamingThinking) storeThinking(services, session, session.streamingThinking)
  const message = streamedText(services, session)
  if (!message) return
  const streaming: StreamingFields = session
  const { id: messageId, timestamp } = services.transcript.append(session, message, findInterjection(session))
  // A later text_complete of this turn finds the message by this id and changes it instead of
  // adding a second one.
  streaming.keptMessageId = messageId
  // Emptying the text keeps a second call, such as an error after a stop, from storing the same
  // words again.
  streaming.streamingText = ''
  services.persistence.persistSession(session)
  if (!session.finalFileDeliveryGuard.shouldBufferText()) return
  // The pages have none of it yet.
  const { content: text, turnId, isIntermediate, lane = 'response' } = message
  services.publisher.send(session, { type: 'text_complete', text, turnId, isIntermediate, lane, timestamp, messageId })
}

/**
 * Gives a reader in mid-stream the answer so far as a pending message, without adding it to the
 * transcript. There is none when the session is idle, the guard holds the text back or no text has
 * come.
 */
export function streamedMessage(services: EventServices, session: ManagedSession): SessionMessage | undefined {
  const isShown = session.isProcessing && !session.finalFileDeliveryGuard.shouldBufferText()
  const message = isShown && streamedText(services, session)
  if (!message) return undefined
  const id = `assistant-${message.turnId ?? session.id}`
  return { ...message, id, isPending: true, timestamp: services.clock.monotonic() }
}

function streamedText({ deltas }: EventServices, session: ManagedSession): NewMessage | undefined {
  // Whoever reads the text now gets the coming deltas on top of it.
  deltas.flushDelta(session)
  const { streamingText: content, streamingTurnId: turnId, messages, withheldAnswer } = session
  if (!content) return undefined
  // Text that a tool call follows is no answer, and neither are the first words of one while a whole one waits.
  const hasCall = messages.some(message => message.role === 'tool' && message.turnId === turnId)
  const isIntermediate = hasCall || withheldAnswer !== undefined
  return { role: 'assistant', content, turnId, isIntermediate, lane: isIntermediate ? 'narration' : 'response' }
}
