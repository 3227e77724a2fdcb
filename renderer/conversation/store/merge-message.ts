import type { SessionEventType } from '../../../common/sessions/session-events'
import { mergeCompletedStreamTextMessage } from '../../shell/bridge/stream-text'
import type { AITaskMessage } from '../../shell/bridge/task-records'

/**
 * Puts the message of one event into a transcript. A message that is there already keeps its id and the time at which it
 * began, so it stays in its place on the page.
 */
export function upsertMessage(
  messages: readonly AITaskMessage[],
  next: AITaskMessage,
  eventType: SessionEventType,
): AITaskMessage[] {
  const place = findPlace(messages, next, eventType)
  const current = messages[place]
  if (!current) return appendMessage(messages, next)
  const merged = merge(current, next, eventType)
  if (!isWaiting(current) || isWaiting(merged)) return messages.with(place, merged)
  // Its turn begins, below the answer that it waited for.
  const others = messages.toSpliced(place, 1)
  return [...others.filter(message => !isWaiting(message)), merged, ...others.filter(isWaiting)]
}

/** A message of the user that the running turn has to end for. */
const isWaiting = ({ type, isPending }: AITaskMessage): boolean => type === 'user' && isPending === true

/** Whether the transcript has the message, also when it was read from the store, where it has another id. */
export const isKnownUserMessage = (messages: readonly AITaskMessage[], message: AITaskMessage): boolean =>
  messages.some(known => isSameUserMessage(known, message))

const isSameUserMessage = (known: AITaskMessage, { id, type, timestamp, content }: AITaskMessage): boolean =>
  known.id === id ||
  (type === 'user' && known.type === type && known.timestamp === timestamp && known.content === content)

function findPlace(messages: readonly AITaskMessage[], next: AITaskMessage, eventType: SessionEventType): number {
  const isSameText = STREAMED_TYPES[eventType]
  const streaming = isSameText ? messages.findLastIndex(known => isSameText(known) && isStillWritten(known, next)) : -1
  // A finished text is never written on: without ids of its own, a model's second text looks like its first.
  if (streaming >= 0 || eventType === 'text_delta' || eventType === 'thinking_delta') return streaming
  switch (next.type) {
    case 'user':
      return messages.findLastIndex(known => isSameUserMessage(known, next))
    case 'tool':
      return messages.findLastIndex(
        ({ id, toolUseId }) => id === next.id || (toolUseId && toolUseId === next.toolUseId),
      )
    case 'system':
      // Each compaction has its own line, though they all come under one id.
      return messages.findLastIndex(({ id, status }) => status === 'loading' && id.startsWith(next.id))
    default:
      return messages.findLastIndex(({ id }) => id === next.id)
  }
}

const isText = ({ type }: AITaskMessage): boolean => type === 'assistant' || type === 'reasoning'
const isThought = ({ type }: AITaskMessage): boolean => type === 'thought'

const STREAMED_TYPES: Partial<Record<SessionEventType, (message: AITaskMessage) => boolean>> = {
  text_delta: isText,
  text_complete: isText,
  thinking_delta: isThought,
  thinking_complete: isThought,
}

const isStillWritten = (known: AITaskMessage, { id, turnId }: AITaskMessage): boolean =>
  Boolean(known.isPending) && (known.id === id || known.turnId === turnId)

function merge(current: AITaskMessage, next: AITaskMessage, eventType: SessionEventType): AITaskMessage {
  const { id, timestamp } = current
  switch (eventType) {
    case 'text_delta':
      return {
        ...current,
        ...next,
        id,
        timestamp,
        type: current.type === 'reasoning' ? 'reasoning' : next.type,
        content: next.startsOver ? next.content : current.content + next.content,
        isIntermediate: Boolean(current.isIntermediate || next.isIntermediate),
        reasoningLoading: Boolean(current.reasoningLoading || next.reasoningLoading),
      }
    case 'thinking_delta':
      return { ...current, ...next, id, timestamp, content: current.content + next.content }
    case 'text_complete':
      // With the time that is stored, so that the reopened conversation shows the same.
      return mergeCompletedStreamTextMessage(current, next)
    case 'user_message':
      return { ...current, ...next, id }
    case 'tool_result':
      // The result comes without the name under which the call is shown.
      return { ...current, ...next, id, timestamp, toolName: current.toolName ?? next.toolName }
    default:
      return { ...current, ...next, id, timestamp }
  }
}

/** Under another id when its own is taken. */
export function appendMessage(messages: readonly AITaskMessage[], next: AITaskMessage): AITaskMessage[] {
  const isTaken = (wanted: string) => messages.some(({ id }) => id === wanted)
  let id = next.id
  for (let number = 2; isTaken(id); number += 1) id = `${next.id}-${number}`
  return [...messages, id === next.id ? next : { ...next, id }]
}
