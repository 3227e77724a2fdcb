/*
 * Counts the sessions with answers the user hasn't seen and passes the result to the badge and the
 * pages. The unread mark is part of the session's header and is written through the persistence;
 * held here is just which session is on view in each workspace. A new answer is checked against
 * that view and either marked as read or flagged as unread. Changes to one session go through
 * `save`, which writes the header and then publishes a summary counted afresh from the registry.
 */
import { pushes } from '../../../common/ipc/channels/pushes'
import type { UnreadSummary } from '../../../common/sessions/session-events'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import { type ManagedSession, partnerCodeOf } from '../records/managed-session'
import { getLastFinalAssistantMessageId } from '../records/message-records'
import { sessionLog } from '../session-platform'
import { sessionRuntimeHooks } from '../session-runtime-hooks'
import type { HeaderChange, SessionPersistence } from './session-persistence'
import type { SessionRegistry } from './session-registry'

/** Which answers the user hasn't seen yet. */
export class UnreadTracker {
  /** Workspace ids with the session that the user looks at there. */
  private readonly viewedSessions = new Map<string, string>()

  constructor(
    private readonly registry: SessionRegistry,
    private readonly persistence: SessionPersistence,
    private readonly publisher: SessionEventPublisher,
  ) {}

  getUnreadSummary(): UnreadSummary {
    const { registry } = this
    const workspaceIds = registry.getWorkspaces().map(({ id }) => id)
    // Known workspaces start at 0, so one without unread sessions still appears: two unread in `a`
    // and none in `b` give `{ a: 2, b: 0 }`, and from that `{ a: true, b: false }`.
    const byWorkspace = Object.fromEntries(workspaceIds.map(id => [id, 0]))
    const unread = registry.all().filter(session => session.hasUnread && isCounted(session) && isOfAccount(session))
    // The fallback covers a session whose workspace isn't in the registry's list; adding 1 to
    // undefined would give NaN.
    for (const { workspace } of unread) byWorkspace[workspace.id] = (byWorkspace[workspace.id] ?? 0) + 1
    return {
      totalUnreadSessions: unread.length,
      byWorkspace,
      hasUnreadByWorkspace: Object.fromEntries(Object.entries(byWorkspace).map(([id, count]) => [id, count > 0])),
    }
  }

  refreshBadge(): void {
    sessionRuntimeHooks().updateBadgeCount(this.getUnreadSummary().totalUnreadSessions)
  }

  emitUnreadSummaryChanged(): void {
    // Counted once for both, so that the badge and the pages get the same number.
    const summary = this.getUnreadSummary()
    sessionRuntimeHooks().updateBadgeCount(summary.totalUnreadSessions)
    this.publisher.push(pushes.unreadSummaryChanged, { to: 'all' }, summary)
  }

  setActiveViewingSession(sessionId: string | null, workspaceId: string): void {
    if (!sessionId) {
      this.viewedSessions.delete(workspaceId)
      return
    }
    // Noted before the unread check, so that an answer that comes later finds the session on view
    // even if there is nothing to mark now.
    this.viewedSessions.set(workspaceId, sessionId)
    if (!this.registry.load(sessionId)?.hasUnread) return
    // Nobody waits for this, so a failed write has to be caught here or it would be an unhandled
    // rejection.
    this.markSessionRead(sessionId).catch(error => sessionLog.error(`Failed to mark ${sessionId} as read:`, error))
  }

  clearActiveViewingSession(workspaceId: string): void {
    this.viewedSessions.delete(workspaceId)
  }

  isSessionBeingViewed(sessionId: string, workspaceId: string): boolean {
    return this.viewedSessions.get(workspaceId) === sessionId
  }

  async markSessionRead(sessionId: string): Promise<void> {
    const session = this.registry.load(sessionId)
    // Nothing is marked while a turn runs; a caller has to come back once `isProcessing` is false.
    if (!session || session.isProcessing) return
    const lastAnswerId = getLastFinalAssistantMessageId(session.messages)
    // Holds just what differs. With last answer `m7`, last read `m5` and the flag set, both fields
    // are written; a repeated call then finds an empty change and neither writes nor publishes.
    const change: HeaderChange = {
      ...(lastAnswerId && lastAnswerId !== session.lastReadMessageId && { lastReadMessageId: lastAnswerId }),
      ...(session.hasUnread && { hasUnread: false }),
    }
    if (Object.keys(change).length > 0) await this.save(session, change)
  }

  async markSessionUnread(sessionId: string): Promise<void> {
    const session = this.registry.load(sessionId)
    // The last read id goes too, as it would otherwise still say that the answer was read.
    if (session) await this.save(session, { hasUnread: true, lastReadMessageId: undefined })
  }

  async markAllSessionsRead(workspaceId: string): Promise<void> {
    const unread = this.registry
      .all()
      .filter(session => session.workspace.id === workspaceId && session.hasUnread)
      .filter(session => isCounted(session) && !session.isProcessing)
    if (unread.length === 0) return
    // Bypasses `save`, which would publish a summary per session; here one follows when all
    // headers are written.
    await Promise.all(unread.map(session => this.persistence.saveHeader(session, { hasUnread: false })))
    this.emitUnreadSummaryChanged()
  }

  /** A turn brought a new answer: the user sees it now, or the session becomes unread. */
  async noteNewAnswer(session: ManagedSession): Promise<void> {
    // A session that is already unread needs no second write, since the summary counts sessions
    // and not answers.
    if (this.isSessionBeingViewed(session.id, session.workspace.id)) await this.markSessionRead(session.id)
    else if (!session.hasUnread) await this.save(session, { hasUnread: true })
  }

  private async save(session: ManagedSession, change: HeaderChange): Promise<void> {
    // The summary is counted from the sessions' flags, so it has to come after the header.
    await this.persistence.saveHeader(session, change)
    this.emitUnreadSummaryChanged()
  }
}

/**
 * A session without a partner code counts whichever account is signed in.
 */
function isOfAccount(session: ManagedSession): boolean {
  const wkpCode = partnerCodeOf(session)
  return !wkpCode || sessionRuntimeHooks().isPartnerOfAccount(wkpCode)
}

const isCounted = ({ hidden, isArchived }: ManagedSession): boolean => !hidden && !isArchived
