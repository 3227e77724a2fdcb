import { AbortReason, type AgentBackend } from '../../agent/backend/backend-types'
import type { AgentEvent, AgentEventOf } from '../../agent/events/agent-event'
import { readUserCommand } from '../../agent/prompt/user-command'
import { traceOperation } from '../../logging/operation-trace'
import type { DeltaBatcher } from '../events/delta-batcher'
import type { EventProcessor } from '../events/event-processor'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import { endsInterrupted, INTERRUPTION, isCutOff } from '../records/interruption'
import type { ManagedSession } from '../records/managed-session'
import { generateMessageId } from '../records/message-records'
import type { SessionPersistence } from '../registry/session-persistence'
import type { Transcript } from '../registry/transcript'
import { sessionLog } from '../session-platform'
import { queuedFields } from './queued-messages'
import type { QueuedMessage, Turn } from './turn-fields'
import type { TurnState } from './turn-state'

/** How the stream of a turn's events ended. */
export type ChatLoopResult =
  | {
      kind: 'complete'
      disposition: 'auth_retry_pending' | 'already_stopped' | 'interrupted' | 'complete'
      event: AgentEventOf<'complete'>
    }
  | { kind: 'loop_exit'; disposition: 'already_stopped' | 'interrupted' | 'unexpected' }

/** What meets a running turn: the agent's events, further messages, and the user's stop. */
export class TurnOrchestrator {
  constructor(
    private readonly turnState: TurnState,
    private readonly transcript: Transcript,
    private readonly persistence: SessionPersistence,
    private readonly publisher: SessionEventPublisher,
    private readonly events: EventProcessor,
    private readonly deltas: DeltaBatcher,
  ) {}

  /** True when the message went into the running turn or its queue; false when the caller has to start one. */
  handleProcessingMessage(
    session: ManagedSession,
    { allowSessionMetadataMutators, ...entry }: QueuedMessage & { allowSessionMetadataMutators: boolean },
  ): boolean {
    if (session.turnPhase === 'idle') return false
    const { message, storedAttachments, options = {} } = entry
    const messageId = options.internal ? undefined : generateMessageId()
    // What the user writes now belongs below it.
    if (messageId) this.events.releaseWithheldAnswer(session)
    const isSteered = this.steer(session, { ...entry, messageId }, allowSessionMetadataMutators)
    sessionLog.info(`Session ${session.id}: message ${isSteered ? 'redirected mid-stream (steer)' : 'queued'}`)
    if (isSteered) {
      this.turnState.noteSteered(session, { ...entry, messageId })
    } else {
      this.turnState.enqueue(session, { ...entry, messageId })
      traceOperation('file', 'session.sendMessage.queued', {
        sessionId: session.id,
        workspaceId: session.workspace.id,
        queueLength: session.messageQueue.length,
        messageLength: message.length,
        attachmentCount: storedAttachments?.length ?? 0,
      })
    }
    if (messageId) this.recordUserMessage(session, { ...entry, messageId }, isSteered)
    return true
  }

  /** False when the message has to wait; an answer that is under way is then cut off for it. */
  private steer(session: ManagedSession, entry: QueuedMessage, allowSessionMetadataMutators: boolean): boolean {
    const { agent, turnPhase, messageQueue, currentAllowSessionMetadataMutators = false } = session
    // Before the chat has begun and after it has ended there is nothing to steer and nothing to cut off.
    if (turnPhase !== 'running' || !agent?.isProcessing()) return false
    if (entry.options?.needsOwnTurn || readUserCommand(entry.message)) return false
    const canSteer =
      !entry.options?.internal &&
      allowSessionMetadataMutators === currentAllowSessionMetadataMutators &&
      // Steering carries text only, and nothing overtakes a message that waits.
      !entry.storedAttachments?.length &&
      messageQueue.length === 0 &&
      !session.stopRequested
    if (canSteer) return agent.redirect(entry.message, entry.messageId)
    // Cut off now, the turn would take its own message with it.
    if (session.undeliveredMessage) return false
    this.events.keepStreamedText(session)
    agent.forceAbort(AbortReason.Redirect)
    this.turnState.noteCutOff(session)
    return false
  }

