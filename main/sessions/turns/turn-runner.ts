import { ERROR_DEFINITIONS } from '../../../common/sessions/error-definitions'
import { NOTICES } from '../../../common/sessions/notices'
import { parseError } from '../../../common/sessions/parse-error'
import type { SendMessageOptions, StoredAttachment } from '../../../common/sessions/session-types'
import { traceOperation } from '../../logging/operation-trace'
import { isFailureUnseen } from '../events/withheld-answer'
import { endsInWork, lastFailure } from '../records/interruption'
import type { ManagedSession } from '../records/managed-session'
import type { Conversations } from '../registry/conversations'
import type { SessionEdits } from '../registry/session-edits'
import type { SessionRegistry } from '../registry/session-registry'
import type { UserInputRequests } from '../requests/user-input-requests'
import { sessionLog } from '../session-platform'
import { sessionRuntimeHooks } from '../session-runtime-hooks'
import type { IdlePools } from '../sources/idle-pools'
import type { MessageQueue } from './message-queue'
import { type ChatServices, chatWithAgent } from './turn-chat'
import type { TurnEnd } from './turn-end'
import type { QueuedMessage, Turn } from './turn-fields'
import { offersMetadataTools, type PreparationServices, type PreparedTurn, prepareTurn } from './turn-preparation'
import { type TurnStep, TurnStopped } from './turn-step'

/** How long an agent may take to end its stream before it is replaced. */
const STREAM_END_TIMEOUT_MS = 5_000

interface Services extends PreparationServices, ChatServices {
  registry: SessionRegistry
  conversations: Conversations
  edits: SessionEdits
  turnEnd: TurnEnd
  messageQueue: MessageQueue
  userInput: UserInputRequests
  idlePools: IdlePools
}

/** Takes messages to the agent, one turn at a time. */
export class TurnRunner {
  /** After a hand-off, a stream outlives its turn. */
  private readonly openStreams = new WeakMap<ManagedSession, Promise<unknown>>()
  /** Turns that wait for a sign-in, perhaps for hours. A stop ends the wait. */
  private readonly renewals = new WeakMap<ManagedSession, AbortController>()

  constructor(private readonly services: Services) {}

  /** Completes when the message was steered or queued, or when its turn has ended. */
  async sendMessage(
    sessionId: string,
    message: string,
    storedAttachments?: StoredAttachment[],
    options: SendMessageOptions = {},
  ): Promise<void> {
    const { registry, conversations, persistence, turnState, orchestrator, messageQueue, edits } = this.services
    if (persistence.isClosed()) throw new Error('The application is quitting')
    const session = registry.load(sessionId)
    if (!session) throw new Error(`Session ${sessionId} not found`)
    const entry = { message, storedAttachments, options }
    traceMessage('enter', session, entry)
    await conversations.ensureMessagesLoaded(session)
    if (persistence.isAbandoned(session)) throw new Error(`Session ${sessionId} not found`)

    // From here to the claim nothing is awaited: of several messages at once, one gets the turn.
    messageQueue.processNextQueuedMessage(sessionId)
    const turn = turnState.claim(session)
    let onTurnEnd: (() => void) | undefined
    const queuedTurnEnd = new Promise<void>(resolve => {
      onTurnEnd = resolve
    })
    if (!turn) {
      const allowSessionMetadataMutators = offersMetadataTools(session, entry)
      orchestrator.handleProcessingMessage(session, { ...entry, allowSessionMetadataMutators, onTurnEnd })
    }
    // The message is on its way, whatever becomes of the plan before it.
    const clearing = edits
      .clearPendingPlanExecution(sessionId)
      .catch(error => sessionLog.error(`Failed to clear the pending plan of session ${sessionId}:`, error))
    await Promise.all([clearing, turn && this.runTurn(session, turn, entry)])
    if (!turn && options.internal && options.waitsForAnswer) await queuedTurnEnd
  }

  /** Takes a message through the turn that was claimed for it. Fails when the agent could not be given the message. */
  async runTurn(session: ManagedSession, turn: Turn, entry: QueuedMessage): Promise<void> {
    const { turnState, turnEnd, messageQueue, idlePools } = this.services
    const step: TurnStep = async work => {
      const result = await work
      if (turnState.isCancelled(session, turn)) throw new TurnStopped()
      return result
    }
    let prepared: PreparedTurn | undefined
    idlePools.noteBusy(session)
    try {
      // A stop has withdrawn the message on its way out of the queue.
      if (entry.messageId && turnState.isCancelled(session, turn)) throw new TurnStopped()
      prepared = await prepareTurn(this.services, session, entry, this.earlierStreamEnd(session), step)
      traceMessage('accepted', session, entry)
      await this.converse(session, turn, prepared, step)
    } catch (error) {
      // What the stop has taken away, such as the message's files, makes a step fail that was under way.
      const isStopped = error instanceof TurnStopped || turnState.isCancelled(session, turn)
      if (isStopped) return await turnEnd.onProcessingStopped(session, turn, 'interrupted')
      this.reportFailure(session, turn, entry, error)
      await turnEnd.onProcessingStopped(session, turn, 'error')
      // The caller learns of a message for which there was no agent.
      if (!prepared) throw error
    } finally {
      // After a hand-off, what was queued before it goes on now, unless the user was faster.
      messageQueue.processNextQueuedMessage(session.id)
      idlePools.noteUsed(session)
      entry.onTurnEnd?.()
    }
  }

