import type { FilePermissionMode } from '../../../common/config/permission-modes'
import type { SessionEventBody } from '../../../common/sessions/session-events'
import type { PendingPlanExecution } from '../../../common/sessions/session-types'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'
import type { Service, SessionServices } from '../session-services'
import type { HeaderChange } from './registry-services'

type Services = Pick<SessionServices, 'registry' | 'persistence' | 'publisher' | 'unread'>

/** What the user changes on a session besides its conversation. Sessions that don't exist are passed over. */
export class SessionEdits implements Service<'edits'> {
  constructor(private readonly services: Services) {}

  async renameSession(sessionId: string, name: string): Promise<void> {
    // It comes from a page. Kept in the record, anything else would fail every later write.
    if (typeof name !== 'string') throw new Error('The name of a session must be a text')
    await this.edit(sessionId, { name }, { type: 'title_generated', title: name })
  }

  async flagSession(sessionId: string): Promise<void> {
    await this.edit(sessionId, { isFlagged: true }, { type: 'session_flagged' })
  }

  async unflagSession(sessionId: string): Promise<void> {
    await this.edit(sessionId, { isFlagged: false }, { type: 'session_unflagged' })
  }

  async archiveSession(sessionId: string): Promise<void> {
    await this.edit(sessionId, { isArchived: true, archivedAt: Date.now() }, { type: 'session_archived' })
    this.services.unread.emitUnreadSummaryChanged()
  }

  async unarchiveSession(sessionId: string): Promise<void> {
    await this.edit(sessionId, { isArchived: false, archivedAt: undefined }, { type: 'session_unarchived' })
    this.services.unread.emitUnreadSummaryChanged()
  }

  async setSessionStatus(sessionId: string, sessionStatus: string): Promise<void> {
    await this.edit(sessionId, { sessionStatus }, { type: 'session_status_changed', sessionStatus })
  }

  private async edit(sessionId: string, change: HeaderChange, event: SessionEventBody): Promise<void> {
    const session = this.services.registry.load(sessionId)
    if (!session) return
    await this.services.persistence.saveHeader(session, change)
    this.services.publisher.send(session, event)
  }

  async setPendingPlanExecution(sessionId: string, planPath: string, draftInputSnapshot?: string): Promise<void> {
    const plan = { planPath, draftInputSnapshot, awaitingCompaction: true, executionDispatched: false }
    await this.savePlan(sessionId, plan, `set pending plan execution for ${planPath}`)
  }

  getPendingPlanExecution(sessionId: string): PendingPlanExecution | null {
    return this.services.registry.load(sessionId)?.pendingPlanExecution ?? null
  }

  async markCompactionComplete(sessionId: string): Promise<void> {
    await this.changePlan(sessionId, { awaitingCompaction: false }, 'compaction marked complete for pending plan')
  }

  async markPendingPlanExecutionDispatched(sessionId: string): Promise<void> {
    await this.changePlan(sessionId, { executionDispatched: true }, 'marked pending plan execution as dispatched')
  }

  async clearPendingPlanExecution(sessionId: string): Promise<void> {
    if (this.getPendingPlanExecution(sessionId)) {
      await this.savePlan(sessionId, undefined, 'cleared pending plan execution')
    }
  }

  private async changePlan(sessionId: string, change: Partial<PendingPlanExecution>, note: string): Promise<void> {
    const plan = this.getPendingPlanExecution(sessionId)
    if (plan) await this.savePlan(sessionId, { ...plan, ...change }, note)
  }

  private async savePlan(sessionId: string, plan: PendingPlanExecution | undefined, note: string): Promise<void> {
    const session = this.services.registry.load(sessionId)
    if (!session) return
    await this.services.persistence.saveHeader(session, { pendingPlanExecution: plan })
    sessionLog.info(`Session ${sessionId}: ${note}`)
  }

  updateWorkspaceFilePermissionMode(workspaceId: string, mode: FilePermissionMode): void {
    for (const { workspace, agent } of this.services.registry.all()) {
      if (workspace.id === workspaceId) agent?.updateFilePermissionMode(mode)
    }
  }

  forgetWorkspaceApprovals(workspaceId: string): void {
    for (const { workspace, agent } of this.services.registry.all()) {
      if (workspace.id === workspaceId) agent?.forgetApprovals()
    }
  }

  async whileOngoing<Result>(session: ManagedSession, work: () => Promise<Result>): Promise<Result> {
    this.services.publisher.send(session, { type: 'async_operation', isOngoing: true })
    try {
      return await work()
    } finally {
      this.services.publisher.send(session, { type: 'async_operation', isOngoing: false })
    }
  }
}
