/*
 * Takes a task attempt from its start to its end in the database. Starting one checks the task,
 * its worksets and the session first, then writes the attempt, its snapshots and its root run,
 * activates the task, and records event and command. An attempt that waits for input can be
 * resumed, model turns can be bound to it, and finishing closes it together with its root run. The
 * functions receive the connection and the time from the caller, so all records of one step carry
 * the same moment.
 */
import type { TaskAttempt, TaskAttemptStatus, WorkspaceTask } from '../../../common/partners/task'
import { insertRow, selectOne } from '../../content/rows'
import type { Connection } from '../../store/database-runtime'
import { appendDomainEvent } from '../../store/domain-events'
import { upsertRootExecutionRun } from '../../store/root-execution-run'
import { recordCommand, type TaskCommand } from './task-commands'
import { findOpenAttempt, IS_OPEN, OF_TASK, readAttempts, type TaskKey, taskRecordId } from './task-records'
import { linkSession, setTaskStatus } from './workspace-task-repository'

// Attempts with their pinned revisions, root runs and provider turns. Each write belongs into its caller's transaction.

export interface SessionKey {
  workspaceId: string
  sessionId: string
}

export interface ProviderTurn {
  provider: string
  providerSessionId: string
  providerTurnId: string
}

/**
 * Leaves out the statuses of an open attempt, so finishing can't lead back to one. A status newly
 * added to `TaskAttemptStatus` counts as an end unless it is excluded here.
 */
export type AttemptEnd = Exclude<TaskAttemptStatus, 'queued' | 'running' | 'waiting_input'>

/**
 * The task's key is part of the condition: the id of an attempt that belongs to another task is
 * reported as not found.
 */
export function requireAttempt(connection: Connection, key: TaskKey, attemptId: string): TaskAttempt {
  const [attempt] = readAttempts(connection, `${OF_TASK} AND id = @attemptId`, { ...key, attemptId })
  if (!attempt) throw new Error(`Task Attempt not found: ${attemptId}`)
  return attempt
}

/** An attempt's session is that of its root run. */
export const findOpenOfSession = (connection: Connection, sessionId: string): TaskAttempt[] =>
  readAttempts(
    connection,
    `${IS_OPEN} AND id IN (
       SELECT attempt_id FROM execution_runs WHERE session_id = @sessionId AND parent_execution_run_id IS NULL)`,
    { sessionId },
  )

/**
 * The query goes by session alone, so the workspace is compared afterwards. An open attempt of the
 * session in another workspace gives undefined.
 */
export const findActiveForSession = (
  connection: Connection,
  { workspaceId, sessionId }: SessionKey,
): TaskAttempt | undefined =>
  findOpenOfSession(connection, sessionId).find(attempt => attempt.workspaceId === workspaceId)

/**
 * The type allows an attempt without a root run, but finishing it or binding a turn can't do
 * without one. Throwing here stops them with a clear message.
 */
export function requireRootRunId({ id, rootExecutionRunId }: TaskAttempt): string {
  if (!rootExecutionRunId) throw new Error(`Task Attempt root Execution Run not found: ${id}`)
  return rootExecutionRunId
}

