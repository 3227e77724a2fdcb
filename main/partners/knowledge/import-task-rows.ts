/*
 * Keeps import tasks as rows among a workspace's knowledge assets, and writes the audit trail of
 * cloud parsing. The full task is stored as JSON, while its status is also put into a column so
 * that unfinished tasks can be found by a query. Reading at the start goes back from the JSON to
 * the task.
 */
import { stableKey } from '../../knowledge/base/identifiers'
import type { KnowledgeCloudParsingAuditEvent } from '../../knowledge/cloud-parser'
import type { KnowledgeImportTask } from '../../knowledge/import-steps'
import type { DatabaseRuntime } from '../../store/database-runtime'
import { insertAuditEvent, insertOutbox } from '../../store/domain-events'
import { parseColumn } from '../profile/profile-rows'

/**
 * Only done has another word in the table. The query for unfinished tasks compares the words on
 * the right.
 */
const ROW_STATUS = { pending: 'pending', processing: 'processing', done: 'available', failed: 'failed' }
const AUDIT_EVENT = 'knowledge.cloud-parsing'

export function upsertKnowledgeImportTask(database: DatabaseRuntime, workspaceId: string, task: KnowledgeImportTask) {
  // The same task in the same workspace gives the same id, so each later save changes its one row
  // instead of adding another.
  const id = `knowledge-import-${workspaceId}-${stableKey(task.taskId)}`
  const [status, updatedAt] = [ROW_STATUS[task.status], Date.parse(task.updatedAt)]
  // On a conflict created_at is left out of the update and keeps the time of the first save. The
  // time of change comes from the task, not from the clock.
  database.transaction(connection =>
    connection
      .prepare(
        `INSERT INTO workspace_knowledge_assets
           (id, workspace_id, asset_kind, title, status, metadata_json, created_at, updated_at)
         VALUES (?, ?, 'import', ?, ?, ?, ?, ?)
         ON CONFLICT (id) DO UPDATE SET title = excluded.title, status = excluded.status,
           metadata_json = excluded.metadata_json, updated_at = excluded.updated_at`,
      )
      .run(id, workspaceId, task.title, status, JSON.stringify(task), Date.now(), updatedAt),
  )
}

/** Of all partners that are still there. */
export function readUnfinishedImportTasks(database: DatabaseRuntime): KnowledgeImportTask[] {
  // SQLite keeps the order of the tables in a CROSS JOIN, so it goes from the workspaces to their
  // assets. Tasks of deleted workspaces are left out.
  const rows = database.read(connection =>
    connection
      .prepare<[], { metadata_json: string }>(
        `SELECT task.metadata_json FROM workspaces
         CROSS JOIN workspace_knowledge_assets AS task ON task.workspace_id = workspaces.id
         WHERE workspaces.status <> 'deleted' AND asset_kind = 'import' AND task.status IN ('pending', 'processing')`,
      )
      .all(),
  )
  // Only the function above writes these rows.
  return rows.map(row => parseColumn('knowledge-import-task', row.metadata_json) as KnowledgeImportTask)
}

/** The ids of the partners that know something. */
export const listWorkspacesWithKnowledge = (database: DatabaseRuntime): string[] =>
  database.read(connection =>
    connection
      .prepare<[], string>(
        `SELECT id FROM workspaces WHERE status <> 'deleted' AND EXISTS (
           SELECT 1 FROM workspace_knowledge_assets WHERE workspace_id = workspaces.id AND asset_kind = 'source')`,
      )
      .pluck()
      .all(),
  )

export function writeKnowledgeAudit(
  database: DatabaseRuntime,
  workspaceId: string,
  event: KnowledgeCloudParsingAuditEvent,
): void {
  const { id, stage: status } = event
  const occurredAt = Date.parse(event.createdAt)
  // The event's id serves as the id of the entry and as its aggregate, and the outbox message
  // carries it too.
  const identity = { id, eventType: AUDIT_EVENT, aggregateType: 'audit', aggregateId: id, workspaceId }
  // One transaction for both: an audit entry without its outbox message, or the reverse, can't
  // remain.
  database.transaction(connection => {
    insertAuditEvent(connection, { ...identity, status, details: event, occurredAt })
    insertOutbox(connection, AUDIT_EVENT, 'audit', id, event, occurredAt)
  })
}
