/*
 * Builds the context under which content is applied, and turns a refused apply into a thrown
 * error. Both let the operations work with plain values: the identity goes in through one
 * function, and only a successful result comes out of the other.
 */
import type { ExecutionRun } from '../../digital-humans/runs/execution-run-repository'
import { requireText } from '../../store/stored-values'
import type { WorkspaceContentApplyResult } from '../apply/apply-content'
import type { WorkspaceContentTrustedContext } from '../commands/trusted-context'
import type { Actor } from './content-services'

/** The store wants a run's whole provenance or none: its root, and the task attempt that it serves. */
export function trustedContext(
  { principalId, workspaceId, sessionId }: Actor,
  origin: WorkspaceContentTrustedContext['origin'],
  run?: ExecutionRun,
): WorkspaceContentTrustedContext {
  // Without a run, execution stays undefined as a whole and is never half filled.
  return {
    principalId: requireText('principalId', principalId),
    workspaceId: requireText('workspaceId', workspaceId),
    sessionId: requireText('sessionId', sessionId),
    origin,
    canWriteContent: true,
    execution: run && {
      rootExecutionRunId: run.rootExecutionRunId,
      executionRunId: run.id,
      taskAttemptId: run.attemptId,
    },
  }
}

export const publishingContext: typeof trustedContext = (...args) => ({
  ...trustedContext(...args),
  canPublishContent: true,
})

/**
 * A refusal without a message is named by its code. The error's name lets callers tell it from
 * others without a class of its own.
 */
export function requireApplied(result: WorkspaceContentApplyResult) {
  if (result.ok) return result
  const message = 'message' in result ? result.message : `Workspace content apply failed: ${result.code}`
  throw Object.assign(new Error(message), { name: 'WorkspaceContentError' })
}
