import { pushes } from '../../../common/ipc/channels/pushes'
import type { Push } from '../../../common/ipc/contract'
import type { PushTarget, SessionEvent, SessionEventBody } from '../../../common/sessions/session-events'
import type { SessionEventSink } from '../../desktop/session-event-bridge'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'

/** The one way from sessions to the pages and to the observers inside this process. */
export class SessionEventPublisher {
  private sink: SessionEventSink | undefined

  setEventSink(sink: SessionEventSink): void {
    this.sink = sink
  }

  /** To every window and observer. Never fails. */
  push<Args extends unknown[]>(
    { channel }: Push<[target: PushTarget, ...Args]>,
    target: PushTarget,
    ...args: NoInfer<Args>
  ): void {
    if (!this.sink) sessionLog.warn('Cannot send event - no event sink')
    try {
      this.sink?.(channel, target, ...args)
    } catch (error) {
      // An observer's fault must not end the turn that it observes.
      sessionLog.error(`An observer of "${channel}" failed:`, error)
    }
  }

  publishSessionEvent(event: SessionEvent, workspaceId: string | undefined): void {
    if (workspaceId) this.push(pushes.sessionEvent, { to: 'workspace', workspaceId }, event)
    else sessionLog.warn(`Cannot send ${event.type} event - no workspaceId`)
  }

  /** An event of this session, for its workspace. */
  send({ id, workspace }: ManagedSession, event: SessionEventBody): void {
    this.publishSessionEvent({ ...event, sessionId: id }, workspace.id)
  }
}
