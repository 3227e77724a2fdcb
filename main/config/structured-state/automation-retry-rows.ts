import type { Connection } from '../../store/database-runtime'
import { parseJsonRecord, requireText, toJson } from '../../store/stored-values'
import type { ConfigurationDocument } from './structured-state-store'
import { timestampOrNow, wholeNumberOrZero } from './values'

export const loadRetries = (connection: Connection, workspaceId: string): ConfigurationDocument[] =>
  connection
    .prepare<[string], { id: string; payload_json: string }>(
      'SELECT id, payload_json FROM automation_retry_queue WHERE workspace_id = ? ORDER BY next_retry_at, id',
    )
    .all(workspaceId)
    .map(row => parseJsonRecord(`automation retry:${row.id}`, row.payload_json))

export function insertRetry(connection: Connection, workspaceId: string, entry: ConfigurationDocument): void {
  connection
    .prepare(
      `INSERT INTO automation_retry_queue
         (id, workspace_id, automation_id, deferred_attempt, next_retry_at, created_at, payload_json)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      requireText('retry.id', entry.id),
      workspaceId,
      requireText('retry.matcherId', entry.matcherId),
      wholeNumberOrZero(entry.deferredAttempt),
      timestampOrNow(entry.nextRetryAt),
      timestampOrNow(entry.createdAt),
      toJson('automation retry', entry),
    )
}

/** Without ids the whole queue goes. Whoever read only a part names it, so that entries added meanwhile stay. */
export function deleteRetries(connection: Connection, workspaceId: string, ids?: readonly string[]): void {
  const isNamed = ids ? 'AND id IN (SELECT value FROM json_each(@ids))' : ''
  connection
    .prepare(`DELETE FROM automation_retry_queue WHERE workspace_id = @workspaceId ${isNamed}`)
    .run({ workspaceId, ids: JSON.stringify(ids ?? []) })
}
