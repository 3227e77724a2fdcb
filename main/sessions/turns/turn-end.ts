import type { ManagedSession } from '../records/managed-session'
import { getLastFinalAssistantMessageId } from '../records/message-records'
import { sessionLog } from '../session-platform'
import { type StopReason, sessionRuntimeHooks } from '../session-runtime-hooks'
import type { Service, SessionServices } from '../session-services'
import type { Turn } from './turn-fields'
import type { EndedTurn } from './turn-services'

type Services = Pick<
  SessionServices,
  | 'turnState'
  | 'messageQueue'
  | 'contentRun'
  | 'persistence'
  | 'publisher'
  | 'unread'
  | 'edits'
  | 'distillation'
  | 'agents'
  | 'userInput'
>

/** Completes turns: the services around the session learn of it, then the next message starts or the session is free. */
export class TurnEnd implements Service<'turnEnd'> {
  constructor(private readonly services: Services) {}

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
    const browser = this.services.agents.getBrowserPaneManager()
    await attempt(session, () => this.finishContentRun(session, ended, reason))
    await attempt(session, () => browser?.clearVisualsForSession(session.id))

    if (persistence.isAbandoned(session) || persistence.isClosed()) {
      turnState.takeQueue(session)
      return turnState.release(session)
    }
    if (reason === 'complete') await attempt(session, () => this.noteOutcome(session, ended))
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

  private async noteOutcome(session: ManagedSession, { turnStartFinalMessageId }: EndedTurn): Promise<void> {
    const { unread, distillation, edits } = this.services
    const answerId = getLastFinalAssistantMessageId(session.messages)
    if (answerId && answerId !== turnStartFinalMessageId) {
      await unread.noteNewAnswer(session)
      distillation.scheduleSessionMemoryDistillation(session, answerId)
    }
    if (session.systemPromptPreset === 'mini' && session.sessionStatus !== 'done') {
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
