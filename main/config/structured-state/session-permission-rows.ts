/*
 * Keeps one row per session with its latest permission mode. Saving checks the session and writes
 * the row in a single statement, and the number of changed rows decides whether an event follows.
 * Loading turns the row back into the caller's form, with the time as ISO text and without the
 * optional fields that are null.
 */
import type { Connection } from '../../store/database-runtime'
import { insertOutbox } from '../../store/domain-events'
import { requireText, textOrNull } from '../../store/stored-values'
import type { SessionPermissionState } from './structured-state-store'
import { timestampOrNow } from './values'

/**
 * A row as SQLite returns it: last_changed_at is in milliseconds since the epoch, and null stands
 * for an optional field that the saved state lacked.
 */
interface PermissionStateRow {
  session_id: string
  permission_mode: string
  previous_permission_mode: string | null
  mode_version: number
  last_changed_at: number
  last_changed_by: string
  last_user_signal_consumed_version: number | null
}

export function loadPermissionState(connection: Connection, sessionId: string): SessionPermissionState | null {
  const row = connection
    .prepare<[string], PermissionStateRow>('SELECT * FROM session_permission_state WHERE session_id = ?')
    .get(requireText('sessionId', sessionId))
  if (!row) return null
  // Compared with null further down and not tested for truth, because version 0 is a real value
  // that has to come back.
  const consumedVersion = row.last_user_signal_consumed_version
  return {
    sessionId: row.session_id,
    permissionMode: row.permission_mode,
    ...(row.previous_permission_mode && { previousPermissionMode: row.previous_permission_mode }),
    modeVersion: row.mode_version,
    lastChangedAt: new Date(row.last_changed_at).toISOString(),
    lastChangedBy: row.last_changed_by,
    ...(consumedVersion !== null && { lastUserSignalConsumedModeVersion: consumedVersion }),
  }
}

/** Does nothing for a session that is gone: its last mode change may arrive after the deletion. */
export function savePermissionState(connection: Connection, state: SessionPermissionState): void {
  const now = Date.now()
  const sessionId = requireText('sessionId', state.sessionId)
  const permissionMode = requireText('permissionMode', state.permissionMode)
  // The row to insert comes from a SELECT on sessions, so a missing or deleted session yields no
  // row and changes is 0. The conflict clause turns a second save for the same session into an
  // update. SQLite also needs the WHERE here: without one it could read ON CONFLICT as the ON of a
  // join.
  const { changes } = connection
    .prepare(
      `INSERT INTO session_permission_state (
         session_id, permission_mode, previous_permission_mode, mode_version, last_changed_at, last_changed_by,
         last_user_signal_consumed_version, updated_at)
       SELECT id, @permissionMode, @previousMode, @modeVersion, @lastChangedAt, @lastChangedBy, @consumedVersion, @now
       FROM sessions WHERE id = @sessionId AND deleted_at IS NULL
       ON CONFLICT (session_id) DO UPDATE SET
         permission_mode = excluded.permission_mode,
         previous_permission_mode = excluded.previous_permission_mode,
         mode_version = excluded.mode_version,
         last_changed_at = excluded.last_changed_at,
         last_changed_by = excluded.last_changed_by,
         last_user_signal_consumed_version = excluded.last_user_signal_consumed_version,
         updated_at = excluded.updated_at`,
    )
    .run({
      sessionId,
      permissionMode,
      previousMode: textOrNull(state.previousPermissionMode),
      modeVersion: state.modeVersion,
      lastChangedAt: timestampOrNow(state.lastChangedAt),
      lastChangedBy: requireText('lastChangedBy', state.lastChangedBy),
      consumedVersion: state.lastUserSignalConsumedModeVersion ?? null,
      now,
    })
  // Without a stored row there must be no event, or its readers would hear of a mode that loading
  // does not return.
  if (changes === 0) return
  const payload = { sessionId, permissionMode, modeVersion: state.modeVersion }
  insertOutbox(connection, 'session.permission.changed', 'session', sessionId, payload, now)
}
