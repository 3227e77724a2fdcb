/*
 * Keeps execution runs in SQLite, from their creation as queued through checked changes of status
 * to their end. Creating and moving a run follow one pattern: within a transaction the row is
 * written, read back and reported as a domain event, so a failure in one step undoes the others.
 * Reading back uses the same conversion as `get`, which gives the caller what was really stored
 * and refuses unusable JSON before it is committed. Times are ISO texts outside and milliseconds
 * in the table.
 */
import { isRecord } from '../../../common/is-record'
import type { Connection, DatabaseRuntime } from '../../store/database-runtime'
import { appendDomainEvent } from '../../store/domain-events'
import { RUN_TRANSITIONS, type RunStatus } from '../../store/schema/state-machines'
import { parseJson, requireText, textOrNull } from '../../store/stored-values'
import { parseIsoTime } from './iso-time'

export type ExecutionRunKind = 'agent' | 'workflow' | 'app' | 'script' | 'renderer' | 'validator' | 'other'

/** One unit of work for a workspace. A root run names itself as its root; its children work below it. */
export interface ExecutionRun {
  schemaVersion: 1
  id: string
  workspaceId: string
  rootExecutionRunId: string
  /**
   * Present on child runs only; `create` refuses a root with a parent and a child without one.
   */
  parentExecutionRunId?: string
  attemptId?: string
  sessionId?: string
  kind: ExecutionRunKind
  status: RunStatus
  input: Record<string, unknown>
  output?: Record<string, unknown>
  error?: Record<string, unknown>
  createdAt: string
  updatedAt: string
  /**
   * When the run first became running. Absent when it ended before that, as a queued run does that
   * is cancelled.
   */
  startedAt?: string
  /**
   * Present only while the status is a final one.
   */
  endedAt?: string
}

export interface NewExecutionRun {
  id: string
  workspaceId: string
  kind: ExecutionRunKind
  /** Left out for a root run. */
  rootExecutionRunId?: string
  parentExecutionRunId?: string
  attemptId?: string
  sessionId?: string
  input?: Record<string, unknown>
  createdAt: string
}

/**
 * A row as the table holds it: times in milliseconds, records as JSON text, and null where an
 * `ExecutionRun` lacks the key.
 */
interface ExecutionRunRow {
  id: string
  workspace_id: string
  root_execution_run_id: string
  parent_execution_run_id: string | null
  attempt_id: string | null
  session_id: string | null
  kind: ExecutionRunKind
  status: RunStatus
  input_json: string
  output_json: string | null
  error_json: string | null
  created_at: number
  updated_at: number
  started_at: number | null
  ended_at: number | null
}

/**
 * Final means that no transition leads out of the status, so this follows the transition table and
 * needs no list of its own.
 */
export const isTerminalRunStatus = (status: RunStatus): boolean => RUN_TRANSITIONS[status].length === 0

/** The ledger of runs. Each change is stored together with its domain event. */
export class SqliteExecutionRunRepository {
  constructor(private readonly database: DatabaseRuntime) {}

  create(run: NewExecutionRun): ExecutionRun {
    const createdAt = parseIsoTime('createdAt', run.createdAt)
    const id = requireText('run.id', run.id)
    const workspaceId = requireText('run.workspaceId', run.workspaceId)
    // A run without a root id becomes its own root, which is what the check below recognizes a
    // root by.
    const rootId = requireText('run.rootExecutionRunId', run.rootExecutionRunId ?? id)
    const parentId = textOrNull(run.parentExecutionRunId)
    // Both sides must agree. With id `a`, root `root` and no parent, the left is false and the
    // right is true, so it throws; with parent `root` both are false and the run passes as a
    // child.
    if ((rootId === id) !== (parentId === null)) {
      throw new Error('Root Execution Run must have no parent; child Run must have a parent')
    }
    return this.database.transaction(connection => {
      connection
        .prepare(
          `INSERT INTO execution_runs (
            id, workspace_id, attempt_id, session_id, root_execution_run_id, parent_execution_run_id, kind, status,
            input_json, created_at, updated_at
          ) VALUES (?, ?, ?, ?, ?, ?, ?, 'queued', ?, ?, ?)`,
        )
        .run(
          id,
          workspaceId,
          textOrNull(run.attemptId),
          textOrNull(run.sessionId),
          rootId,
          parentId,
          run.kind,
          jsonText('run.input', run.input ?? {}),
          createdAt,
          createdAt,
        )
      // An array as input serializes without complaint but fails here, when the row is turned back
      // into a run. As this still happens inside the transaction, the insert is undone.
      const created = readRun(connection, workspaceId, id)
      appendRunEvent(connection, 'execution_run.created', created, createdAt, {
        executionRunId: id,
        rootExecutionRunId: rootId,
        kind: created.kind,
      })
      return created
    })
  }

  get(workspaceId: string, runId: string): ExecutionRun | undefined {
    const ids = [requireText('workspaceId', workspaceId), requireText('runId', runId)] as const
    return this.database.read(connection => findRun(connection, ...ids))
  }

