import { pushes } from '../../../common/ipc/channels/pushes'
import { isRecord } from '../../../common/is-record'
import { parseError } from '../../../common/sessions/parse-error'
import type { SessionEvent } from '../../../common/sessions/session-events'
import { getAiApi } from './bridge'
import { mapDrellisEvent } from './map-session-event'
import type { AITaskUpdateEvent } from './task-records'

type Subscriber = (update: AITaskUpdateEvent) => void

const subscribers = new Set<Subscriber>()

/** Hears the changes of all conversations of all partners until the returned function is called. */
export function onTaskUpdate(callback: Subscriber): () => void {
  const subscriber: Subscriber = update => callback(update)
  const stop = onSessionEvent(event => {
    const update = mapDrellisEvent(event)
    if (update) subscriber(update)
  })
  subscribers.add(subscriber)
  return () => {
    subscribers.delete(subscriber)
    stop()
  }
}

/**
 * Nobody waits for the answer, which comes when the turn has ended. A message that could not be sent ends its conversation
 * as failed, and is named as one that the model never got.
 */
export async function sendInBackground(sessionId: string, messageId: string | undefined, send: () => Promise<void>) {
  let isFailureKnown = false
  const stop = onSessionEvent(event => {
    if (event.sessionId === sessionId) isFailureKnown ||= event.type === 'error' || event.type === 'typed_error'
  })
  try {
    await send()
  } catch (error) {
    console.error('发送消息失败:', error)
    if (!isFailureKnown) announceFailure(sessionId, messageId, parseError(error).message)
  } finally {
    stop()
  }
}

function announceFailure(sessionId: string, messageId: string | undefined, error: string) {
  const update = mapDrellisEvent({ type: 'error', sessionId, error })
  if (!update) return
  for (const subscriber of subscribers) subscriber({ ...update, ...(messageId && { withdrawnIds: [messageId] }) })
}

const onSessionEvent = (listener: (event: SessionEvent) => void) =>
  getAiApi().on(pushes.sessionEvent.channel, (...args: unknown[]) => {
    const event = findSessionEvent(args)
    if (event) listener(event)
  })

/** The record that says whom the event concerns comes first; it has neither type nor session. */
export function findSessionEvent(args: readonly unknown[]): SessionEvent | undefined {
  for (const value of args) {
    if (!isRecord(value)) continue
    // Only the session manager sends on this channel.
    if (value.type && value.sessionId) return value as unknown as SessionEvent
    const inner = findSessionEvent([value.event, value.payload, value.data])
    if (inner) return inner
  }
  return undefined
}
