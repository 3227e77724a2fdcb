import type { AgentRun } from '../../../common/partners/runnable-agent'
import type { SessionEvent, SessionEventOf } from '../../../common/sessions/session-events'
import { log } from '../../shell/logging/product-log'
import type { SqliteAgentRunStore } from './agent-run-store'

/** The mention that has a partner run the agent. */
export const agentMention = (slug: string): string => `[agent:${slug}]`

/** Follows the runs of agents by what their sessions tell. */
export class AgentRunObserver {
  constructor(private readonly runs: SqliteAgentRunStore) {}

  /** Runs while the event is being published, so it never fails. */
  handleSessionEvent(event: SessionEvent): void {
    try {
      this.advance(event)
    } catch (error) {
      log.error(`[runnable-agent] ${event.type} could not be recorded for the runs of ${event.sessionId}:`, error)
    }
  }

  private advance(event: SessionEvent): void {
    switch (event.type) {
      case 'user_message':
        return this.linkMessage(event)
      case 'text_complete': {
        const { isIntermediate, text: output, messageId, turnId } = event
        if (isIntermediate || !output.trim()) return
        return this.end(this.started(event).slice(0, 1), { status: 'completed', output, messageId, turnId })
      }
      case 'error':
        return this.end(this.started(event).slice(0, 1), { status: 'failed', error: event.error })
      case 'typed_error': {
        const error = event.error.message || event.error.title || 'Runnable agent failed'
        return this.end(this.started(event).slice(0, 1), { status: 'failed', error })
      }
      case 'complete': {
        // An answer may still come later, such as after work in the background.
        const unanswered = this.started(event).filter(({ status }) => status === 'running')
        return this.end(unanswered, { status: 'submitted' })
      }
      case 'interrupted':
        // Messages that waited are dropped together with the turn.
        return this.end(this.sent(event), { status: 'cancelled' })
    }
  }

  private linkMessage({ sessionId, message, status, optimisticMessageId }: SessionEventOf<'user_message'>): void {
    const mention = message.badges?.find(({ rawText }) => rawText?.startsWith('[agent:'))?.rawText
    if (!mention) return
    const run = this.runs
      .listOpen(sessionId)
      .filter(({ runnableAgentSlug }) => agentMention(runnableAgentSlug) === mention)
      // Without its id, it is somebody who asks once more for what got no answer.
      .find(({ id, status }) => id === optimisticMessageId || (!optimisticMessageId && status === 'submitted'))
    if (!run) return
    this.runs.update(run.id, {
      submittedMessageId: message.id,
      status: status === 'queued' ? 'queued' : 'running',
    })
  }

  /** The open runs whose message is in the conversation. What is said before belongs to somebody else's question. */
  private sent({ sessionId }: SessionEvent): AgentRun[] {
    return this.runs.listOpen(sessionId).filter(({ submittedMessageId }) => submittedMessageId)
  }

  private started(event: SessionEvent): AgentRun[] {
    return this.sent(event).filter(({ status }) => status !== 'queued')
  }

  private end(runs: readonly AgentRun[], outcome: Pick<AgentRun, 'status'> & Partial<AgentRun>): void {
    for (const { id } of runs) this.runs.update(id, outcome)
  }
}
