/*
 * An attempt and its task are gathered into one plain object, which is then written as JSON
 * between two tags. The task is read anew by the attempt's ids, while the list of worksets comes
 * from the snapshots that the attempt already carries, so later attachments do not show up in it.
 * A missing task or workset throws, and no partial snapshot is returned.
 */
import type { TaskAttempt, WorkspaceTaskSnapshot } from '../../../common/partners/task'
import { strangersText } from '../../../common/strangers-text'
import { selectAll, selectOne } from '../../content/rows'
import type { Connection } from '../../store/database-runtime'
import { requireRootRunId } from './task-attempt-repository'
import { OF_TASK, requireTask } from './task-records'

/** The revisions are those of the attempt's start; titles and requirements are today's. */
export function buildTaskSnapshot(connection: Connection, attempt: TaskAttempt): WorkspaceTaskSnapshot {
  const { workspaceId, taskId } = attempt
  const { title, goal, status, outputRequirements } = requireTask(connection, { workspaceId, taskId })
  // An empty output key is left out of its workset entry altogether. The completion artifacts are
  // selected by task, not by completion, so a task completed twice lists the outputs of both,
  // oldest first.
  return {
    schemaVersion: 1,
    taskId,
    workspaceId,
    attemptId: attempt.id,
    rootExecutionRunId: requireRootRunId(attempt),
    title,
    goal,
    lifecycle: status,
    worksets: attempt.snapshots.map(({ taskWorksetReferenceId, worksetId, role, revisionId, outputKey }) => ({
      taskWorksetReferenceId,
      worksetId,
      role,
      revisionId,
      ...(outputKey && { outputKey }),
      ...describeWorkset(connection, worksetId),
    })),
    requirements: outputRequirements.map(
      ({ id, worksetId, outputKey, required, policyFingerprint, contractVersion }) => ({
        id,
        worksetId,
        outputKey,
        required,
        policyFingerprint,
        contractVersion,
      }),
    ),
    completionArtifacts: selectAll(
      connection,
      `SELECT artifact_id AS id, workset_id, revision_id, output_key, content_sha256
       FROM workspace_task_completion_outputs AS output WHERE ${OF_TASK} ORDER BY created_at, output.id`,
      attempt,
    ),
    createdAt: attempt.createdAt,
  }
}

function describeWorkset(connection: Connection, worksetId: string): { title: string | null; kind: string } {
  const query = 'SELECT title, workset_kind AS kind FROM workspace_worksets WHERE id = @worksetId'
  const workset = selectOne<{ title?: string; kind: string }>(connection, query, { worksetId })
  if (!workset) throw new Error(`Attempt snapshot Workset not found: ${worksetId}`)
  // JSON.stringify would drop an undefined title; null keeps the member in the formatted text.
  return { title: workset.title ?? null, kind: workset.kind }
}

/**
 * The tags are added after strangersText has run, so it covers titles and goals inside the JSON
 * but not the tags themselves.
 */
export const formatTaskSnapshot = (snapshot: WorkspaceTaskSnapshot): string =>
  `<workspace_task_snapshot>\n${strangersText(JSON.stringify(snapshot))}\n</workspace_task_snapshot>`