/** Pins the head of each attached workset, and gives the attempt's id. */
export function startAttempt(
  connection: Connection,
  task: WorkspaceTask,
  sessionId: string,
  command: TaskCommand,
  at: string,
): string {
  const { id: taskId, workspaceId, status } = task
  const { principalId, commandKind, idempotencyKey } = command
  const key = { workspaceId, taskId }
  if (status === 'completed' || status === 'archived') throw new Error(`Task cannot ${commandKind} from ${status}`)
  // The pins are collected before the first write, so a workset without a revision stops the start
  // early. Storing the revision's id ties the attempt to that state, even when the workset's head
  // moves on later.
  const pins = task.worksetReferences.map(({ id, worksetId, role, selectedOutputKey }) => ({
    taskWorksetRefId: id,
    worksetId,
    revisionId: requireHeadRevisionId(connection, worksetId),
    role,
    outputKey: selectedOutputKey,
  }))
  // A task has at most one open attempt, and the next line demands the same of the session. Both
  // checks come before the new attempt is inserted, which would otherwise be found as open itself.
  const open = findOpenAttempt(connection, key)
  if (open) throw new Error(`Task already has active Attempt: ${open.id}`)
  const digitalHumanId = requireFreeSession(connection, { workspaceId, sessionId }).digitalHumanId ?? null

  // The id is built from the command's principal, kind and idempotency key, and the run's id from
  // the attempt's. Neither uses the clock or a counter here.
  const attemptId = taskRecordId('attempt', workspaceId, principalId, commandKind, idempotencyKey)
  const rootExecutionRunId = taskRecordId('task-run', attemptId)
  // The root run and the event take milliseconds, while the inserted rows are given the ISO text:
  // '1970-01-01T00:00:01.000Z' becomes 1000.
  const time = Date.parse(at)
  linkSession(connection, key, sessionId, at)
  const times = { startedAt: at, createdAt: at, updatedAt: at }
  insertRow(connection, 'task_attempts', { id: attemptId, ...key, status: 'running', ...times })
  // One row per attached workset. The id combines attempt and reference, so two references to the
  // same workset still give two different inputs for the id.
  for (const pin of pins) {
    const id = taskRecordId('attempt-snapshot', attemptId, pin.taskWorksetRefId)
    insertRow(connection, 'attempt_workset_snapshots', { id, ...key, attemptId, ...pin, createdAt: at })
  }
  upsertRootExecutionRun(connection, {
    id: rootExecutionRunId,
    workspaceId,
    sessionId,
    attemptId,
    kind: 'agent',
    status: 'running',
    input: { workspaceTaskId: taskId, commandKind, digitalHumanId },
    createdAt: time,
    updatedAt: time,
    endedAt: null,
  })
  setTaskStatus(connection, key, 'active', at)
  // The command is recorded with the same ids that the event reports; the event adds the pinned
  // revisions.
  const result = { taskId, attemptId, rootExecutionRunId }
  const about = { ...identityOf({ id: attemptId, ...key }), sessionId, executionRunId: rootExecutionRunId }
  const snapshotRevisionIds = pins.map(({ revisionId }) => revisionId)
  appendDomainEvent(connection, 'task_attempt.started', about, 'running', { ...result, snapshotRevisionIds }, time)
  recordCommand(connection, command, result, at)
  return attemptId
}

/**
 * A workset that doesn't exist and one without a head revision end in the same error.
 */
function requireHeadRevisionId(connection: Connection, worksetId: string): string {
  const query = 'SELECT head_revision_id FROM workspace_worksets WHERE id = @worksetId'
  const head = selectOne<{ headRevisionId?: string }>(connection, query, { worksetId })?.headRevisionId
  if (!head) throw new Error(`Workset has no current Revision: ${worksetId}`)
  return head
}

/**
 * Gives back the session because the caller needs its digital human for the run's input. A deleted
 * session, or one of another workspace, counts as not belonging.
 */
function requireFreeSession(connection: Connection, key: SessionKey): { digitalHumanId?: string } {
  const session = selectOne<{ digitalHumanId?: string }>(
    connection,
    'SELECT digital_human_id FROM sessions WHERE id = @sessionId AND workspace_id = @workspaceId AND deleted_at IS NULL',
    key,
  )
  if (!session) throw new Error(`Session does not belong to Workspace: ${key.sessionId}`)
  const other = findActiveForSession(connection, key)
  if (other) throw new Error(`Session already owns active Task Attempt: ${other.id}`)
  return session
}

