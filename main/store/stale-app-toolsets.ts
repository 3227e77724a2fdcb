import type { Connection } from './database-runtime'

/**
 * Notes on sessions, and on the tool snapshots they hold, that their apps have changed.
 * `ofSessions` is a fixed condition on `sessions`, whose named values come in `input`.
 */
export function markAppToolsetsStale(
  connection: Connection,
  ofSessions: string,
  input: { reason: string; staleAt: number },
): void {
  connection
    .prepare(
      `UPDATE sessions SET app_toolset_stale = 1, app_toolset_stale_reason = @reason, app_toolset_stale_at = @staleAt
       WHERE ${ofSessions}`,
    )
    .run(input)
  connection
    .prepare(
      `UPDATE session_tool_snapshots SET stale = 1, stale_reason = @reason, updated_at = @staleAt
       WHERE stale = 0 AND session_id IN (SELECT id FROM sessions WHERE ${ofSessions})`,
    )
    .run(input)
}
