/*
 * Holds tool calls back until the user has answered, and passes the answer to the session's agent.
 * A request is registered with the broker if it needs an administrator, put among the pending
 * ones, and then either approved by a remembered window or sent to the pages. The answer takes it
 * out again, and for an administrator's request the broker has to agree before the agent hears
 * yes. Such a yes can open a window for the same command in the same session. Both maps live in
 * memory alone.
 */
import type { ApprovalScope, PermissionRequest } from '../../../common/sessions/session-requests'
import { redactCommandText } from '../../../platform/journal/command-credentials'
import { PrivilegedExecutionBroker } from '../../permissions/prompts/privileged-execution-broker'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import type { ManagedSession } from '../records/managed-session'
import type { SessionRegistry } from '../registry/session-registry'
import { sessionLog } from '../session-platform'

/**
 * A longer wish is cut to this, not refused.
 */
const MAX_ADMIN_REMEMBER_MINUTES = 60

interface PendingRequest {
  /**
   * The session itself and not its id, so that `isOpen` can compare its present turn with the one
   * that asked.
   */
  session: ManagedSession
  request: PermissionRequest
  /** The turn whose tool call waits. */
  generation: number
}

/** For a while, the same command of the same session counts as approved. */
interface RememberWindow {
  sessionId: string
  commandHash: string
  /**
   * Goes into the audit entries; windows are found by session and command.
   */
  sourceRequestId: string
  /** Milliseconds since the epoch. */
  createdAt: number
  /**
   * Inclusive: at exactly this time the window still holds.
   */
  expiresAt: number
}

/** Tool calls that wait for the user's permission. What needs an administrator also has to pass the broker. */
export class PermissionRequests {
  private readonly pending = new Map<string, PendingRequest>()
  private readonly rememberWindows = new Map<string, RememberWindow>()
  private readonly broker = new PrivilegedExecutionBroker(sessionLog)

  constructor(
    private readonly registry: SessionRegistry,
    private readonly publisher: SessionEventPublisher,
  ) {}

  /** Asks the user, unless an approval is still remembered. */
  requestPermission(session: ManagedSession, given: PermissionRequest): void {
    const { requestId } = given
    sessionLog.info(`Permission request ${requestId}: ${redactCommandText(given.command)}`)
    // The broker has to know the request before `isApprovedByWindow` resolves it there. The order
    // of the spreads lets the broker's hash and lifetime replace the given ones, and the session's
    // own id replaces whatever id the request named.
    const request = { ...given, ...this.registerWithBroker(session, given), sessionId: session.id }
    this.pending.set(requestId, { session, request, generation: session.processingGeneration })
    if (this.isApprovedByWindow(session, request)) {
      this.pending.delete(requestId)
      session.agent?.respondToPermission(requestId, true, false)
      return
    }
    this.publisher.send(session, { type: 'permission_request', request })
  }

  private registerWithBroker(
    { id: sessionId }: ManagedSession,
    { type, requestId, command, reason, impact, approvalTtlSeconds: ttl }: PermissionRequest,
  ): Pick<PermissionRequest, 'commandHash' | 'approvalTtlSeconds'> {
    // Without a registration the broker has nothing to resolve, so these requests are left as they
    // were given.
    if (type !== 'admin_approval' || !command) return {}
    const input = { requestId, sessionId, command, reason, impact, approvalTtlSeconds: ttl }
    const { commandHash, approvalTtlSeconds } = this.broker.createRequest(input)
    return { commandHash, approvalTtlSeconds }
  }

  private isApprovedByWindow({ id: sessionId }: ManagedSession, request: PermissionRequest): boolean {
    const { type, requestId, commandHash } = request
    if (type !== 'admin_approval' || !commandHash) return false
    if (!this.hasActiveAdminRememberApproval(sessionId, commandHash)) return false
    // The window alone doesn't approve. The broker must accept this request with its hash as well;
    // if it refuses, the result is false and the user is asked as usual.
    const resolution = this.broker.resolveApproval(requestId, true, { expectedCommandHash: commandHash })
    if (resolution.ok) {
      this.broker.auditEvent('privileged_auto_approved_remember_window', { sessionId, requestId, commandHash })
    } else {
      sessionLog.warn(`Remember-window auto-approval skipped for ${requestId}: ${resolution.reason}`)
    }
    return resolution.ok
  }

  getPendingPermissions(sessionId: string): PermissionRequest[] {
    // A request from an earlier turn may still be in the map but isn't shown: one asked in
    // generation 3 drops out once the session is at 4, or when it stops processing.
    return [...this.pending.values()].filter(entry => isOpen(entry, sessionId)).map(({ request }) => request)
  }

