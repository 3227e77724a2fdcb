import type { SessionMessage } from '../../../common/sessions/session-types'
import type { AgentEvent } from '../../agent/events/agent-event'
import type { ManagedSession } from '../records/managed-session'
import type { EventHandler, EventHandlers, EventServices } from './event-handlers'
import { noticeEvents } from './notice-events'
import { keepStreamedText, streamedMessage, textEvents } from './text-events'
import { usageEvents } from './token-usage'
import { toolEvents } from './tool-events'
import { releaseWithheldAnswer } from './withheld-answer'

const HANDLERS: EventHandlers<AgentEvent['type']> = { ...textEvents, ...toolEvents, ...noticeEvents, ...usageEvents }

/** Turns what the agent reports into the session's transcript, and tells the pages. */
export class EventProcessor {
  constructor(private readonly services: EventServices) {}

  async processEvent(session: ManagedSession, event: AgentEvent): Promise<void> {
    // Belongs to the type of this very event, which the compiler can't see through the table.
    const handler = HANDLERS[event.type] as EventHandler<AgentEvent['type']> | undefined
    await handler?.(this.services, session, event)
  }

  /** Keeps the text of an answer that a stop cut off. */
  keepStreamedText(session: ManagedSession): void {
    keepStreamedText(this.services, session)
  }

  /** Shows an answer that waited for the check of its files. False when there is none. */
  releaseWithheldAnswer(session: ManagedSession): boolean {
    return releaseWithheldAnswer(this.services, session)
  }

  /** Sends what waits, and gives the answer that is being written, as far as it is. */
  getStreamedMessage(session: ManagedSession): SessionMessage | undefined {
    return streamedMessage(this.services, session)
  }
}
