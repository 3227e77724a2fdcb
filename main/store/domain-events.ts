import { randomUUID } from 'node:crypto'
import type { Connection } from './database-runtime'

/**
 * What an event is about. The id that belongs to the aggregate type (`worksetId` for "workset" and so on) equals
 * `aggregateId` or is left out.
 */
export interface DomainEventIdentity {
  aggregateType: string
  aggregateId: string
  workspaceId: string | null
  sessionId?: string
  worksetId?: string
  revisionId?: string
  workspaceTaskId?: string
  attemptId?: string
  executionRunId?: string
  artifactId?: string
}

export interface AuditEvent extends DomainEventIdentity {
  /** Only for events that are their own aggregate; otherwise a new id is made. */
  id?: string
  eventType: string
  digitalHumanId?: string
  roleInstanceId?: string
  memoryId?: string
  status: string | null
  details: unknown
  occurredAt: number
}

/** Records a change of domain state: its audit row and its outbox row. Call it inside the transaction of the change. */
export function appendDomainEvent(
  connection: Connection,
  eventType: string,
  identity: DomainEventIdentity,
  status: string | null,
  payload: unknown,
  time: number,
): void {
  insertAuditEvent(connection, { ...identity, eventType, status, details: payload, occurredAt: time })
  insertOutbox(connection, eventType, identity.aggregateType, identity.aggregateId, payload, time)
}

export function insertAuditEvent(connection: Connection, event: AuditEvent): void {
  connection
    .prepare(
      `INSERT INTO audit_events (
        id, event_type, aggregate_type, aggregate_id, workspace_id, session_id, workset_id, revision_id,
        workspace_task_id, attempt_id, execution_run_id, artifact_id, digital_human_id, role_instance_id, memory_id,
        status, details_json, occurred_at
      ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      event.id ?? randomUUID(),
      event.eventType,
      event.aggregateType,
      event.aggregateId,
      event.workspaceId,
      event.sessionId ?? null,
      event.worksetId ?? null,
      event.revisionId ?? null,
      event.workspaceTaskId ?? null,
      event.attemptId ?? null,
      event.executionRunId ?? null,
      event.artifactId ?? null,
      event.digitalHumanId ?? null,
      event.roleInstanceId ?? null,
      event.memoryId ?? null,
      event.status,
      jsonText(event.details),
      event.occurredAt,
    )
}

/** Queues an event for delivery. It exists exactly when the transaction around it commits. */
export function insertOutbox(
  connection: Connection,
  eventType: string,
  aggregateType: string,
  aggregateId: string,
  payload: unknown,
  time: number,
): void {
  connection
    .prepare(
      `INSERT INTO outbox_events (
        id, event_type, aggregate_type, aggregate_id, payload_json, delivery_status, attempts, available_at, created_at
      ) VALUES (?, ?, ?, ?, ?, 'pending', 0, ?, ?)`,
    )
    .run(randomUUID(), eventType, aggregateType, aggregateId, jsonText(payload), time, time)
}

function jsonText(value: unknown): string {
  try {
    const text: string | undefined = JSON.stringify(value)
    if (text !== undefined) return text
  } catch {
    // Cycles and big integers throw, functions and undefined answer nothing. Both end below.
  }
  throw new Error('Value is not JSON serializable')
}