/** What has ended already, the attempt or only its run, stays as it is. */
export function finishWithRootRun(
  connection: Connection,
  attempt: TaskAttempt,
  to: AttemptEnd,
  at: string,
  reason?: 'task-paused',
): void {
  // Looks at the attempt as it was passed in, not at the row, so the caller has to hand over its
  // current state.
  if (attempt.endedAt) return
  const { id: attemptId, status: from } = attempt
  const rootExecutionRunId = requireRootRunId(attempt)
  const time = Date.parse(at)
  // Shared by both updates, so attempt and run end with the same status and time.
  const end = 'status = @to, ended_at = @time, updated_at = @time'
  connection.prepare(`UPDATE task_attempts SET ${end} WHERE id = @attemptId`).run({ to, time, attemptId })
  // Success leaves an empty output on the run. Other ends are stored as an error that names the
  // attempt's status, in the form {"attemptStatus": status}.
  const outcome = to === 'succeeded' ? "output_json = '{}'" : "error_json = json_object('attemptStatus', @to)"
  // The extra condition protects a run that ended earlier: its status, time and outcome stay,
  // while the attempt is still closed and the event still written.
  connection
    .prepare(`UPDATE execution_runs SET ${end}, ${outcome} WHERE id = @rootExecutionRunId AND ended_at IS NULL`)
    .run({ to, time, rootExecutionRunId })
  const about = { ...identityOf(attempt), executionRunId: rootExecutionRunId }
  const details = { attemptId, rootExecutionRunId, from, to, reason }
  appendDomainEvent(connection, 'task_attempt.finished', about, to, details, time)
}

export function resumeAttempt(connection: Connection, attempt: TaskAttempt, at: string): void {
  const { id: attemptId, status: from } = attempt
  // A running, queued or ended attempt is refused. Only the attempt's own row changes here; the
  // root run is left as it is.
  if (from !== 'waiting_input') throw new Error('Task Attempt is not waiting for input')
  const time = Date.parse(at)
  connection.prepare("UPDATE task_attempts SET status = 'running', updated_at = ? WHERE id = ?").run(time, attemptId)
  const details = { attemptId, from, to: 'running' }
  appendDomainEvent(connection, 'task_attempt.transitioned', identityOf(attempt), 'running', details, time)
}

/** An answer of the model belongs to one attempt. */
export function bindProviderTurn(connection: Connection, attempt: TaskAttempt, turn: ProviderTurn, at: string): void {
  const { id: attemptId, workspaceId } = attempt
  // Provider, session and turn together identify an answer, so the search covers all attempts and
  // not just this one.
  const bound = selectOne<{ attemptId: string }>(
    connection,
    `SELECT attempt_id FROM attempt_provider_turns
     WHERE provider = @provider AND provider_session_id = @providerSessionId AND provider_turn_id = @providerTurnId`,
    turn,
  )
  // Binding the same turn to the same attempt again changes nothing, so the call can be repeated.
  // Only a turn held by another attempt is an error.
  if (bound?.attemptId === attemptId) return
  if (bound) throw new Error('PROVIDER_TURN_ALREADY_BOUND')
  // The sequence is the number of turns the attempt has so far: the first gets 0, the third 2.
  // Counting works as numbering only as long as rows of an attempt aren't deleted.
  insertRow(connection, 'attempt_provider_turns', {
    id: taskRecordId('provider-turn', attemptId, turn.provider, turn.providerTurnId),
    workspaceId,
    attemptId,
    rootExecutionRunId: requireRootRunId(attempt),
    ...turn,
    sequence: connection
      .prepare('SELECT count(*) FROM attempt_provider_turns WHERE attempt_id = ?')
      .pluck()
      .get(attemptId),
    createdAt: at,
  })
}

/**
 * The part that the attempt's events have in common. It asks for three fields only, so
 * `startAttempt` can use it without having read back the new attempt.
 */
const identityOf = ({ id, workspaceId, taskId }: Pick<TaskAttempt, 'id' | 'workspaceId' | 'taskId'>) => ({
  aggregateType: 'task_attempt',
  aggregateId: id,
  workspaceId,
  workspaceTaskId: taskId,
  attemptId: id,
})
