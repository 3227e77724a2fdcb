import type { AgentRun } from '../../../common/partners/runnable-agent'
import type { SessionEvent, SessionEventOf } from '../../../common/sessions/session-events'
import { log } from '../../logging/product-log'
import type { SqliteAgentRunStore } from './agent-run-store'

/** The mention that has a partner run the agent. */
export const agentMention = (slug: string): string => `[agent:${slug}]`

/** Follows the runs of agents by what their sessions tell. */
export class AgentRunObserver {
  constructor(private readonly runs: SqliteAgentRunStore) {}

  /** Runs while the event is being published, so it never fails. */
  handleSessionEvent(event: SessionEvent): void {
    try {
      if (event.type === 'user_message') this.linkMessage(event)
      else this.advance(event)
    } catch (error) {
      log.error(`[runnable-agent] ${event.type} could not be recorded for the runs of ${event.sessionId}:`, error)
    }
  }

  private linkMessage({ sessionId, message, status, optimisticMessageId }: SessionEventOf<'user_message'>): void {
    const mention = message.badges?.find(({ rawText }) => rawText?.startsWith('[agent:'))?.rawText
    if (!mention) return
    const runs = this.runs
      .listOpen(sessionId)
      .filter(({ runnableAgentSlug }) => agentMention(runnableAgentSlug) === mention)
    // Without the run's id, it is somebody who asks once more for what got no answer.
    const run = runs.find(({ id }) => id === optimisticMessageId) ?? runs.find(({ status }) => status === 'submitted')
    if (!run) return
    this.runs.update(run.id, { submittedMessageId: message.id, status: status === 'queued' ? 'queued' : 'running' })
  }

  private advance(event: SessionEvent): void {
    const outcome = outcomeOf(event)
    if (!outcome) return
    // What is said before a run's message is in the conversation belongs to another question.
    const sent = this.runs.listOpen(event.sessionId).filter(({ submittedMessageId }) => submittedMessageId)
    const started = sent.filter(({ status }) => status !== 'queued')
    const concerned = {
      newest: started.slice(0, 1),
      unanswered: started.filter(({ status }) => status === 'running'),
      all: sent,
    }
    for (const { id } of concerned[outcome.runs]) this.runs.update(id, outcome.change)
  }
}

interface Outcome {
  runs: 'newest' | 'unanswered' | 'all'
  change: Partial<AgentRun>
}

function outcomeOf(event: SessionEvent): Outcome | undefined {
  switch (event.type) {
    case 'text_complete': {
      const { text: output, messageId, turnId, isIntermediate } = event
      const isAnswer = !isIntermediate && output.trim() !== ''
      return isAnswer ? { runs: 'newest', change: { status: 'completed', output, messageId, turnId } } : undefined
    }
    case 'error':
      return { runs: 'newest', change: { status: 'failed', error: event.error } }
    case 'typed_error':
      return { runs: 'newest', change: { status: 'failed', error: event.error.message } }
    case 'complete':
      // Work that ends without a word is done. After a plan or a sign-in the answer still comes.
      return { runs: 'unanswered', change: { status: event.isHandOff ? 'submitted' : 'completed' } }
    case 'interrupted':
      // Messages that waited are dropped together with the turn.
      return { runs: 'all', change: { status: 'cancelled' } }
    default:
      return undefined
  }
}
