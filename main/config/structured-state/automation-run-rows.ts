import { randomUUID } from 'node:crypto'
import type { Connection } from '../../store/database-runtime'
import { insertOutbox } from '../../store/domain-events'
import { parseJsonRecord, requireText, textOrNull, toJson } from '../../store/stored-values'
import type { ConfigurationDocument } from './structured-state-store'
import { timestampOrNow, wholeNumberOrZero } from './values'

/** Of each workspace, over all its automations. */
const KEPT_RUNS = 1000

export function appendRun(connection: Connection, workspaceId: string, entry: ConfigurationDocument): void {
  const automationId = requireText('automation history id', entry.id)
  const occurredAt = timestampOrNow(entry.ts)
  connection
    .prepare(
      `INSERT INTO automation_runs (id, workspace_id, automation_id, succeeded, session_id, occurred_at, payload_json)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      randomUUID(),
      workspaceId,
      automationId,
      entry.ok === true ? 1 : 0,
      textOrNull(entry.sessionId),
      occurredAt,
      toJson('automation history', entry),
    )
  const payload = { workspaceId, automationId, occurredAt }
  insertOutbox(connection, 'automation.run.recorded', 'automation', automationId, payload, occurredAt)
  connection
    .prepare(
      `DELETE FROM automation_runs WHERE id IN (
         SELECT id FROM automation_runs WHERE workspace_id = ?
         ORDER BY occurred_at DESC, id DESC LIMIT -1 OFFSET ${KEPT_RUNS})`,
    )
    .run(workspaceId)
}

export function listRuns(
  connection: Connection,
  workspaceId: string,
  automationId: string,
  limit: number | undefined,
): ConfigurationDocument[] {
  const count = Number.isFinite(limit) ? Math.min(200, Math.max(1, Math.trunc(Number(limit)))) : 50
  return connection
    .prepare<[string, string, number], { id: string; payload_json: string }>(
      `SELECT id, payload_json FROM automation_runs WHERE workspace_id = ? AND automation_id = ?
       ORDER BY occurred_at DESC, id DESC LIMIT ?`,
    )
    .all(workspaceId, requireText('automationId', automationId), count)
    .map(row => parseJsonRecord(`automation run:${row.id}`, row.payload_json))
}

export function lastRunTimes(connection: Connection, workspaceId: string): Record<string, number> {
  const rows = connection
    .prepare<[string], [string, number]>(
      'SELECT automation_id, max(occurred_at) FROM automation_runs WHERE workspace_id = ? GROUP BY automation_id',
    )
    .raw()
    .all(workspaceId)
  return Object.fromEntries(rows)
}

export function appendEvent(connection: Connection, workspaceId: string, event: ConfigurationDocument): void {
  connection
    .prepare(
      `INSERT INTO automation_events (id, workspace_id, event_type, session_id, occurred_at, duration_ms, payload_json)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      textOrNull(event.id) ?? randomUUID(),
      workspaceId,
      requireText('automation event type', event.type),
      textOrNull(event.sessionId),
      timestampOrNow(event.time),
      wholeNumberOrZero(event.durationMs),
      toJson('automation event', event),
    )
}

export function deleteRunsAndRetries(
  connection: Connection,
  workspaceId: string,
  automationIds: readonly string[],
): void {
  const ids = JSON.stringify(automationIds.map(id => requireText('automationId', id)))
  for (const table of ['automation_runs', 'automation_retry_queue']) {
    connection
      .prepare(`DELETE FROM ${table} WHERE workspace_id = ? AND automation_id IN (SELECT value FROM json_each(?))`)
      .run(workspaceId, ids)
  }
}
