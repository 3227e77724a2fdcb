/*
 * Writes a session's permission mode, labels and thinking level to its header, and passes the mode
 * and the thinking level on to a live agent. The permission mode needs the most care because it is
 * held twice, in the session and in the mode manager, which is asked by session id. Both the
 * setter and the reader compare the two and, where they differ, bring the mode manager into line.
 * What they report is then read back from the mode manager.
 */
import type { PermissionMode } from '../../../common/config/permission-modes'
import type { ThinkingLevel } from '../../../common/config/thinking-levels'
import type { PermissionModeChange } from '../../../common/sessions/session-events'
import {
  getPermissionModeDiagnostics,
  hydratePreviousPermissionMode,
  setPermissionMode,
} from '../../permissions/modes/mode-manager'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import type { SessionPersistence } from '../registry/session-persistence'
import type { SessionRegistry } from '../registry/session-registry'
import { sessionLog } from '../session-platform'

/** How far the agent of a session may go, how long it thinks, and the session's labels. */
export class SessionPreferences {
  constructor(
    private readonly registry: SessionRegistry,
    private readonly persistence: SessionPersistence,
    private readonly publisher: SessionEventPublisher,
  ) {}

  setSessionPermissionMode(sessionId: string, permissionMode: PermissionMode): void {
    const { registry, persistence, publisher } = this
    const session = registry.load(sessionId)
    if (!session) return
    const { permissionMode: effectiveMode } = getPermissionModeDiagnostics(sessionId)
    // A session without a mode of its own counts as having the effective one. If the session has
    // 'ask', the mode manager 'allow-all' and the request is 'ask', isKnown is true but the next
    // test fails, so the call goes on to repair the mode manager instead of returning.
    const isKnown = (session.permissionMode ?? effectiveMode) === permissionMode
    if (isKnown && effectiveMode === permissionMode) return
    if (isKnown) {
      const details = { sessionId, permissionMode, effectiveMode }
      sessionLog.warn(
        'Permission mode drift detected on same-mode update; reconciling authoritative mode state',
        details,
      )
    }
    // The agent hears of the new mode state, and reports what the session doesn't know yet.
    persistence.setHeader(session, { permissionMode })
    setPermissionMode(sessionId, permissionMode, { changedBy: isKnown ? 'restore' : 'user' })
    // Read after the mode was set, because the previous mode and the author and time of the change
    // come from the mode manager.
    const change = readModeChange(sessionId)
    persistence.changeHeader(session, { permissionMode, previousPermissionMode: change.previousPermissionMode })
    sessionLog.info('Permission mode changed', { sessionId, ...change })
    session.agent?.setPermissionMode(permissionMode)
    publisher.send(session, { type: 'permission_mode_changed', ...change })
  }

  /**
   * Reading also repairs: the session's own mode wins over the mode manager's. Null means that the
   * session could not be loaded.
   */
  getSessionPermissionModeState(sessionId: string): PermissionModeChange | null {
    const session = this.registry.load(sessionId)
    if (!session) return null
    const { permissionMode, previousPermissionMode } = session
    const known = getPermissionModeDiagnostics(sessionId)
    if (permissionMode && permissionMode !== known.permissionMode) {
      const details = { sessionId, permissionMode, effectiveMode: known.permissionMode }
      sessionLog.warn('Permission mode diagnostics mismatch, reconciling to managed session mode', details)
      setPermissionMode(sessionId, permissionMode, { changedBy: 'restore' })
      // Comes after the restore, which is itself a change of mode, so that the session's own
      // earlier mode is the one handed over last.
      if (previousPermissionMode) hydratePreviousPermissionMode(sessionId, previousPermissionMode)
    } else if (previousPermissionMode && !known.previousPermissionMode) {
      // The modes need no repair here, but only the session still knows the earlier one.
      hydratePreviousPermissionMode(sessionId, previousPermissionMode)
    }
    const change = readModeChange(sessionId)
    // The session takes over the previous mode that the mode manager ended up with, so the two
    // agree from here on.
    this.persistence.setHeader(session, { previousPermissionMode: change.previousPermissionMode })
    return change
  }

  setSessionLabels(sessionId: string, labels: string[]): void {
    const session = this.registry.load(sessionId)
    if (!session) return
    this.persistence.changeHeader(session, { labels })
    this.publisher.send(session, { type: 'labels_changed', labels })
  }

  /**
   * Sends no event, unlike the setters for labels and mode.
   */
  setSessionThinkingLevel(sessionId: string, thinkingLevel: ThinkingLevel): void {
    const session = this.registry.load(sessionId)
    if (!session) return
    this.persistence.changeHeader(session, { thinkingLevel })
    session.agent?.setThinkingLevel(thinkingLevel)
    sessionLog.info(`Session ${sessionId}: thinking level set to ${thinkingLevel}`)
  }
}

/**
 * Turns the diagnostics into the shape of the event: lastChangedBy becomes changedBy,
 * lastChangedAt becomes changedAt, and userModeSignalPending is left out. The other fields pass
 * unchanged.
 */
function readModeChange(sessionId: string): PermissionModeChange {
  const { lastChangedBy, lastChangedAt, userModeSignalPending: _, ...mode } = getPermissionModeDiagnostics(sessionId)
  return { ...mode, changedBy: lastChangedBy, changedAt: lastChangedAt }
}
