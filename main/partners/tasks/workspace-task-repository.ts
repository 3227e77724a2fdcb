/*
 * The writes that build and change a task are gathered here, along with the query that lists tasks
 * in brief. Ids are derived from what a row stands for, so attaching a workset or saving a
 * requirement again lands on the same row and updates it. Creating a task and moving it by
 * transitionTask also append an event, while changes to worksets and requirements append none
 * here. Statements written out in full take their time as milliseconds, parsed from the text that
 * callers pass in.
 */
import type {
  OutputRequirementInput,
  WorksetAttachment,
  WorkspaceTask,
  WorkspaceTaskStatus,
  WorkspaceTaskSummary,
} from '../../../common/partners/task'
import { sha256 } from '../../../platform/sha256'
import { canonicalJson } from '../../content/commands/canonical-json'
import { insertRow, selectAll, selectOne } from '../../content/rows'
import type { Connection } from '../../store/database-runtime'
import { appendDomainEvent } from '../../store/domain-events'
import { TASK_TRANSITIONS } from '../../store/schema/state-machines'
import { IS_OPEN, OF_TASK, requireTask, type TaskKey, taskRecordId } from './task-records'

// Tasks with their steps, sessions, worksets and requirements. Each write belongs into its caller's transaction.

export interface TaskFilter {
  workspaceId: string
  /**
   * An empty list matches no task; it does not mean every status.
   */
  statuses: readonly WorkspaceTaskStatus[]
  /** Only the tasks that this session has worked on. */
  sessionId?: string
  limit: number
}

/** The most recently changed first. */
export const listTaskSummaries = (connection: Connection, filter: TaskFilter): WorkspaceTaskSummary[] =>
  selectAll(
    connection,
    `SELECT id, workspace_id, title, status,
       (SELECT title FROM workspace_task_steps WHERE task_id = task.id AND status = 'active' ORDER BY position)
         AS current_step,
       (SELECT status FROM task_attempts WHERE task_id = task.id AND ${IS_OPEN}) AS current_attempt_status,
       (SELECT count(*) FROM workspace_task_workset_refs WHERE task_id = task.id AND detached_at IS NULL)
         AS referenced_workset_count,
       (SELECT count(*) FROM workspace_task_output_requirements WHERE task_id = task.id AND required)
         AS required_output_count,
       updated_at
     FROM workspace_tasks AS task
     WHERE workspace_id = @workspaceId AND status IN (SELECT value FROM json_each(@statuses))
       AND (@sessionId IS NULL OR id IN (SELECT task_id FROM workspace_task_sessions WHERE session_id = @sessionId))
     ORDER BY updated_at DESC, id DESC LIMIT @limit`,
    { ...filter, statuses: JSON.stringify(filter.statuses), sessionId: filter.sessionId ?? null },
  )

export function insertTask(
  connection: Connection,
  { workspaceId, taskId }: TaskKey,
  { title, goal, steps, sessionId }: { title: string; goal: string; steps: string[]; sessionId?: string },
  at: string,
): void {
  const fresh = { workspaceId, status: 'todo', createdAt: at, updatedAt: at }
  insertRow(connection, 'workspace_tasks', { id: taskId, title, goal, ...fresh })
  steps.forEach((step, position) => {
    // The position is part of the id, so two steps with the same text would still get different
    // ids.
    const id = taskRecordId('step', taskId, step, String(position))
    insertRow(connection, 'workspace_task_steps', { id, taskId, position, title: step, ...fresh })
  })
  // A task made without a session has no link, so a list narrowed to a session does not show it
  // until one is linked.
  if (sessionId) linkSession(connection, { workspaceId, taskId }, sessionId, at)
  appendTaskEvent(connection, 'created', { workspaceId, taskId, sessionId }, 'todo', {}, at)
}

export function linkSession(connection: Connection, key: TaskKey, sessionId: string, at: string): void {
  // The id joins task and session, so linking the same pair again hits the existing row and is
  // skipped. The time of the first link stays, which keeps the order of a task's sessions.
  connection
    .prepare(
      `INSERT INTO workspace_task_sessions (id, workspace_id, task_id, session_id, created_at)
       VALUES (@taskId || ':' || @sessionId, @workspaceId, @taskId, @sessionId, @time) ON CONFLICT DO NOTHING`,
    )
    .run({ ...key, sessionId, time: Date.parse(at) })
}

export function transitionTask(connection: Connection, key: TaskKey, to: WorkspaceTaskStatus, at: string): void {
  const { status: from } = requireTask(connection, key)
  // A move to the present status passes even if the table does not list it. It still renews the
  // update time and appends an event with equal from and to.
  if (to !== from && !TASK_TRANSITIONS[from].includes(to)) {
    throw new Error(`Invalid Workspace Task transition: ${from} -> ${to}`)
  }
  setTaskStatus(connection, key, to, at)
  appendTaskEvent(connection, 'transitioned', key, to, { from, to }, at)
}

