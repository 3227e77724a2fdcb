/*
 * Stored rows are read here and put together into nested records: a task with its steps, sessions,
 * worksets and requirements, an attempt with its snapshots, and a task's details with both
 * attempts and the latest completion. The reads go through a helper that stamps schema version 1
 * on each record, except for the session links, which are reduced to bare ids. Nothing is written,
 * and the SQL conditions and the id function are shared with the code that does write.
 */
import type {
  AttemptWorksetSnapshot,
  TaskAttempt,
  TaskCompletion,
  TaskCompletionOutput,
  TaskOutputRequirement,
  TaskWorksetReference,
  WorkspaceTask,
  WorkspaceTaskDetails,
  WorkspaceTaskStep,
} from '../../../common/partners/task'
import { selectAll } from '../../content/rows'
import type { Connection } from '../../store/database-runtime'
import { derivedId } from '../../store/derived-id'
import { parseJson } from '../../store/stored-values'

// The rows of task tracking as records.

export interface TaskKey {
  workspaceId: string
  taskId: string
}

export const OF_TASK = 'workspace_id = @workspaceId AND task_id = @taskId'
/**
 * Both conditions are pasted into queries as text. Their column names carry no table, so inside a
 * subquery they mean the columns of that subquery's own table.
 */
export const IS_OPEN = "status IN ('queued', 'running', 'waiting_input')"

/** The same parts give the same id, so a repeated command reaches the same records. */
export const taskRecordId = (prefix: string, ...parts: string[]): string => derivedId(prefix, 32, ...parts)

/**
 * A string pattern replaces its first match only, so the outer SELECT gets the extra column and
 * subqueries stay as they are. A query given here must therefore begin with its outer SELECT.
 */
const selectRecords = <T extends { schemaVersion: 1 }>(connection: Connection, query: string, key: object): T[] =>
  selectAll<T>(connection, query.replace('SELECT', 'SELECT 1 AS schema_version,'), key)

/**
 * The workspace is part of the lookup, so a task of another workspace reads as undefined, just
 * like one that does not exist.
 */
export function readTask(connection: Connection, key: TaskKey): WorkspaceTask | undefined {
  const select = <T extends { schemaVersion: 1 }>(query: string) => selectRecords<T>(connection, query, key)
  const [task] = select<WorkspaceTask>(
    'SELECT * FROM workspace_tasks WHERE workspace_id = @workspaceId AND id = @taskId',
  )
  if (!task) return undefined
  const links = selectAll<{ sessionId: string }>(
    connection,
    `SELECT session_id FROM workspace_task_sessions WHERE ${OF_TASK} ORDER BY created_at, id`,
    key,
  )
  // The columns are written out because one needs an alias to match its record's name. The flag
  // and the manifest still come back in stored form and are turned into a boolean and parsed JSON
  // below.
  const requirements = select<TaskOutputRequirement>(
    `SELECT id, workspace_id, task_id, task_workset_ref_id AS task_workset_reference_id, workset_id, output_key,
       required, policy_manifest, policy_fingerprint, contract_version, created_at, updated_at
     FROM workspace_task_output_requirements WHERE ${OF_TASK} ORDER BY created_at, id`,
  )
  return {
    ...task,
    steps: select<WorkspaceTaskStep>(
      `SELECT id, task_id, title, status, position, created_at, updated_at, completed_at
       FROM workspace_task_steps WHERE ${OF_TASK} ORDER BY position, id`,
    ),
    sessionIds: links.map(({ sessionId }) => sessionId),
    worksetReferences: select<TaskWorksetReference>(
      `SELECT * FROM workspace_task_workset_refs WHERE ${OF_TASK} AND detached_at IS NULL ORDER BY created_at, id`,
    ),
    outputRequirements: requirements.map(row => ({
      ...row,
      required: Boolean(row.required),
      policyManifest: parseJson('policyManifest', String(row.policyManifest)),
    })),
  }
}

export function requireTask(connection: Connection, key: TaskKey): WorkspaceTask {
  const task = readTask(connection, key)
  if (!task) throw new Error(`Workspace Task not found: ${key.taskId}`)
  return task
}

/** The attempts that meet an SQL condition, newest first. */
export function readAttempts(connection: Connection, condition: string, parameters: object = {}): TaskAttempt[] {
  // The root run is the attempt's oldest run without a parent; SQLite takes the first row of a
  // subquery used as a value, so the order decides. The condition is pasted in as text, and its
  // values belong in the parameters.
  const attempts = selectRecords<TaskAttempt>(
    connection,
    `SELECT id, workspace_id, task_id, status, created_at, updated_at, started_at, ended_at,
       (SELECT id FROM execution_runs WHERE workspace_id = attempt.workspace_id AND attempt_id = attempt.id
        AND parent_execution_run_id IS NULL ORDER BY created_at, id) AS root_execution_run_id
     FROM task_attempts AS attempt WHERE ${condition} ORDER BY created_at DESC, id DESC`,
    parameters,
  )
  return attempts.map(attempt => ({
    ...attempt,
    snapshots: selectRecords<AttemptWorksetSnapshot>(
      connection,
      `SELECT id, workspace_id, task_id, attempt_id, task_workset_ref_id AS task_workset_reference_id, workset_id,
         revision_id, role, output_key, created_at
       FROM attempt_workset_snapshots WHERE attempt_id = @id ORDER BY created_at, id`,
      attempt,
    ),
  }))
}

export const findOpenAttempt = (connection: Connection, key: TaskKey): TaskAttempt | undefined =>
  readAttempts(connection, `${OF_TASK} AND ${IS_OPEN}`, key)[0]

export function readTaskDetails(connection: Connection, key: TaskKey): WorkspaceTaskDetails {
  const task = { ...requireTask(connection, key), attempts: readAttempts(connection, OF_TASK, key) }
  const [completion] = selectRecords<TaskCompletion>(
    connection,
    `SELECT * FROM workspace_task_completions WHERE ${OF_TASK} ORDER BY completed_at DESC, id DESC LIMIT 1`,
    key,
  )
  // The task's status is not asked, so a reopened task still shows its latest completion. Without
  // any completion the property is absent.
  if (!completion) return task
  const outputs = selectRecords<TaskCompletionOutput>(
    connection,
    'SELECT * FROM workspace_task_completion_outputs WHERE completion_id = @id ORDER BY id',
    completion,
  )
  return { ...task, completion: { ...completion, outputs } }
}
