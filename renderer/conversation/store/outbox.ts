import type { StoredAttachment } from '../../../common/sessions/session-types'
import type { Departure } from '../../shell/bridge/departure'
import type { AITaskMessage } from '../../shell/bridge/task-records'
import { makeOptimisticMessage, newOptimisticMessageId } from '../../shell/bridge/turn-message'

/**
 * A message between the composer and its answer. While it is being prepared (its conversation is opened or made, its files
 * are copied), a stop calls it back at once. When it is sent, only the main process knows whether the model has got it.
 * What comes back is gone from here.
 */
export interface OutgoingMessage {
  /** The main process names the message so, too. */
  id: string
  stage: 'preparing' | 'sent'
  /** The conversation in which it stands. The first message of a new one has none until that is made. */
  taskId?: string
  /** During which visit it was written; see `TaskFacts`. */
  visit: number
  /** The user doesn't see it, and the main process never tells of it. */
  isInternal: boolean
  /** As it stands on the page. */
  shown: AITaskMessage
  copiedFiles: number
  /** Aborted when the user calls the message back. */
  recall: AbortController
  /** The main process has told of it. */
  hasArrived?: boolean
  /** The user has stopped it before it arrived. */
  isStopped?: boolean
  /** A conversation has been made for it, which is empty until the message is sent. */
  onConversation?: (taskId: string) => void
  onReturn?: (reason: ReturnReason) => void
}

/** Unsent: the model never got it. Unanswered: it stands in the conversation, but its turn failed before any answer. */
export type ReturnReason = 'unsent' | 'unanswered'

export interface MessageToPrepare
  extends Partial<Pick<OutgoingMessage, 'taskId' | 'isInternal' | 'onConversation' | 'onReturn'>> {
  content: string
  files?: StoredAttachment[]
}

/** For the same change that puts the message into its conversation, so that it never stands there twice or not at all. */
export const markSent = (
  outgoing: readonly OutgoingMessage[],
  sentId: string | undefined,
  taskId: string,
): readonly OutgoingMessage[] =>
  outgoing.map(message => (message.id === sentId ? { ...message, taskId, stage: 'sent' } : message))

/** Decides the fate of each message that isn't surely with the model yet. Nobody else gives one back. */
export class Outbox {
  constructor(
    private readonly read: () => readonly OutgoingMessage[],
    private readonly write: (messages: readonly OutgoingMessage[]) => void,
  ) {}

  prepare({ content, files, isInternal = false, ...message }: MessageToPrepare, visit: number): OutgoingMessage {
    const id = newOptimisticMessageId()
    const prepared: OutgoingMessage = {
      ...message,
      id,
      stage: 'preparing',
      visit,
      isInternal,
      shown: makeOptimisticMessage(id, content, files),
      copiedFiles: 0,
      recall: new AbortController(),
    }
    this.write([...this.read(), prepared])
    return prepared
  }

  find(id: string): OutgoingMessage | undefined {
    return this.read().find(message => message.id === id)
  }

  /** How the bridge takes it away. */
  departureOf({ id, recall, onConversation }: OutgoingMessage): Departure {
    return {
      messageId: id,
      signal: recall.signal,
      onConversation: made => {
        this.change(id, ({ taskId }) => ({ taskId: taskId ?? made }))
        onConversation?.(made)
      },
      onFileCopied: () => this.change(id, ({ copiedFiles }) => ({ copiedFiles: copiedFiles + 1 })),
    }
  }

  /** True when it has to be stopped again, since the stop came before it. */
  noteArrival(id: string): boolean {
    this.change(id, () => ({ hasArrived: true }))
    return this.find(id)?.isStopped === true
  }

  /** The main process is asked to stop the conversation, and will say which of its messages come back. */
  noteStop(taskId: string): void {
    const sent = this.read().filter(message => message.taskId === taskId)
    for (const { id } of sent) this.change(id, () => ({ isStopped: true }))
    this.giveBack(sent.filter(({ isInternal }) => isInternal).map(({ id }) => id))
  }

  /** The user stops it while it is being prepared. */
  callBack({ id, recall }: OutgoingMessage): void {
    recall.abort()
    this.giveBack([id])
  }

  giveBack(ids: readonly string[], reason: ReturnReason = 'unsent'): void {
    const returned = this.read().filter(({ id }) => ids.includes(id))
    this.remove(returned)
    for (const { onReturn } of returned) onReturn?.(reason)
  }

  /** The turn is over. Its messages have had their answer, or are offered again. */
  settle(taskId: string, isAnswered: boolean): void {
    const settled = this.read().filter(
      message => message.taskId === taskId && (message.hasArrived || (message.isInternal && message.stage === 'sent')),
    )
    if (isAnswered) this.remove(settled)
    else {
      const ids = settled.map(({ id }) => id)
      this.giveBack(ids, 'unanswered')
    }
  }

  /** Its conversation is deleted. What was still being prepared stands nowhere else. */
  forget(taskId: string): void {
    const forgotten = this.read().filter(message => message.taskId === taskId)
    this.remove(forgotten.filter(({ stage }) => stage === 'sent'))
    for (const message of forgotten) this.callBack(message)
  }

  private remove(removed: readonly OutgoingMessage[]): void {
    if (removed.length > 0) this.write(this.read().filter(message => !removed.includes(message)))
  }

  private change(id: string, change: (message: OutgoingMessage) => Partial<OutgoingMessage>): void {
    const messages = this.read()
    const place = messages.findIndex(message => message.id === id)
    const message = messages[place]
    if (message) this.write(messages.with(place, { ...message, ...change(message) }))
  }
}
