import type { Connection } from './database-runtime'
import type { RunStatus } from './schema/state-machines'
import { toJson } from './stored-values'

/** A run that is recorded by another store. All times are milliseconds. */
export interface RootExecutionRun {
  id: string
  workspaceId: string
  sessionId: string | null
  /** The attempt at a task that the run carries out. */
  attemptId?: string
  kind: 'agent' | 'workflow'
  status: RunStatus
  input: unknown
  output?: unknown
  error?: unknown
  createdAt: number
  updatedAt: number
  /** Set exactly when the run has ended. */
  endedAt: number | null
}

/** Keeps the ledger's row of such a run. The caller's transaction holds its own record and its event. */
export function upsertRootExecutionRun(connection: Connection, run: RootExecutionRun): void {
  const json = (label: string, value: unknown) => (value === undefined ? null : toJson(`run.${label}`, value))
  connection
    .prepare(
      `INSERT INTO execution_runs (
        id, workspace_id, session_id, root_execution_run_id, kind, status, input_json, output_json, error_json,
        created_at, updated_at, started_at, ended_at, attempt_id
      ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
      ON CONFLICT (id) DO UPDATE SET
        status = excluded.status, output_json = excluded.output_json, error_json = excluded.error_json,
        updated_at = excluded.updated_at, started_at = COALESCE(started_at, excluded.started_at),
        ended_at = excluded.ended_at`,
    )
    .run(
      run.id,
      run.workspaceId,
      run.sessionId,
      run.id,
      run.kind,
      run.status,
      toJson('run.input', run.input),
      json('output', run.output),
      json('error', run.error),
      run.createdAt,
      run.updatedAt,
      run.status === 'queued' ? null : run.createdAt,
      run.endedAt,
      run.attemptId ?? null,
    )
}
