/*
 * Records which revision of a partner's apps a session began with, and marks sessions as stale
 * when those apps change. The revision goes into the session's header once. A later change is
 * noted in the state store first, then in the headers of sessions that the registry holds, and
 * then sent as an event. Once the model has been told, the time of that staleness is copied, so
 * that a newer change can be told apart from it.
 */
import { getSessionStateStore } from '../../config/sessions/session-state-store'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import { summarizeRuntimeHookError } from '../records/log-text'
import type { ManagedSession } from '../records/managed-session'
import type { SessionPersistence } from '../registry/session-persistence'
import type { SessionRegistry } from '../registry/session-registry'
import { sessionLog } from '../session-platform'
import { sessionRuntimeHooks } from '../session-runtime-hooks'
import { sessionIdentity } from '../turns/content-run'

/** How the apps of a partner changed. */
export interface AppToolsetChange {
  /**
   * Reaches the user only when all three lists below are empty.
   */
  reason?: string
  oldRevision?: string
  newRevision?: string
  addedAppCodes: string[]
  removedAppCodes: string[]
  updatedAppCodes: string[]
}

/** A session works with its partner's apps as they were when it started. This tells when they have changed since. */
export class AppToolset {
  constructor(
    private readonly registry: SessionRegistry,
    private readonly persistence: SessionPersistence,
    private readonly publisher: SessionEventPublisher,
  ) {}

  /**
   * Does nothing for a session without a partner or with a revision already, so the first one
   * recorded stays. A failure is only logged: the revision remains unset and a later call can try
   * again.
   */
  async captureAppToolsetRevision(session: ManagedSession): Promise<void> {
    if (!session.businessWorkspaceCode || session.appToolsetRevision) return
    try {
      const appToolsetRevision = (await sessionRuntimeHooks().getAppToolsetRevision(sessionIdentity(session)))?.trim()
      if (!appToolsetRevision) return
      this.persistence.changeHeader(session, {
        appToolsetRevision,
        appToolsetStale: false,
        appToolsetStaleReason: undefined,
        appToolsetStaleAt: undefined,
      })
    } catch (error) {
      sessionLog.warn('[runtime-hooks] getAppToolsetRevision failed:', summarizeRuntimeHookError(error))
    }
  }

  /**
   * Gives the number of sessions that the store marked, not of those notified. With three ids from
   * the store and one of them in the registry, one event is sent and the result is 3. A blank code
   * marks nothing.
   */
  async markWorkspaceAppToolsetsStale(businessWorkspaceCode: string, change: AppToolsetChange): Promise<number> {
    const code = businessWorkspaceCode.trim()
    if (!code) return 0
    const { registry, persistence, publisher } = this
    // One moment serves both forms, ISO text for the header and milliseconds for the store, so the
    // two agree.
    const now = new Date()
    const appToolsetStaleReason = describeChange(change)
    const appToolsetStaleAt = now.toISOString()
    const ids = getSessionStateStore().markWorkspaceAppToolsetsStale(code, appToolsetStaleReason, now.getTime())
    for (const session of ids.flatMap(id => registry.get(id) ?? [])) {
      const stale = { appToolsetStaleReason, appToolsetStaleAt }
      persistence.setHeader(session, { ...stale, appToolsetStale: true })
      // A write that was queued before would undo what the store has noted.
      if (session.messagesLoaded) persistence.changeHeader(session, {})
      const { appToolsetRevision } = session
      publisher.send(session, { type: 'app_toolset_stale', appToolsetRevision, ...stale })
    }
    return ids.length
  }

  /** The model was told about the staleness that the session has now. */
  noteStaleNoticeGiven(session: ManagedSession): void {
    // The narrow type is only another view of the same object, so this writes to the session
    // itself. Copying the staleness time instead of the present one keeps both equal until a newer
    // change is marked.
    const notice: { appToolsetStaleNoticeInjectedAt?: string } = session
    notice.appToolsetStaleNoticeInjectedAt = session.appToolsetStaleAt
  }
}

/** A sentence for the user. */
function describeChange({ reason, addedAppCodes, removedAppCodes, updatedAppCodes }: AppToolsetChange): string {
  const parts = [
    ['新增 APP: ', addedAppCodes],
    ['删除 APP: ', removedAppCodes],
    ['更新 APP: ', updatedAppCodes],
  ] as const
  const described = parts.filter(([, codes]) => codes.length > 0).map(([label, codes]) => label + codes.join(', '))
  // Added a and b with updated c gives "新增 APP: a, b；更新 APP: c". With no codes the join is an
  // empty string, which `||` skips, as it does an empty reason.
  return described.join('；') || reason || '工作空间 APP 已变更'
}