  /**
   * True means that the answer was handed to the agent, not that the call was allowed. False means
   * that there is no agent or that the broker refused.
   */
  respondToPermission(
    sessionId: string,
    requestId: string,
    allowed: boolean,
    alwaysAllow: boolean,
    { rememberForMinutes = 0, scope }: { rememberForMinutes?: number; scope?: ApprovalScope } = {},
  ): boolean {
    const agent = this.registry.get(sessionId)?.agent
    if (!agent) {
      sessionLog.warn(`Cannot respond to permission - no agent for session ${sessionId}`)
      return false
    }
    const entry = this.pending.get(requestId)
    // An answer that names another session must not take the administrator's check from the real one.
    const request = entry?.session.id === sessionId ? entry.request : undefined
    if (request) this.pending.delete(requestId)
    if (request?.type === 'admin_approval') {
      const { commandHash } = request
      const resolution = this.broker.resolveApproval(requestId, allowed, { expectedCommandHash: commandHash })
      if (!resolution.ok) {
        sessionLog.warn(`Admin approval rejected by broker for ${requestId}: ${resolution.reason}`)
        // The tool call is still waiting, so a refusal by the broker reaches the agent as a no,
        // even if the user said yes.
        agent.respondToPermission(requestId, false, false)
        return false
      }
      // Reached after the broker has agreed. A no opens no window, nor does a request without a
      // hash, which is half of the window's key.
      if (allowed && commandHash && rememberForMinutes > 0) {
        this.storeAdminRememberApproval(sessionId, commandHash, requestId, rememberForMinutes)
      }
    }
    sessionLog.info(`Permission response for ${requestId}: allowed=${allowed}, alwaysAllow=${alwaysAllow}`)
    agent.respondToPermission(requestId, allowed, alwaysAllow, scope)
    return true
  }

  private storeAdminRememberApproval(
    sessionId: string,
    commandHash: string,
    sourceRequestId: string,
    minutes: number,
  ): void {
    // Whole minutes from 1 to 60: 0.5 becomes 1, 12.7 becomes 12 and 90 becomes 60. With 12, the
    // window ends 720,000 ms after `createdAt`.
    const rememberForMinutes = Math.min(MAX_ADMIN_REMEMBER_MINUTES, Math.max(1, Math.floor(minutes)))
    const createdAt = Date.now()
    const expiresAt = createdAt + rememberForMinutes * 60_000
    const window = { sessionId, commandHash, sourceRequestId, createdAt, expiresAt }
    // A later approval of the same command replaces the window, so the time starts again and
    // doesn't add up.
    this.rememberWindows.set(windowKey(sessionId, commandHash), window)
    this.broker.auditEvent('privileged_remember_window_stored', { ...window, rememberForMinutes })
  }

  private hasActiveAdminRememberApproval(sessionId: string, commandHash: string): boolean {
    const key = windowKey(sessionId, commandHash)
    const window = this.rememberWindows.get(key)
    if (!window) return false
    if (Date.now() <= window.expiresAt) return true
    // No timer ends a window. One that has run out is removed, and its end audited, when the same
    // command is next looked up.
    this.rememberWindows.delete(key)
    const { createdAt: _, ...expired } = window
    this.broker.auditEvent('privileged_remember_window_expired', expired)
    return false
  }

  clearPendingPermissionRequestsForSession(sessionId: string): void {
    // Removing entries while walking a Map is well defined. The requests are just forgotten: the
    // agent gets no answer from here.
    for (const [requestId, { session }] of this.pending) {
      if (session.id === sessionId) this.pending.delete(requestId)
    }
  }

  /**
   * Apart from the pending requests, so that a caller can drop those and leave the approvals
   * standing.
   */
  clearAdminRememberApprovalsForSession(sessionId: string): void {
    for (const [key, window] of this.rememberWindows) {
      if (window.sessionId === sessionId) this.rememberWindows.delete(key)
    }
  }

  clearAll(): void {
    this.pending.clear()
    this.rememberWindows.clear()
  }
}

/** A turn that was stopped answers its own requests and doesn't say so. */
const isOpen = ({ session, generation }: PendingRequest, sessionId: string): boolean =>
  session.id === sessionId && session.isProcessing && session.processingGeneration === generation

/**
 * With the session in the key, an approval in one session doesn't cover the same command in
 * another.
 */
const windowKey = (sessionId: string, commandHash: string): string => `${sessionId}:${commandHash}`
