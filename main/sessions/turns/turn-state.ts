import type { SessionEventPublisher } from '../events/session-event-publisher'
import type { ManagedSession } from '../records/managed-session'
import type { SessionPersistence } from '../registry/session-persistence'
import type { Transcript } from '../registry/transcript'
import { sessionRuntimeHooks } from '../session-runtime-hooks'
import { queuedFields, undeliveredMessages } from './queued-messages'
import type { QueuedMessage, Turn, TurnFields } from './turn-fields'

/** What was known of a turn that has just ended. */
export type EndedTurn = Pick<
  TurnFields,
  'currentClientTurnId' | 'turnStartFinalMessageId' | 'currentContentExecutionRunId'
>

/** What a turn starts with. */
export type TurnStart = Pick<TurnFields, 'currentClientTurnId' | 'turnStartFinalMessageId'> & {
  lastSent: QueuedMessage
}

/** Which turn a session is in, and what waits for its end. A session has one turn at a time. */
export class TurnState {
  constructor(
    private readonly transcript: Transcript,
    private readonly persistence: SessionPersistence,
    private readonly publisher: SessionEventPublisher,
  ) {}

  /** The turn is the caller's from this moment on. Nothing when the session has one already. */
  claim(session: ManagedSession): Turn | undefined {
    return session.turnPhase === 'idle' ? this.passOn(session) : undefined
  }

  /** From one turn's ending straight to the next turn, so that no message can come between them. */
  passOn(session: ManagedSession): Turn {
    const fields: TurnFields = session
    fields.turnPhase = 'preparing'
    fields.processingGeneration += 1
    return { sessionId: session.id, generation: fields.processingGeneration }
  }

  /** The pages show the session as working. */
  start(session: ManagedSession, start: TurnStart): void {
    const fields: TurnFields = session
    Object.assign(fields, start)
    if (fields.isProcessing) return
    fields.isProcessing = true
    sessionRuntimeHooks().onSessionStarted()
  }

  /** From preparing to running: the agent has the message. */
  startChat(session: ManagedSession): void {
    const fields: TurnFields = session
    fields.turnPhase = 'running'
  }

  /** The turn that has not ended yet. */
  currentTurn({ id, turnPhase, processingGeneration }: ManagedSession): Turn | undefined {
    const hasTurn = turnPhase === 'preparing' || turnPhase === 'running'
    return hasTurn ? { sessionId: id, generation: processingGeneration } : undefined
  }

  isCurrent(session: ManagedSession, { generation }: Turn): boolean {
    return this.currentTurn(session)?.generation === generation
  }

  /** Whether the turn must not go on, because the user stopped it or the session is gone. */
  isCancelled(session: ManagedSession, turn: Turn): boolean {
    const { persistence } = this
    const isGone = persistence.isAbandoned(session) || persistence.isClosed()
    return isGone || session.stopRequested === true || !this.isCurrent(session, turn)
  }

  requestStop(session: ManagedSession): void {
    const fields: TurnFields = session
    fields.stopRequested = true
    if (fields.turnPhase === 'running') this.noteCutOff(session)
  }

  /** The agent is told to drop its answer, because a new message is more urgent. */
  noteCutOff(session: ManagedSession): void {
    const fields: TurnFields = session
    fields.isCutOff = true
    fields.wasInterrupted = true
  }

  /** Takes and clears everything of the turn at once. Nothing when it is no longer the current one. */
  end(session: ManagedSession, turn: Turn): EndedTurn | undefined {
    if (!this.isCurrent(session, turn)) return undefined
    const fields: TurnFields = session
    const { currentClientTurnId, turnStartFinalMessageId, currentContentExecutionRunId } = fields
    fields.turnPhase = 'ending'
    fields.currentContentExecutionRunId = undefined
    clearTurn(fields)
    return { currentClientTurnId, turnStartFinalMessageId, currentContentExecutionRunId }
  }

  /** After the ending: the session is free again. */
  release(session: ManagedSession): void {
    const fields: TurnFields = session
    fields.turnPhase = 'idle'
  }

  /** The user has to act, so the session is idle at once, while the old stream still runs out. */
  handOff(session: ManagedSession): void {
    const fields: TurnFields = session
    if (!this.currentTurn(session)) return
    // The next turn goes on with the same content run.
    fields.turnPhase = 'idle'
    clearTurn(fields)
  }

  setCurrentTurn(
    session: ManagedSession,
    change: Pick<
      Partial<TurnFields>,
      'currentAllowSessionMetadataMutators' | 'currentContentExecutionRunId' | 'hasSourcesOfRole'
    >,
  ): void {
    const fields: TurnFields = session
    Object.assign(fields, change)
  }

  setInterrupted(session: ManagedSession, wasInterrupted: boolean): void {
    const fields: TurnFields = session
    fields.wasInterrupted = wasInterrupted
  }

