/*
 * Deletes a session for good: its running turn, its published transcript, its agent and shells,
 * its pending requests and its stored data. `deleteSession` stops the turn and revokes the share
 * before it calls `discard`, which blocks further writes first and deletes the stored data last.
 * Pages hear of the deletion only after that. Failures of the viewer or of the agent's end are
 * logged and don't stop the rest.
 */
import { deleteSession } from '../../config/sessions/session-storage'
import { unregisterSessionScopedToolCallbacks } from '../../tools/session-server/session-tool-callbacks'
import type { BrowserPanes } from '../agents/browser-panes'
import type { SessionAgents } from '../agents/session-agents'
import type { DeltaBatcher } from '../events/delta-batcher'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import type { ManagedSession } from '../records/managed-session'
import type { PermissionRequests } from '../requests/permission-requests'
import type { UserInputRequests } from '../requests/user-input-requests'
import { sessionLog } from '../session-platform'
import { requestViewer } from '../transfer/session-viewer'
import type { BackgroundWork } from '../turns/background-work'
import type { TurnRunner } from '../turns/turn-runner'
import type { SessionPersistence } from './session-persistence'
import type { SessionRegistry } from './session-registry'
import type { UnreadTracker } from './unread-tracker'

/**
 * The time limit given to the viewer's request, so an unresponsive viewer doesn't hold up the
 * deletion for long.
 */
const REVOKE_TIMEOUT_MS = 5_000

interface Services {
  registry: SessionRegistry
  persistence: SessionPersistence
  publisher: SessionEventPublisher
  unread: UnreadTracker
  turnRunner: TurnRunner
  deltas: DeltaBatcher
  permissions: PermissionRequests
  userInput: UserInputRequests
  agents: SessionAgents
  browserPanes: BrowserPanes
  background: BackgroundWork
}

/** The end of sessions that are deleted. */
export class SessionRemoval {
  constructor(private readonly services: Services) {}

  async deleteSession(sessionId: string): Promise<void> {
    const { registry, publisher, unread, turnRunner } = this.services
    const session = registry.load(sessionId)
    // An unknown id is only logged, so deleting a session twice does no harm.
    if (!session) return sessionLog.warn(`Cannot delete session: ${sessionId} not found`)
    if (session.turnPhase !== 'idle') await turnRunner.cancelProcessing(sessionId, true)
    await revokeShare(session)
    await this.discard(session)
    // The registry has already let go of the session here, so the event is sent with the record
    // that is still held.
    publisher.send(session, { type: 'session_deleted' })
    unread.emitUnreadSummaryChanged()
    sessionLog.info(`Deleted session ${sessionId}`)
  }

  /** The one way in which a session goes: nothing can write it again, and nothing of it is left. */
  async discard(session: ManagedSession): Promise<void> {
    const { id } = session
    const { registry, persistence, deltas, permissions, userInput, agents, browserPanes } = this.services
    // First of all, because the turn may still be ending.
    persistence.abandon(session)
    deltas.discardPendingDelta(id)
    permissions.clearAdminRememberApprovalsForSession(id)
    permissions.clearPendingPermissionRequestsForSession(id)
    userInput.clearPendingUserInputRequestsForSession(id)
    browserPanes.getBrowserPaneManager()?.destroyForSession(id)
    try {
      // An agent that fails to end must not keep the session alive: the error is logged, and the
      // shells, the record and the stored data still go.
      await agents.dropAgent(session)
    } catch (error) {
      sessionLog.warn(`Failed to end the agent of session ${id}:`, error)
    }
    await this.services.background.endShells(session)
    unregisterSessionScopedToolCallbacks(id)
    registry.remove(session)
    // Stays at the end, after the agent and the shells have been dealt with and the record has
    // left the registry.
    await deleteSession(session.workspace.rootPath, id)
  }
}

/** A published transcript goes with its session, unless the viewer can't be reached. */
async function revokeShare({ id, sharedId }: ManagedSession): Promise<void> {
  // A session that was never shared needs no request.
  if (!sharedId) return
  try {
    // A refusal arrives as a status and a broken connection as an exception. Both end in a
    // warning, so the deletion goes on.
    const { ok, status } = await requestViewer('DELETE', { sharedId, timeout: REVOKE_TIMEOUT_MS })
    if (ok) sessionLog.info(`Revoked share for deleted session ${id}`)
    else sessionLog.warn(`Failed to revoke share for ${id}: HTTP ${status}`)
  } catch (error) {
    sessionLog.warn(`Failed to revoke share for ${id}:`, error)
  }
}
