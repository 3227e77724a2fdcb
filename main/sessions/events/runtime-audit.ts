/*
 * Passes audit events to the runtime hooks and turns a throw from them into a log entry, so
 * callers need no handling of their own.
 */
import { summarizeRuntimeHookError } from '../records/log-text'
import { sessionLog } from '../session-platform'
import { sessionRuntimeHooks } from '../session-runtime-hooks'

/** Never fails: whatever is being audited goes on. */
export function writeRuntimeAuditEvent(event: string, payload: Record<string, unknown>): void {
  try {
    sessionRuntimeHooks().writeRuntimeAudit(event, payload)
  } catch (error) {
    // Only these fields of the payload reach the log.
    const { sessionId, workspaceId, status } = payload
    const details = { event, sessionId, workspaceId, status, error: summarizeRuntimeHookError(error) }
    sessionLog.error('[runtime-hooks] writeRuntimeAudit failed:', details)
  }
}
