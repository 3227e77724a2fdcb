/*
 * Writes each runtime event to the database as an audit row and an outbox row, then passes it on
 * to the observability journal and the debug log. The audit row holds checked ids in columns,
 * while the outbox row holds the record as a whole. Both are written in one transaction, so a
 * refused event leaves neither, and the journal hears of an event only after it is stored.
 */
import { randomUUID } from 'node:crypto'
import { writeRuntimeObservabilityEvent } from '../../../platform/journal/journal'
import { createLogger } from '../../logging/debug-logger'
import type { Connection, DatabaseRuntime } from '../../store/database-runtime'
import { insertAuditEvent, insertOutbox } from '../../store/domain-events'
import { requireText } from '../../store/stored-values'
import { type RuntimeClock, runtimeClock } from '../runtime-clock'
import { sanitizeAuditValue } from './audit-redaction'

/** What an event is about. Keys beyond these reach the event's readers, but have no column. */
export interface RuntimeAuditPayload {
  sessionId?: string
  workspaceId?: string
  digitalHumanInstanceId?: string
  roleInstanceId?: string
  workspaceTaskId?: string
  executionRunId?: string
  artifactId?: string
  memoryId?: string
  status?: string
  /** Stored without prompts, secrets and local paths. */
  details?: Record<string, unknown>
  [key: string]: unknown
}

interface RuntimeAuditRecord extends RuntimeAuditPayload {
  event: string
  timestamp: string
}

const logger = createLogger('runtime:audit')

/** Records what the runtime does for a session. */
export class RuntimeAuditLogService {
  constructor(
    private readonly database: DatabaseRuntime,
    private readonly clock: Pick<RuntimeClock, 'now'> = runtimeClock,
  ) {}

  write(event: string, payload: RuntimeAuditPayload = {}): void {
    // Just the details are sanitised. Other keys go into the record as given, so text that may
    // need redacting belongs in the details.
    const { details, ...subject } = payload
    const record: RuntimeAuditRecord = {
      event: requireText('event', event),
      timestamp: this.clock.now(),
      ...subject,
      // Sanitising a record gives a record.
      ...(details && { details: sanitizeAuditValue(details) as Record<string, unknown> }),
    }
    // An error here, such as a workspace mismatch, reaches the caller and skips the journal and
    // the log below.
    this.database.transaction(connection => persistAuditEvent(connection, record))
    const { sessionId, workspaceId, status } = payload
    writeRuntimeObservabilityEvent('product.runtime_audit', record, {
      level: status === 'failed' || status === 'error' ? 'ERROR' : 'DEFAULT',
      source: 'runtime-audit',
      sessionId,
      workspaceId,
    })
    logger.debug('[runtime:audit] event', { event, ...subject })
  }
}

function persistAuditEvent(connection: Connection, record: RuntimeAuditRecord): void {
  const { event, timestamp, memoryId, status = null, details = {} } = record
  /** An event may outlive what it names, or come before it. Columns hold only ids that exist. */
  const known = (table: string, id: string | undefined): string | undefined =>
    id && connection.prepare<[string], string>(`SELECT id FROM ${table} WHERE id = ?`).pluck().get(id)

  const sessionId = known('sessions', record.sessionId)
  const workspaceTaskId = known('workspace_tasks', record.workspaceTaskId)
  const executionRunId = known('execution_runs', record.executionRunId)
  const artifactId = known('artifacts', record.artifactId)
  const digitalHumanId = known('digital_humans', record.digitalHumanInstanceId)
  const roleInstanceId = known('role_instances', record.roleInstanceId)

  const id = randomUUID()
  const occurredAt = Date.parse(timestamp)
  // The most specific subject that exists wins: run, artifact, task, then session, digital human
  // and at last the event itself. With a known session and a known artifact, the event is filed
  // under the artifact.
  const [aggregateType, aggregateId] = (executionRunId && ['execution_run', executionRunId]) ||
    (artifactId && ['artifact', artifactId]) ||
    (workspaceTaskId && ['workspace_task', workspaceTaskId]) || ['runtime', sessionId ?? digitalHumanId ?? id]
  insertAuditEvent(connection, {
    id,
    eventType: event,
    aggregateType,
    aggregateId,
    workspaceId: auditWorkspace(connection, sessionId, known('workspaces', record.workspaceId)),
    sessionId,
    workspaceTaskId,
    executionRunId,
    artifactId,
    digitalHumanId,
    roleInstanceId,
    memoryId,
    status,
    details,
    occurredAt,
  })
  // Gets the whole record, with ids that the columns above left out because no row has them.
  insertOutbox(connection, event, aggregateType, aggregateId, record, occurredAt)
}

/**
 * The session's own workspace comes first, and a given one counts when there is no known session.
 * If both are known they must agree, or the throw rolls the transaction back.
 */
function auditWorkspace(connection: Connection, sessionId?: string, workspaceId?: string): string | null {
  const ofSession =
    sessionId &&
    connection.prepare<[string], string>('SELECT workspace_id FROM sessions WHERE id = ?').pluck().get(sessionId)
  if (ofSession && workspaceId && ofSession !== workspaceId) throw new Error('Runtime audit Workspace scope mismatch')
  return ofSession || workspaceId || null
}
