import type { ManagedSession } from '../records/managed-session'
import { sessionRuntimeHooks } from '../session-runtime-hooks'
import type { Service, SessionServices } from '../session-services'
import { queuedFields, undeliveredMessages } from './message-queue'
import type { QueuedMessage, Turn, TurnFields } from './turn-fields'
import type { EndedTurn, TurnStart } from './turn-services'

/** Which turn a session is in, and what waits for its end. A session has one turn at a time. */
export class TurnState implements Service<'turnState'> {
  constructor(private readonly services: Pick<SessionServices, 'persistence' | 'transcript' | 'publisher'>) {}

  claim(session: ManagedSession): Turn | undefined {
    return session.turnPhase === 'idle' ? this.passOn(session) : undefined
  }

  passOn(session: ManagedSession): Turn {
    const fields: TurnFields = session
    fields.turnPhase = 'preparing'
    fields.processingGeneration += 1
    return { sessionId: session.id, generation: fields.processingGeneration }
  }

  start(session: ManagedSession, start: TurnStart): void {
    const fields: TurnFields = session
    Object.assign(fields, start)
    if (fields.isProcessing) return
    fields.isProcessing = true
    sessionRuntimeHooks().onSessionStarted()
  }

  startChat(session: ManagedSession): void {
    const fields: TurnFields = session
    fields.turnPhase = 'running'
  }

  currentTurn({ id, turnPhase, processingGeneration }: ManagedSession): Turn | undefined {
    const hasTurn = turnPhase === 'preparing' || turnPhase === 'running'
    return hasTurn ? { sessionId: id, generation: processingGeneration } : undefined
  }

  isCurrent(session: ManagedSession, { generation }: Turn): boolean {
    return this.currentTurn(session)?.generation === generation
  }

  isCancelled(session: ManagedSession, turn: Turn): boolean {
    const { persistence } = this.services
    const isGone = persistence.isAbandoned(session) || persistence.isClosed()
    return isGone || session.stopRequested === true || !this.isCurrent(session, turn)
  }

  requestStop(session: ManagedSession): void {
    const fields: TurnFields = session
    fields.stopRequested = true
    if (fields.turnPhase === 'running') this.noteCutOff(session)
  }

  noteCutOff(session: ManagedSession): void {
    const fields: TurnFields = session
    fields.isCutOff = true
    fields.wasInterrupted = true
  }

  end(session: ManagedSession, turn: Turn): EndedTurn | undefined {
    if (!this.isCurrent(session, turn)) return undefined
    const fields: TurnFields = session
    const { currentClientTurnId, turnStartFinalMessageId, currentContentExecutionRunId } = fields
    fields.turnPhase = 'ending'
    fields.currentContentExecutionRunId = undefined
    clearTurn(fields)
    return { currentClientTurnId, turnStartFinalMessageId, currentContentExecutionRunId }
  }

  release(session: ManagedSession): void {
    const fields: TurnFields = session
    fields.turnPhase = 'idle'
  }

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

  retry(session: ManagedSession, reason: Pick<QueuedMessage, 'authRetry' | 'activationRetry'>): void {
    const fields: TurnFields = session
    if (!fields.lastSent) return
    this.enqueue(session, { ...fields.lastSent, ...reason }, 'first')
    if (reason.authRetry) fields.authRetryInProgress = true
  }

  takeNext(session: ManagedSession): QueuedMessage | undefined {
    const fields: TurnFields = session
    const [next, ...others] = fields.messageQueue
    fields.messageQueue = others
    return next
  }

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

  noteSending(session: ManagedSession, entry: QueuedMessage): void {
    const fields: TurnFields = session
    // The model has had a message that goes out again.
    if (entry.messageId && !entry.authRetry && !entry.activationRetry) fields.undeliveredMessage = entry
  }

  noteDelivered(session: ManagedSession, messageIds: readonly string[]): void {
    const fields: TurnFields = session
    const isDelivered = ({ messageId = '' }: QueuedMessage) => messageIds.includes(messageId)
    if (fields.undeliveredMessage && isDelivered(fields.undeliveredMessage)) fields.undeliveredMessage = undefined
    fields.steeredMessages = fields.steeredMessages.filter(entry => !isDelivered(entry))
    this.services.persistence.persistNow(session, messageIds)
  }

  takeUndelivered(session: ManagedSession): QueuedMessage[] {
    const fields: TurnFields = session
    const entries = undeliveredMessages(session)
    fields.undeliveredMessage = undefined
    fields.steeredMessages = []
    return entries
  }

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
    const { transcript, publisher } = this.services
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