  enqueue(session: ManagedSession, entry: QueuedMessage, place: 'first' | 'last' = 'last'): void {
    const fields: TurnFields = session
    fields.messageQueue = place === 'first' ? [entry, ...fields.messageQueue] : [...fields.messageQueue, entry]
  }

  /** The turn's own message goes out once more, before everything that waits. */
  retry(session: ManagedSession, reason: Pick<QueuedMessage, 'authRetry' | 'activationRetry'>): void {
    const fields: TurnFields = session
    if (!fields.lastSent) return
    this.enqueue(session, { ...fields.lastSent, ...reason }, 'first')
    if (reason.authRetry) fields.authRetryInProgress = true
  }

  /** There is no sign-in with which the turn's message could go out once more. */
  giveUpAuthRetry(session: ManagedSession): void {
    const fields: TurnFields = session
    fields.messageQueue = fields.messageQueue.filter(({ authRetry }) => !authRetry)
  }

  takeNext(session: ManagedSession): QueuedMessage | undefined {
    const fields: TurnFields = session
    const [next, ...others] = fields.messageQueue
    fields.messageQueue = others
    return next
  }

  /** Empties the queue. */
  takeQueue(session: ManagedSession): QueuedMessage[] {
    const fields: TurnFields = session
    const entries = fields.messageQueue
    fields.messageQueue = []
    return entries
  }

  noteSteered(session: ManagedSession, entry: QueuedMessage): void {
    const fields: TurnFields = session
    fields.steeredMessages = [...fields.steeredMessages, entry]
  }

  /** The turn's own message is on its way. */
  noteSending(session: ManagedSession, entry: QueuedMessage): void {
    const fields: TurnFields = session
    // The model has had a message that goes out again.
    if (entry.messageId && !entry.authRetry && !entry.activationRetry) fields.undeliveredMessage = entry
  }

  /** The turn's own message waits for a model that takes it: a quit keeps it for the next start. */
  noteWaiting(session: ManagedSession): void {
    const fields: TurnFields = session
    const { lastSent } = fields
    if (!lastSent?.messageId) return
    // The model has had it, so a stop leaves it in the conversation.
    fields.undeliveredMessage = { ...lastSent, authRetry: {} }
    this.persistence.persistNow(session, [lastSent.messageId])
  }

  /** The model's conversation holds these messages: they are never sent again, and no stop gives them back. */
  noteDelivered(session: ManagedSession, messageIds: readonly string[]): void {
    const fields: TurnFields = session
    const isDelivered = ({ messageId = '' }: QueuedMessage) => messageIds.includes(messageId)
    if (fields.undeliveredMessage && isDelivered(fields.undeliveredMessage)) fields.undeliveredMessage = undefined
    fields.steeredMessages = fields.steeredMessages.filter(entry => !isDelivered(entry))
    this.persistence.persistNow(session, messageIds)
  }

  /** Gives up the turn's messages that the model has not got. */
  takeUndelivered(session: ManagedSession): QueuedMessage[] {
    const fields: TurnFields = session
    const entries = undeliveredMessages(session)
    fields.undeliveredMessage = undefined
    fields.steeredMessages = []
    return entries
  }

  /** What was steered and never reached the model goes to the front of the queue. */
  requeueSteered(session: ManagedSession): void {
    const fields: TurnFields = session
    const { steeredMessages, messageQueue } = fields
    if (steeredMessages.length === 0) return
    const nextId = session.messages.find(({ isQueued }) => isQueued)?.id
    for (const entry of steeredMessages) this.markAsQueued(session, entry, nextId)
    // Only the turn's own message, when it goes out again, is older.
    const retries = messageQueue.filter(({ authRetry, activationRetry }) => authRetry || activationRetry)
    fields.messageQueue = [...retries, ...steeredMessages, ...messageQueue.filter(entry => !retries.includes(entry))]
    fields.steeredMessages = []
  }

  /** It stands after the answer that it came too late for. */
  private markAsQueued(session: ManagedSession, { messageId, options }: QueuedMessage, beforeId?: string): void {
    const { transcript, publisher } = this
    const message = session.messages.find(({ id }) => id === messageId)
    if (!message) return
    transcript.remove(session, [message.id])
    const queued = transcript.append(session, { ...message, ...queuedFields(options) }, beforeId)
    const { optimisticMessageId } = options ?? {}
    publisher.send(session, { type: 'user_message', message: queued, status: 'queued', optimisticMessageId })
  }
}

/** Steered messages stay: the stream may still give them back. */
function clearTurn(fields: TurnFields): void {
  fields.undeliveredMessage = undefined
  fields.stopRequested = undefined
  fields.isCutOff = undefined
  fields.authRetryInProgress = undefined
  fields.currentAllowSessionMetadataMutators = undefined
  fields.currentClientTurnId = undefined
  fields.turnStartFinalMessageId = undefined
  if (!fields.isProcessing) return
  fields.isProcessing = false
  sessionRuntimeHooks().onSessionStopped()
}