/** For the moves that are told by an event of their own. */
export function setTaskStatus(connection: Connection, key: TaskKey, status: WorkspaceTaskStatus, at: string): void {
  // Completing sets the completion time and 'active' clears it; other statuses keep it, so a
  // completed task that is archived holds both times. No row count is checked, so a key that
  // matches no task changes nothing; callers here have read the task beforehand.
  connection
    .prepare(
      `UPDATE workspace_tasks SET status = @status, updated_at = @time,
         completed_at = CASE @status WHEN 'completed' THEN @time WHEN 'active' THEN NULL ELSE completed_at END,
         archived_at = CASE @status WHEN 'archived' THEN @time ELSE archived_at END
       WHERE workspace_id = @workspaceId AND id = @taskId`,
    )
    .run({ ...key, status, time: Date.parse(at) })
}

export function appendTaskEvent(
  connection: Connection,
  happening: 'created' | 'transitioned' | 'completed',
  { workspaceId, taskId, sessionId }: TaskKey & { sessionId?: string },
  status: WorkspaceTaskStatus,
  details: object,
  at: string,
): void {
  // The session is filled in when a task is created with one. Completion passes a key without it,
  // so its event names the task and workspace only.
  const about = {
    aggregateType: 'workspace_task',
    aggregateId: taskId,
    workspaceId,
    workspaceTaskId: taskId,
    sessionId,
  }
  appendDomainEvent(connection, `workspace_task.${happening}`, about, status, { taskId, ...details }, Date.parse(at))
}

/** The same workset in the same role gets its old reference back. */
export function attachWorkset(
  connection: Connection,
  key: TaskKey,
  { worksetId, role, selectedOutputKey }: Omit<WorksetAttachment, 'taskId'>,
  at: string,
): void {
  // The selected output key is not part of the id. Attaching the same workset in the same role
  // with another key therefore overwrites the key on the one row, clears its detached time and
  // keeps its creation time. An empty key is stored as null.
  const id = taskRecordId('task-workset', key.taskId, worksetId, role)
  connection
    .prepare(
      `INSERT INTO workspace_task_workset_refs (id, workspace_id, task_id, workset_id, role, selected_output_key, created_at)
       VALUES (@id, @workspaceId, @taskId, @worksetId, @role, @outputKey, @time)
       ON CONFLICT (id) DO UPDATE SET selected_output_key = @outputKey, detached_at = NULL`,
    )
    .run({ ...key, id, worksetId, role, outputKey: selectedOutputKey || null, time: Date.parse(at) })
}

export function detachWorkset(connection: Connection, key: TaskKey, referenceId: string, at: string): void {
  const parameters = { ...key, referenceId, time: Date.parse(at) }
  // Any requirement blocks the detaching, an optional one too. Otherwise it would go on pointing
  // to a reference that readTask no longer returns.
  const requirement = selectOne<{ id: string }>(
    connection,
    `SELECT id FROM workspace_task_output_requirements WHERE ${OF_TASK} AND task_workset_ref_id = @referenceId`,
    parameters,
  )
  if (requirement) throw new Error(`Task Workset reference still has output requirement: ${requirement.id}`)
  // The row is kept and only marked, which lets attachWorkset bring it back under its old id. A
  // reference already detached still matches and gets the new time; zero changes means that this
  // task has no such reference.
  const { changes } = connection
    .prepare(`UPDATE workspace_task_workset_refs SET detached_at = @time WHERE ${OF_TASK} AND id = @referenceId`)
    .run(parameters)
  if (changes === 0) throw new Error(`Task Workset reference not found: ${referenceId}`)
}

/** Each save is a new version of the contract. */
export function saveOutputRequirement(
  connection: Connection,
  { id: taskId, workspaceId, worksetReferences }: WorkspaceTask,
  { taskWorksetReferenceId: referenceId, outputKey, required, policyManifest }: OutputRequirementInput,
  at: string,
): void {
  // The references come from the task as readTask returns it, without detached ones, so a detached
  // reference is refused here like an unknown one.
  const reference = worksetReferences.find(({ id }) => id === referenceId)
  if (!reference) throw new Error('Active Task Workset reference not found')
  // Undefined has no JSON form. A null manifest passes this check.
  if (policyManifest === undefined) throw new Error('policyManifest must be JSON serializable')
  // The same text is stored and hashed, and its members have a fixed order. Completion compares
  // fingerprints for equality, so a manifest that differs only in the order of its members must
  // give the same one.
  const manifest = canonicalJson(policyManifest)
  // Task, reference and output key make the id, so the first save inserts version 1 and the next
  // turns it into 2, even if nothing differs. The required flag is stored as 1 or 0 and becomes a
  // boolean again in readTask.
  connection
    .prepare(
      `INSERT INTO workspace_task_output_requirements (
         id, workspace_id, task_id, workset_id, task_workset_ref_id, output_key, required, policy_manifest,
         policy_fingerprint, contract_version, created_at, updated_at
       ) VALUES (
         @id, @workspaceId, @taskId, @worksetId, @referenceId, @outputKey, @required, @manifest,
         @fingerprint, 1, @time, @time
       ) ON CONFLICT (id) DO UPDATE SET required = @required, policy_manifest = @manifest,
         policy_fingerprint = @fingerprint, contract_version = contract_version + 1, updated_at = @time`,
    )
    .run({
      id: taskRecordId('task-output', taskId, referenceId, outputKey),
      workspaceId,
      taskId,
      worksetId: reference.worksetId,
      referenceId,
      outputKey,
      required: required ? 1 : 0,
      manifest,
      fingerprint: sha256(manifest),
      time: Date.parse(at),
    })
}
