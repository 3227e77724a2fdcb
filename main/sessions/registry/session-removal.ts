import { deleteSession } from '../../config/sessions/session-storage'
import { unregisterSessionScopedToolCallbacks } from '../../tools/session-server/session-tool-callbacks'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'
import type { Service, SessionServices } from '../session-services'
import { requestViewer } from '../transfer/session-viewer'

const REVOKE_TIMEOUT_MS = 5_000

type Services = Pick<
  SessionServices,
  | 'registry'
  | 'persistence'
  | 'publisher'
  | 'unread'
  | 'turnRunner'
  | 'deltas'
  | 'permissions'
  | 'userInput'
  | 'agents'
  | 'watchers'
  | 'background'
>

/** The end of sessions: of one that is deleted, and of all when the program quits. */
export class SessionRemoval implements Service<'removal'> {
  constructor(private readonly services: Services) {}

  async deleteSession(sessionId: string): Promise<void> {
    const { registry, publisher, unread, turnRunner } = this.services
    const session = registry.load(sessionId)
    if (!session) return sessionLog.warn(`Cannot delete session: ${sessionId} not found`)
    if (session.turnPhase !== 'idle') await turnRunner.cancelProcessing(sessionId, true)
    await revokeShare(session)
    await this.discard(session)
    publisher.send(session, { type: 'session_deleted' })
    unread.emitUnreadSummaryChanged()
    sessionLog.info(`Deleted session ${sessionId}`)
  }

  async discard(session: ManagedSession): Promise<void> {
    const { id } = session
    const { registry, persistence, deltas, permissions, userInput, agents } = this.services
    // First of all, because the turn may still be ending.
    persistence.abandon(session)
    deltas.discardPendingDelta(id)
    permissions.clearAdminRememberApprovalsForSession(id)
    permissions.clearPendingPermissionRequestsForSession(id)
    userInput.clearPendingUserInputRequestsForSession(id)
    agents.getBrowserPaneManager()?.destroyForSession(id)
    try {
      await agents.dropAgent(session)
    } catch (error) {
      sessionLog.warn(`Failed to end the agent of session ${id}:`, error)
    }
    await this.services.background.endShells(session)
    unregisterSessionScopedToolCallbacks(id)
    registry.remove(session)
    await deleteSession(session.workspace.rootPath, id)
  }

  cleanup(): void {
    const { registry, persistence, watchers, deltas, permissions, userInput } = this.services
    sessionLog.info('Cleaning up resources...')
    persistence.close()
    watchers.dispose()
    deltas.discardAll()
    permissions.clearAll()
    userInput.cancelAll()
    for (const { id, agent } of registry.all()) {
      // Nothing that it still did would be stored, and a message that it still took would be sent again.
      if (agent?.isProcessing()) agent.forceAbort()
      unregisterSessionScopedToolCallbacks(id)
    }
    sessionLog.info('Cleanup complete')
  }
}

/** A published transcript goes with its session, unless the viewer can't be reached. */
async function revokeShare({ id, sharedId }: ManagedSession): Promise<void> {
  if (!sharedId) return
  try {
    const { ok, status } = await requestViewer('DELETE', { sharedId, timeout: REVOKE_TIMEOUT_MS })
    if (ok) sessionLog.info(`Revoked share for deleted session ${id}`)
    else sessionLog.warn(`Failed to revoke share for ${id}: HTTP ${status}`)
  } catch (error) {
    sessionLog.warn(`Failed to revoke share for ${id}:`, error)
  }
}