  private recordUserMessage(
    session: ManagedSession,
    { messageId: id, message: content, storedAttachments: attachments, options }: QueuedMessage,
    isSteered: boolean,
  ): void {
    // Text that has begun stands above the message, on the page as in the transcript.
    this.deltas.flushDelta(session)
    const message = this.transcript.append(session, {
      id,
      role: 'user',
      content,
      attachments,
      badges: options?.badges,
      ...(!isSteered && queuedFields(options)),
    })
    this.persistence.persistNow(session)
    this.publisher.send(session, {
      type: 'user_message',
      message,
      status: isSteered ? 'accepted' : 'queued',
      optimisticMessageId: options?.optimisticMessageId,
    })
  }

  async runChatEventLoop(
    session: ManagedSession,
    turn: Turn,
    {
      agent,
      events,
      recordEvent,
    }: { agent: AgentBackend; events: AsyncIterable<AgentEvent>; recordEvent(event: AgentEvent): void },
  ): Promise<ChatLoopResult> {
    const { turnState } = this
    for await (const event of events) {
      // A dropped agent belongs to no turn any more, whatever it still says.
      if (session.agent !== agent) break
      logEvent(event)
      recordEvent(event)
      await this.events.processEvent(session, event)
      await this.captureSdkSessionId(session, agent)
      if (event.type !== 'complete') continue
      if (!turnState.isCurrent(session, turn)) return { kind: 'complete', disposition: 'already_stopped', event }
      if (session.authRetryInProgress) return { kind: 'complete', disposition: 'auth_retry_pending', event }
      return { kind: 'complete', disposition: session.isCutOff ? 'interrupted' : 'complete', event }
    }
    if (!turnState.isCurrent(session, turn)) return { kind: 'loop_exit', disposition: 'already_stopped' }
    return { kind: 'loop_exit', disposition: session.isCutOff ? 'interrupted' : 'unexpected' }
  }

  private async captureSdkSessionId(session: ManagedSession, agent: AgentBackend): Promise<void> {
    const sdkSessionId = session.sdkSessionId ? null : agent.getSessionId()
    if (!sdkSessionId) return
    sessionLog.info(`Captured SDK session ID via fallback: ${sdkSessionId}`)
    await this.persistence.saveHeader(session, { sdkSessionId })
  }

  /** False when no turn runs. */
  handleCancelProcessing(session: ManagedSession, silent: boolean): boolean {
    const { turnState, transcript, persistence, publisher, events } = this
    const { turnPhase, agent } = session
    if (turnPhase === 'idle') return false
    // The user gets these texts back. A message that was only being sent again stays.
    const taken = [...turnState.takeUndelivered(session), ...turnState.takeQueue(session)]
    const withdrawn = taken.filter(
      ({ messageId, authRetry, activationRetry }) => messageId && !authRetry && !activationRetry,
    )
    const messageIds = withdrawn.flatMap(({ messageId }) => messageId ?? [])
    transcript.remove(session, messageIds)
    if (session.withheldAnswer) {
      // Only the check of its files is stopped.
      events.keepStreamedText(session)
      events.releaseWithheldAnswer(session)
    }
    // An answer that is complete was not interrupted, whatever waited behind it or was just being sent.
    let isInterrupted = turnPhase !== 'ending' && isCutOff(session.messages)
    if (turnPhase !== 'ending') turnState.requestStop(session)
    if (turnPhase === 'running') {
      const { length } = session.messages
      events.keepStreamedText(session)
      isInterrupted ||= session.messages.length > length
      agent?.forceAbort(AbortReason.UserStop)
      turnState.setInterrupted(session, isInterrupted || endsInterrupted(session.messages))
    }
    const message = isInterrupted && !silent ? transcript.append(session, INTERRUPTION) : undefined
    // What stays may be stored as waiting, and a restart must not send it again.
    const stayingIds = taken.flatMap(({ messageId }) => messageId ?? []).filter(id => !messageIds.includes(id))
    persistence.persistNow(session, stayingIds)
    publisher.send(session, {
      type: 'interrupted',
      ...(message && { message }),
      ...(withdrawn.length > 0 && {
        queuedMessages: withdrawn.map(entry => entry.message),
        withdrawnIds: [...messageIds, ...withdrawn.flatMap(({ options }) => options?.optimisticMessageId ?? [])],
      }),
    })
    return true
  }
}

function logEvent(event: AgentEvent): void {
  const { type } = event
  if (type === 'text_delta' || type === 'thinking_delta') return
  if (type === 'tool_start') sessionLog.info(`tool_start: ${event.toolName} (${event.toolUseId})`)
  else if (type === 'tool_result') sessionLog.info(`tool_result: ${event.toolUseId} isError=${event.isError}`)
  else sessionLog.info(`Got event: ${type}`)
}
