import type { AITask, AITaskMessage, AITaskUpdateEvent } from '../../shell/bridge/task-records'
import { INTERRUPTION_NOTICE } from '../model/turns'

/** Begins the ids of notices that the page has put there itself. */
const OWN_NOTICE = 'interrupted-'

/** Nothing arrives any more: what has come of a text stays as it is, and a tool that still ran was cut off. */
export function settleMessageAfterStop(message: AITaskMessage): AITaskMessage {
  const { type, isPending, reasoningLoading, status, streamState } = message
  if (!isPending && !reasoningLoading && status !== 'loading') return message
  return {
    ...message,
    isPending: false,
    reasoningLoading: false,
    streamState: streamState === 'pending' ? 'final' : streamState,
    status: status === 'loading' ? (type === 'tool' ? 'abort' : undefined) : status,
  }
}

/** The same list when nothing in it was open. Work that was announced and never finished leaves no line. */
export function settleMessages(messages: AITaskMessage[]): AITaskMessage[] {
  const isAnnounced = ({ type, status }: AITaskMessage) => type === 'system' && status === 'loading'
  const settled = messages.filter(message => !isAnnounced(message)).map(settleMessageAfterStop)
  return settled.length === messages.length && settled.every((message, index) => message === messages[index])
    ? messages
    : settled
}

/** The conversation as the user's stop leaves it, before the main process knows of the stop. */
export const interruptTaskLocally = (task: AITask): AITask => ({
  ...task,
  status: 'interrupted',
  updatedAt: new Date().toISOString(),
  messages: endInterruptedTurn(task.messages, {
    id: OWN_NOTICE + Date.now(),
    type: 'system',
    content: INTERRUPTION_NOTICE,
    timestamp: new Date().toISOString(),
  }),
})

/** Messages that waited for the turn to end. A stop takes them back, and those that the main process names. */
export const getWaitingMessages = (
  messages: readonly AITaskMessage[],
  withdrawnIds: readonly string[] = [],
): AITaskMessage[] =>
  messages.filter(({ id, type, isPending }) => type === 'user' && (isPending || withdrawnIds.includes(id)))

/**
 * Leaves the messages as the main process stores them: without those that still waited, and with its notice in place of
 * the one that the page put there.
 */
export function endInterruptedTurn(
  messages: AITaskMessage[],
  notice?: AITaskMessage,
  withdrawnIds?: readonly string[],
): AITaskMessage[] {
  const waiting = getWaitingMessages(messages, withdrawnIds)
  const said = settleMessages(waiting.length > 0 ? messages.filter(message => !waiting.includes(message)) : messages)
  const turnStart = said.findLastIndex(({ type }) => type === 'user') + 1
  const rest = said.filter(({ id }, index) => index < turnStart || !id.startsWith(OWN_NOTICE))
  return notice && rest.length > 0 ? [...rest, notice] : rest
}

/**
 * Until the main process has heard of the stop, it keeps what the model writes. So does the page, or the conversation would
 * end with other words when it is opened again.
 */
export function addLastWords(messages: AITaskMessage[], { type, message }: AITaskUpdateEvent): AITaskMessage[] {
  const isConfirmed = !messages.at(-1)?.id.startsWith(OWN_NOTICE)
  if (isConfirmed || type !== 'text_delta' || !message || message.startsOver) return messages
  const place = messages.findLastIndex(
    known =>
      (known.type === 'assistant' || known.type === 'reasoning') &&
      (known.id === message.id || (known.turnId !== undefined && known.turnId === message.turnId)),
  )
  const known = messages[place]
  return known ? messages.with(place, { ...known, content: known.content + message.content }) : messages
}
