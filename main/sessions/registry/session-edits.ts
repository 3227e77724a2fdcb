/*
 * Changes a session's header on the user's behalf, from its name and flags to its pending plan.
 * Name, flag, archive and status changes run through `edit`, which loads the session, saves the
 * header and then tells the pages. Plan changes run through `savePlan`, which writes a log line in
 * place of an event. The two workspace-wide methods call the agents of registered sessions
 * directly and store nothing here.
 */
import type { FilePermissionMode } from '../../../common/config/permission-modes'
import type { SessionEventBody } from '../../../common/sessions/session-events'
import type { PendingPlanExecution } from '../../../common/sessions/session-types'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'
import type { HeaderChange, SessionPersistence } from './session-persistence'
import type { SessionRegistry } from './session-registry'
import type { UnreadTracker } from './unread-tracker'

/** What the user changes on a session besides its conversation. Sessions that don't exist are passed over. */
export class SessionEdits {
  constructor(
    private readonly registry: SessionRegistry,
    private readonly persistence: SessionPersistence,
    private readonly publisher: SessionEventPublisher,
    private readonly unread: UnreadTracker,
  ) {}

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
    // Follows the save, because the summary is counted from the changed record and archived
    // sessions don't count in it.
    this.unread.emitUnreadSummaryChanged()
  }

  async unarchiveSession(sessionId: string): Promise<void> {
    // `archivedAt` has to be named with `undefined`: left out, it would stay in the record and the
    // session would keep its old archive time.
    await this.edit(sessionId, { isArchived: false, archivedAt: undefined }, { type: 'session_unarchived' })
    this.unread.emitUnreadSummaryChanged()
  }

  async setSessionStatus(sessionId: string, sessionStatus: string): Promise<void> {
    await this.edit(sessionId, { sessionStatus }, { type: 'session_status_changed', sessionStatus })
  }

  /**
   * The event goes out only after the save has completed. If the save fails, the error reaches the
   * caller and the pages are told nothing.
   */
  private async edit(sessionId: string, change: HeaderChange, event: SessionEventBody): Promise<void> {
    const session = this.registry.load(sessionId)
    if (!session) return
    await this.persistence.saveHeader(session, change)
    this.publisher.send(session, event)
  }

  /**
   * Replaces a plan that is already pending and starts both flags afresh: compaction is awaited,
   * nothing is dispatched.
   */
  async setPendingPlanExecution(sessionId: string, planPath: string, draftInputSnapshot?: string): Promise<void> {
    const plan = { planPath, draftInputSnapshot, awaitingCompaction: true, executionDispatched: false }
    await this.savePlan(sessionId, plan, `set pending plan execution for ${planPath}`)
  }

  /**
   * Null stands both for a session without a plan and for an unknown session.
   */
  getPendingPlanExecution(sessionId: string): PendingPlanExecution | null {
    return this.registry.load(sessionId)?.pendingPlanExecution ?? null
  }

  async markCompactionComplete(sessionId: string): Promise<void> {
    await this.changePlan(sessionId, { awaitingCompaction: false }, 'compaction marked complete for pending plan')
  }

  async markPendingPlanExecutionDispatched(sessionId: string): Promise<void> {
    await this.changePlan(sessionId, { executionDispatched: true }, 'marked pending plan execution as dispatched')
  }

  /**
   * Without a pending plan there is neither a write nor a log line.
   */
  async clearPendingPlanExecution(sessionId: string): Promise<void> {
    if (this.getPendingPlanExecution(sessionId)) {
      await this.savePlan(sessionId, undefined, 'cleared pending plan execution')
    }
  }

  /**
   * Merges into a copy, so the plan held in the record isn't altered in place. After
   * `markCompactionComplete`, a new plan has `awaitingCompaction: false` and keeps its path and
   * `executionDispatched: false`.
   */
  private async changePlan(sessionId: string, change: Partial<PendingPlanExecution>, note: string): Promise<void> {
    const plan = this.getPendingPlanExecution(sessionId)
    if (plan) await this.savePlan(sessionId, { ...plan, ...change }, note)
  }

  /**
   * An `undefined` plan removes the field from the header, which is how a plan is cleared.
   */
  private async savePlan(sessionId: string, plan: PendingPlanExecution | undefined, note: string): Promise<void> {
    const session = this.registry.load(sessionId)
    if (!session) return
    await this.persistence.saveHeader(session, { pendingPlanExecution: plan })
    sessionLog.info(`Session ${sessionId}: ${note}`)
  }

  /**
   * Sessions whose agent is null are skipped; they have nothing running to update.
   */
  updateWorkspaceFilePermissionMode(workspaceId: string, mode: FilePermissionMode): void {
    for (const { workspace, agent } of this.registry.all()) {
      if (workspace.id === workspaceId) agent?.updateFilePermissionMode(mode)
    }
  }

  forgetWorkspaceApprovals(workspaceId: string): void {
    for (const { workspace, agent } of this.registry.all()) {
      if (workspace.id === workspaceId) agent?.forgetApprovals()
    }
  }

  /** The pages show that something is going on until the work has ended, however it ends. */
  async whileOngoing<Result>(session: ManagedSession, work: () => Promise<Result>): Promise<Result> {
    this.publisher.send(session, { type: 'async_operation', isOngoing: true })
    try {
      // The `await` is needed: without it, `finally` would run as soon as the work has started,
      // and the pages would see it end too early.
      return await work()
    } finally {
      this.publisher.send(session, { type: 'async_operation', isOngoing: false })
    }
  }
}
