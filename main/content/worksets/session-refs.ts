import type { Connection } from '../../store/database-runtime'
import type { OfWorkset } from '../ports'

/** A session has at most one active workset, which gets its next output. Call it inside a transaction. */
export function attachWorkset(
  connection: Connection,
  { workspaceId, worksetId, sessionId }: OfWorkset & { sessionId: string },
  makesActive: boolean,
  at: string,
): void {
  if (makesActive)
    connection.prepare('UPDATE workset_session_refs SET is_active = 0 WHERE session_id = ?').run(sessionId)
  connection
    .prepare(
      `INSERT INTO workset_session_refs (id, workspace_id, workset_id, session_id, is_active, created_at)
       VALUES (?, ?, ?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET is_active = MAX(is_active, excluded.is_active)`,
    )
    .run(`${worksetId}:${sessionId}`, workspaceId, worksetId, sessionId, Number(makesActive), Date.parse(at))
}