  /** A root run with all that works below it, oldest first. */
  listTree(workspaceId: string, rootExecutionRunId: string): ExecutionRun[] {
    const ids = [
      requireText('workspaceId', workspaceId),
      requireText('rootExecutionRunId', rootExecutionRunId),
    ] as const
    // Every run carries its root's id, and the root carries its own, so one flat query finds the
    // whole tree without recursion. The id settles the order of runs created in the same
    // millisecond.
    const query = `SELECT * FROM execution_runs
                   WHERE workspace_id = ? AND root_execution_run_id = ? ORDER BY created_at, id`
    return this.database
      .read(connection => connection.prepare<[string, string], ExecutionRunRow>(query).all(...ids))
      .map(toExecutionRun)
  }

  /** Moves a run on. Output and error are replaced: what the call leaves out is gone. */
  transition(
    workspaceId: string,
    runId: string,
    status: RunStatus,
    at: string,
    result: { output?: Record<string, unknown>; error?: Record<string, unknown> } = {},
  ): ExecutionRun {
    const time = parseIsoTime('at', at)
    return this.database.transaction(connection => {
      // Read inside the transaction, so that the status checked here is the one that the update
      // replaces.
      const { id, status: from } = readRun(connection, workspaceId, runId)
      // Repeating the current status is allowed, even a final one. Such a call still rewrites
      // output, error and times, and adds an event.
      if (from !== status && !RUN_TRANSITIONS[from].includes(status)) {
        throw new Error(`Invalid Execution Run transition: ${from} -> ${status}`)
      }
      // COALESCE keeps the first start: running at second 2 and again at second 3 leaves
      // `started_at` at 2. For other statuses the bound value is null, which changes nothing.
      // `ended_at` has no such protection: repeating a final status moves it to the new time.
      connection
        .prepare(
          `UPDATE execution_runs SET status = ?, output_json = ?, error_json = ?, updated_at = ?,
            started_at = COALESCE(started_at, ?), ended_at = ?
          WHERE workspace_id = ? AND id = ?`,
        )
        .run(
          status,
          result.output === undefined ? null : jsonText('run.output', result.output),
          result.error === undefined ? null : jsonText('run.error', result.error),
          time,
          status === 'running' ? time : null,
          isTerminalRunStatus(status) ? time : null,
          workspaceId,
          id,
        )
      const moved = readRun(connection, workspaceId, id)
      appendRunEvent(connection, 'execution_run.transitioned', moved, time, { executionRunId: id, from, to: status })
      return moved
    })
  }
}

/**
 * For callers that can't go on without the run. One that lies in another workspace is reported as
 * not found, too.
 */
function readRun(connection: Connection, workspaceId: string, runId: string): ExecutionRun {
  const run = findRun(connection, workspaceId, runId)
  if (!run) throw new Error(`Execution Run not found: ${runId}`)
  return run
}

function findRun(connection: Connection, workspaceId: string, runId: string): ExecutionRun | undefined {
  const row = connection
    .prepare<[string, string], ExecutionRunRow>('SELECT * FROM execution_runs WHERE workspace_id = ? AND id = ?')
    .get(workspaceId, runId)
  return row && toExecutionRun(row)
}

/**
 * Null columns lead to missing keys, not to keys that hold undefined, so callers can test for the
 * key itself.
 */
function toExecutionRun(row: ExecutionRunRow): ExecutionRun {
  // The label names the field and the run, so that an error points to the damaged row. JSON that
  // parses but isn't an object, such as a list, is refused as well.
  const record = (name: string, text: string) => {
    const value = parseJson(`Execution Run ${name}:${row.id}`, text)
    if (!isRecord(value)) throw new Error(`Execution Run ${name}:${row.id} is not an object`)
    return value
  }
  const isoTime = (time: number) => new Date(time).toISOString()
  return {
    schemaVersion: 1,
    id: row.id,
    workspaceId: row.workspace_id,
    rootExecutionRunId: row.root_execution_run_id,
    ...(row.parent_execution_run_id !== null && { parentExecutionRunId: row.parent_execution_run_id }),
    ...(row.attempt_id !== null && { attemptId: row.attempt_id }),
    ...(row.session_id !== null && { sessionId: row.session_id }),
    kind: row.kind,
    status: row.status,
    input: record('input', row.input_json),
    ...(row.output_json !== null && { output: record('output', row.output_json) }),
    ...(row.error_json !== null && { error: record('error', row.error_json) }),
    createdAt: isoTime(row.created_at),
    updatedAt: isoTime(row.updated_at),
    ...(row.started_at !== null && { startedAt: isoTime(row.started_at) }),
    ...(row.ended_at !== null && { endedAt: isoTime(row.ended_at) }),
  }
}

/**
 * Takes the connection of the open transaction, so the event is committed or undone with the row.
 * Pass the run as read back after the change, since its status goes into the event.
 */
function appendRunEvent(
  connection: Connection,
  eventType: string,
  run: ExecutionRun,
  time: number,
  payload: Record<string, unknown>,
): void {
  const identity = {
    aggregateType: 'execution_run',
    aggregateId: run.id,
    executionRunId: run.id,
    workspaceId: run.workspaceId,
    sessionId: run.sessionId,
    attemptId: run.attemptId,
  }
  appendDomainEvent(connection, eventType, identity, run.status, payload, time)
}

/**
 * JSON.stringify throws on a BigInt or a circular structure. The label tells which value was at
 * fault, and the cause keeps the original error.
 */
function jsonText(label: string, value: Record<string, unknown>): string {
  try {
    return JSON.stringify(value)
  } catch (cause) {
    throw new Error(`${label} must be JSON serializable`, { cause })
  }
}
