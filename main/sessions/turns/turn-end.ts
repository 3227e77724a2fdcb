import type { BrowserPanes } from '../agents/browser-panes'
import type { EventProcessor } from '../events/event-processor'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import type { MemoryDistillation } from '../memory/memory-distillation'
import type { ManagedSession } from '../records/managed-session'
import { getLastFinalAssistantMessageId } from '../records/message-records'
import type { SessionEdits } from '../registry/session-edits'
import type { SessionPersistence } from '../registry/session-persistence'
import type { UnreadTracker } from '../registry/unread-tracker'
import type { UserInputRequests } from '../requests/user-input-requests'
import { sessionLog } from '../session-platform'
import { type StopReason, sessionRuntimeHooks } from '../session-runtime-hooks'
import type { ContentRun } from './content-run'
import { isDeliveryCheck } from './final-file-delivery-guard'
import type { MessageQueue } from './message-queue'
import type { Turn } from './turn-fields'
import type { EndedTurn, TurnState } from './turn-state'

interface Services {
  turnState: TurnState
  events: EventProcessor
  messageQueue: MessageQueue
  contentRun: ContentRun
  persistence: SessionPersistence
  publisher: SessionEventPublisher
  unread: UnreadTracker
  edits: SessionEdits
  distillation: MemoryDistillation
  browserPanes: BrowserPanes
  userInput: UserInputRequests
}

/** Completes turns: the services around the session learn of it, then the next message starts or the session is free. */
export class TurnEnd {
  constructor(private readonly services: Services) {}

  /** The only place where a turn ends. */
  async onProcessingStopped(session: ManagedSession, turn: Turn, reason: StopReason): Promise<void> {
    const { turnState, persistence, messageQueue, userInput } = this.services
    // Taken at once: while the services are being told, a newer turn's fields could already stand there.
    const unsentId = session.undeliveredMessage?.messageId
    const ended = turnState.end(session, turn)
    if (!ended) return
    // Its failure stands below it; a restart must not send it again.
    if (unsentId) persistence.persistNow(session, [unsentId])
    turnState.requeueSteered(session)
    userInput.clearPendingUserInputRequestsForSession(session.id)
    sessionLog.info(`Processing stopped for session ${session.id}: ${reason}`)
    const browser = this.services.browserPanes.getBrowserPaneManager()
    await attempt(session, () => this.finishContentRun(session, ended, reason))
    await attempt(session, () => browser?.clearVisualsForSession(session.id))

    if (persistence.isAbandoned(session) || persistence.isClosed()) {
      turnState.takeQueue(session)
      return turnState.release(session)
    }
    const isChecked = !session.messageQueue.some(isDeliveryCheck)
    const hasWaited = isChecked && this.services.events.releaseWithheldAnswer(session)
    const isDone = reason === 'complete' || hasWaited
    // A failure can follow an answer that was only cut short.
    if (isDone || reason === 'error') await attempt(session, () => this.noteOutcome(session, ended, isDone))
    if (session.messageQueue.length > 0) {
      // The pages see no pause, and the delivery guard still knows what it asked for.
      messageQueue.runNext(session, turnState.passOn(session))
    } else {
      await attempt(session, () => browser?.unbindAllForSession(session.id))
      this.complete(session, ended)
    }
    persistence.persistSession(session)
  }

  private async finishContentRun(session: ManagedSession, ended: EndedTurn, outcome: StopReason): Promise<void> {
    const hooks = sessionRuntimeHooks()
    const context = this.services.contentRun.fileResourceRuntimeContext(session)
    const isTaskAttempt = await hooks.finishActiveWorkspaceTaskAttempt({ ...context, outcome })
    const rootExecutionRunId = ended.currentContentExecutionRunId
    if (isTaskAttempt || !rootExecutionRunId) return
    await hooks.finishPersistentContentTurn({ ...context, rootExecutionRunId, outcome })
  }

  private async noteOutcome(
    session: ManagedSession,
    { turnStartFinalMessageId }: EndedTurn,
    isDone: boolean,
  ): Promise<void> {
    const { unread, distillation, edits } = this.services
    const answerId = getLastFinalAssistantMessageId(session.messages)
    if (answerId && answerId !== turnStartFinalMessageId) {
      await unread.noteNewAnswer(session)
      if (isDone) distillation.scheduleSessionMemoryDistillation(session, answerId)
    }
    if (isDone && session.systemPromptPreset === 'mini' && session.sessionStatus !== 'done') {
      sessionLog.info(`Auto-completing mini agent session ${session.id}`)
      await edits.setSessionStatus(session.id, 'done')
    }
  }

  private complete(session: ManagedSession, { currentClientTurnId: clientTurnId }: EndedTurn): void {
    const { tokenUsage, hasUnread } = session
    session.finalFileDeliveryGuard.reset()
    // Observers may send the next message from inside this event.
    this.services.turnState.release(session)
    this.services.publisher.send(session, { type: 'complete', tokenUsage, hasUnread, clientTurnId })
  }
}

/** A failure at the end of a turn must not keep the session from its next one. */
async function attempt(session: ManagedSession, step: () => unknown): Promise<void> {
  try {
    await step()
  } catch (error) {
    sessionLog.error(`A step at the end of a turn of session ${session.id} failed:`, error)
  }
}
