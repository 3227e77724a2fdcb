/*
 * Completion runs as a row of checks followed by a row of writes. Each required output is matched
 * to an artifact first, then the task's status and its open attempts are checked, and only then
 * are the completion, its outputs, the new status, the event and the command's result written, all
 * with the same time. No transaction is opened here, so without the caller's a failure between two
 * writes would leave the task half closed.
 */
import type { TaskCompletionOutput, TaskOutputRequirement, WorkspaceTask } from '../../../common/partners/task'
import { insertRow, OF_WORKSET, selectOne } from '../../content/rows'
import type { Connection } from '../../store/database-runtime'
import { recordCommand, type TaskCommand } from './task-commands'
import { findOpenAttempt, taskRecordId } from './task-records'
import { appendTaskEvent, setTaskStatus } from './workspace-task-repository'

type Fulfilment = Pick<
  TaskCompletionOutput,
  | 'artifactId'
  | 'worksetId'
  | 'revisionId'
  | 'outputKey'
  | 'derivedFileId'
  | 'publicationObservationId'
  | 'contentSha256'
>

/** Closes a task, and records the artifact that meets each required output. Call it inside a transaction. */
export function completeTask(connection: Connection, task: WorkspaceTask, command: TaskCommand, at: string): void {
  const { id: taskId, workspaceId, status } = task
  const key = { workspaceId, taskId }
  // Optional requirements are dropped before the lookup, so a missing artifact stops the
  // completion only where it is required. With no required output the list is empty and the task
  // completes without any.
  const outputs = task.outputRequirements
    .filter(({ required }) => required)
    .map(requirement => ({
      taskOutputRequirementId: requirement.id,
      outputContractVersion: requirement.contractVersion,
      requirementFingerprint: requirement.policyFingerprint,
      ...requireFulfilment(connection, requirement),
    }))
  if (status !== 'active' && status !== 'paused') throw new Error(`Workspace Task cannot complete from ${status}`)
  const open = findOpenAttempt(connection, key)
  if (open) throw new Error(`Workspace Task has active Attempt: ${open.id}`)

  // The id comes from the command's key, not from the task, so a task that is reopened and
  // completed under a second key gets a second completion beside the first.
  const completionId = taskRecordId('completion', workspaceId, command.principalId, command.idempotencyKey)
  insertRow(connection, 'workspace_task_completions', {
    id: completionId,
    ...key,
    completedByPrincipalId: command.principalId,
    completedAt: at,
  })
  for (const output of outputs) {
    const id = taskRecordId('completion-output', completionId, output.taskOutputRequirementId)
    insertRow(connection, 'workspace_task_completion_outputs', { id, ...key, completionId, ...output, createdAt: at })
  }
  // transitionTask would append a 'transitioned' event as well; setting the status directly leaves
  // the 'completed' event below as the only one.
  setTaskStatus(connection, key, 'completed', at)
  const artifactIds = outputs.map(({ artifactId }) => artifactId)
  appendTaskEvent(connection, 'completed', key, 'completed', { completionId, artifactIds }, at)
  // The result must hold taskId, because findCommandResult compares it with the payload's and
  // calls the result corrupt when they differ.
  recordCommand(connection, command, { taskId, completionId }, at)
}

/** The newest artifact of the workset's head that was published under exactly the requirement's policy. */
function requireFulfilment(connection: Connection, requirement: TaskOutputRequirement): Fulfilment {
  // Both conditions can rule out an artifact that exists: a changed policy has another
  // fingerprint, and a newer head revision without an artifact of its own hides those of older
  // revisions. Among equal times the higher id wins, so the choice is stable.
  const fulfilment = selectOne<Fulfilment>(
    connection,
    `SELECT id AS artifact_id, workset_id, revision_id, output_key, source_derived_file_id AS derived_file_id,
       validation_observation_id AS publication_observation_id, content_sha256
     FROM artifacts
     WHERE ${OF_WORKSET} AND output_key = @outputKey AND status = 'available'
       AND effective_policy_fingerprint = @policyFingerprint
       AND revision_id = (SELECT head_revision_id FROM workspace_worksets WHERE id = @worksetId)
     ORDER BY available_at DESC, id DESC LIMIT 1`,
    requirement,
  )
  if (!fulfilment) throw new Error(`Required output has no available Artifact: ${requirement.id}`)
  return fulfilment
}
