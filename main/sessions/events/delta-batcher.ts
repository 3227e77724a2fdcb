import type { SessionEventOf } from '../../../common/sessions/session-events'
import type { AgentEventOf } from '../../agent/events/agent-event'
import type { ManagedSession } from '../records/managed-session'
import type { SessionEventPublisher } from './session-event-publisher'

/** A batch leaves at the latest this long after its first delta. */
export const DELTA_BATCH_INTERVAL_MS = 50

interface PendingDelta<Type extends 'text_delta' | 'thinking_delta'> {
  event: Omit<SessionEventOf<Type>, 'sessionId'>
  timer: NodeJS.Timeout
}

/** Models write dozens of times a second. The pages get what came together. */
export class DeltaBatcher {
  private readonly texts = new Map<string, PendingDelta<'text_delta'>>()
  private readonly thoughts = new Map<string, PendingDelta<'thinking_delta'>>()

  constructor(private readonly publisher: SessionEventPublisher) {}

  queueDelta(session: ManagedSession, { text, turnId, parentToolUseId, startsOver }: AgentEventOf<'text_delta'>): void {
    if (startsOver) take(this.texts, session.id)
    const pending = this.texts.get(session.id) ?? {
      event: { type: 'text_delta', delta: '', ...(startsOver && { startsOver }) },
      timer: setTimeout(() => this.flushDelta(session), DELTA_BATCH_INTERVAL_MS),
    }
    this.texts.set(session.id, pending)
    extend(pending.event, text, turnId, parentToolUseId)
  }

  queueThinkingDelta(session: ManagedSession, { text, turnId, parentToolUseId }: AgentEventOf<'thinking_delta'>): void {
    const pending = this.thoughts.get(session.id) ?? {
      event: { type: 'thinking_delta', delta: '' },
      timer: setTimeout(() => this.flushThinkingDelta(session), DELTA_BATCH_INTERVAL_MS),
    }
    this.thoughts.set(session.id, pending)
    extend(pending.event, text, turnId, parentToolUseId)
  }

  /** Text that a tool call follows was narration. */
  markPendingDeltaAsIntermediate(session: ManagedSession, turnId?: string, parentToolUseId?: string): void {
    const event = this.texts.get(session.id)?.event
    if (!event?.delta || (turnId && turnId !== event.turnId)) return
    event.isIntermediate = true
    event.lane = 'narration'
    event.turnId ??= turnId
    event.parentToolUseId ??= parentToolUseId
  }

  flushDelta(session: ManagedSession): void {
    this.send(session, take(this.texts, session.id))
  }

  flushThinkingDelta(session: ManagedSession): void {
    this.send(session, take(this.thoughts, session.id))
  }

  private send(session: ManagedSession, pending?: PendingDelta<'text_delta' | 'thinking_delta'>): void {
    // An empty text that starts over takes the one before back.
    if (pending && (pending.event.delta || 'startsOver' in pending.event)) this.publisher.send(session, pending.event)
  }

  /** Nothing is sent. */
  discardPendingDelta(sessionId: string): void {
    take(this.texts, sessionId)
    take(this.thoughts, sessionId)
  }

  discardAll(): void {
    for (const sessionId of [...this.texts.keys(), ...this.thoughts.keys()]) this.discardPendingDelta(sessionId)
  }
}

function extend(
  event: { delta: string; turnId?: string; parentToolUseId?: string },
  text: string,
  turnId?: string,
  parentToolUseId?: string,
): void {
  event.delta += text
  event.turnId = turnId ?? event.turnId
  event.parentToolUseId = parentToolUseId ?? event.parentToolUseId
}

function take<Pending extends { timer: NodeJS.Timeout }>(
  deltas: Map<string, Pending>,
  sessionId: string,
): Pending | undefined {
  const pending = deltas.get(sessionId)
  clearTimeout(pending?.timer)
  deltas.delete(sessionId)
  return pending
}