  private async converse(session: ManagedSession, turn: Turn, prepared: PreparedTurn, step: TurnStep): Promise<void> {
    const { turnEnd, agents } = this.services
    const chat = chatWithAgent(this.services, session, turn, prepared, step)
    this.openStreams.set(session, chat)
    const { disposition } = await chat.finally(() => {
      if (this.openStreams.get(session) === chat) this.openStreams.delete(session)
    })
    // A hand-off or a forced stop has ended the turn.
    if (disposition === 'already_stopped') return
    if (disposition === 'complete') this.noteQuietEnd(session)
    if (disposition === 'auth_retry_pending') {
      sessionLog.info(`[auth-retry] Destroying agent for session ${session.id}`)
      await agents.dropAgent(session)
      this.services.turnState.noteWaiting(session)
      await this.renewModel(session, step)
    }
    const reason = lastFailure(session.messages) ? 'error' : 'complete'
    await turnEnd.onProcessingStopped(session, turn, disposition === 'complete' ? reason : 'interrupted')
  }

  private async renewModel(session: ManagedSession, step: TurnStep): Promise<void> {
    const renewal = new AbortController()
    this.renewals.set(session, renewal)
    try {
      await step(sessionRuntimeHooks().renewAccountModel(renewal.signal))
    } catch (error) {
      this.services.turnState.giveUpAuthRetry(session)
      throw error
    } finally {
      if (this.renewals.get(session) === renewal) this.renewals.delete(session)
    }
  }

  /** The agent has worked and then found no word. Without one of ours the turn would look cut off. */
  private noteQuietEnd(session: ManagedSession): void {
    if (session.withheldAnswer || !endsInWork(session.messages)) return
    const { timestamp } = this.services.transcript.append(session, { role: 'info', content: NOTICES.endedQuietly })
    this.services.publisher.send(session, { type: 'info', message: NOTICES.endedQuietly, timestamp })
  }

  private reportFailure(session: ManagedSession, turn: Turn, entry: QueuedMessage, error: unknown): void {
    const { turnState, transcript, publisher } = this.services
    if (!turnState.isCurrent(session, turn)) return
    sessionLog.error(`Error in chat of session ${session.id}:`, error)
    const errorSource = entry.authRetry ? 'auth-retry' : entry.messageId ? 'chat-queue' : 'chat'
    sessionRuntimeHooks().captureException(error, { errorSource, sessionId: session.id })
    if (isFailureUnseen(session)) return
    const content = entry.authRetry ? ERROR_DEFINITIONS.expired_oauth_token.message : parseError(error).message
    const { timestamp } = transcript.append(session, { role: 'error', content, ...entry.authRetry })
    publisher.send(session, { type: 'error', error: content, timestamp })
  }

  /** Two conversations with one agent would mix, so the next turn waits, and replaces an agent that hangs. */
  private async earlierStreamEnd(session: ManagedSession): Promise<void> {
    const stream = this.openStreams.get(session)
    if (!stream || (await endsInTime(stream))) return
    sessionLog.warn(`The agent of session ${session.id} did not end its last answer, replacing it`)
    await this.services.agents.dropAgent(session)
  }

  async cancelProcessing(sessionId: string, silent = false): Promise<void> {
    const { registry, turnState, orchestrator, userInput } = this.services
    const session = registry.get(sessionId)
    if (!session || session.turnPhase === 'idle') return
    sessionLog.info(`Cancelling processing for session: ${sessionId}${silent ? ' (silent)' : ''}`)
    const turn = turnState.currentTurn(session)
    orchestrator.handleCancelProcessing(session, silent)
    this.renewals.get(session)?.abort()
    userInput.clearPendingUserInputRequestsForSession(sessionId)
    if (!turn) return
    setTimeout(() => {
      this.forceEnd(session, turn).catch(error => sessionLog.error(`Failed to end session ${sessionId}:`, error))
    }, STREAM_END_TIMEOUT_MS)
  }

  private async forceEnd(session: ManagedSession, turn: Turn): Promise<void> {
    const { turnState, turnEnd, agents } = this.services
    if (!turnState.isCurrent(session, turn)) return
    sessionLog.warn('Generator did not complete after stop request, forcing cleanup')
    this.openStreams.delete(session)
    // Whatever it still does, the next turn gets another agent.
    await Promise.all([agents.dropAgent(session), turnEnd.onProcessingStopped(session, turn, 'timeout')])
  }
}

function endsInTime(stream: Promise<unknown>): Promise<boolean> {
  return new Promise(resolve => {
    const timer = setTimeout(() => resolve(false), STREAM_END_TIMEOUT_MS)
    const end = () => {
      clearTimeout(timer)
      resolve(true)
    }
    stream.then(end, end)
  })
}

function traceMessage(step: string, { id, workspace }: ManagedSession, entry: QueuedMessage): void {
  const { message, storedAttachments = [], options = {}, messageId } = entry
  const { internal, localKnowledgeFirst, selectedOfficialToolSlugs, optimisticMessageId } = options
  traceOperation('file', `session.sendMessage.${step}`, {
    sessionId: id,
    workspaceId: workspace.id,
    messageLength: message.length,
    attachmentCount: storedAttachments.length,
    internal,
    localKnowledgeFirst,
    selectedOfficialToolSlugs,
    optimisticMessageId,
    existingMessageId: messageId,
  })
}
