import { pushes } from '../../../common/ipc/channels/pushes'
import type { PushTarget, SessionEvent, SessionEventBody } from '../../../common/sessions/session-events'
import type { SessionEventSink } from '../../desktop/session-event-bridge'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'
import type { Service } from '../session-services'

/** The one way from sessions to the pages and to the observers inside this process. */
export class SessionEventPublisher implements Service<'publisher'> {
  private sink: SessionEventSink | undefined

  setEventSink(sink: SessionEventSink): void {
    this.sink = sink
  }

  push(channel: string, target: PushTarget, ...args: unknown[]): void {
    if (!this.sink) sessionLog.warn('Cannot send event - no event sink')
    try {
      this.sink?.(channel, target, ...args)
    } catch (error) {
      // An observer's fault must not end the turn that it observes.
      sessionLog.error(`An observer of "${channel}" failed:`, error)
    }
  }

  publishSessionEvent(event: SessionEvent, workspaceId: string | undefined): void {
    if (workspaceId) this.push(pushes.sessionEvent.channel, { to: 'workspace', workspaceId }, event)
    else sessionLog.warn(`Cannot send ${event.type} event - no workspaceId`)
  }

  send({ id, workspace }: ManagedSession, event: SessionEventBody): void {
    this.publishSessionEvent({ ...event, sessionId: id }, workspace.id)
  }
}
