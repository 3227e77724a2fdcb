/*
 * Applies a set of edits to a workset under the session's root run, then requests an inspection of
 * one output to preview it. The attempt is recorded under its operation id, so a repeated call
 * gets the earlier result back instead of a second revision. Apply comes first, as the inspection
 * needs the ids of the new revision.
 */
import type { AppliedOutput } from '../../../common/content/views'
import type { ApplyTarget, ChangeSetOperation } from '../commands/apply-command'
import type { WorkspaceContentInspectionResult } from '../inspection/records'
import { OF_WORKSET, SOURCE_PATH } from '../rows'
import type { ContentServices, TurnActor } from './content-services'
import { requireApplied, trustedContext } from './contexts'
import { findAttempt, recordAttempt } from './output-runs'
import { requestInspection } from './user-commands'
import { select } from './worksets'

export interface ControlledChange extends TurnActor {
  /**
   * Together with the root it identifies the change: a retry must bring the same one, a different
   * change another.
   */
  operationId: string
  target: ApplyTarget
  operations: ChangeSetOperation[]
  outputPaths?: string[]
  /**
   * Only "none" has an effect; "auto" and no value do the same.
   */
  inspection?: 'auto' | 'none'
}

/** Edits of text files become an editable revision, and the output that they changed gets a preview. */
export async function applyControlledChange(services: ContentServices, change: ControlledChange) {
  const { runs, module } = services
  const { workspaceId, operationId, target, operations, outputPaths } = change
  // An existing workset has declared outputs already, but a new one has nothing to take them from.
  if (target.kind === 'new' && !outputPaths?.length) {
    throw new Error('New controlled content requires at least one declared output path')
  }
  // inTurn holds back the session's other changes meanwhile, and ends a root that it began itself
  // if this work throws.
  const [applied] = await runs.inTurn(change, async root => {
    const operation = { root, origin: 'agent', operationId } as const
    const attempt = findAttempt(runs, operation)
    // An array is the result of an attempt that was completed before; nothing is applied or
    // inspected again.
    if (Array.isArray(attempt)) return attempt
    return recordAttempt(runs, operation, { ...attempt, input: { target } }, async run => {
      const { workset, revision, changes, repairOutputKey } = requireApplied(
        await module.apply(trustedContext(change, 'agent', run), {
          target,
          proposal: { kind: 'change_set', operations, outputPaths },
          // The same for every try: one that failed after its commit must not commit again.
          idempotencyKey: `controlled-change:${root.id}:${operationId}`,
        }),
      )
      const made = { rootExecutionRunId: root.id, worksetId: workset.id, revisionId: revision.id }
      // "none" wins even over an output to repair. Otherwise that output goes before the first one
      // that was changed.
      const outputKey =
        change.inspection === 'none'
          ? undefined
          : (repairOutputKey ?? firstChangedOutput(services, workspaceId, workset.id, operations))
      const requestedQuality = repairOutputKey ? 'visual' : 'fast'
      // The order of the spreads matters: made replaces the change's root, which may be undefined,
      // so the inspection runs under this root and begins no other.
      const preview = outputKey
        ? await requestInspection(services, { ...change, ...made, outputKey, requestedQuality })
        : undefined
      const names = { displayName: workset.title ?? 'Workset', outputKey: outputKey ?? 'source' }
      return [{ ...made, executionRunId: run.id, ...names, changes, ...previewProjection(preview?.result) }]
    })
  })
  // Fresh work returns exactly one entry, so only a recorded result can be empty here.
  if (!applied) throw new Error('Completed Execution Run output is invalid')
  return applied
}

function firstChangedOutput(
  services: ContentServices,
  workspaceId: string,
  worksetId: string,
  operations: ChangeSetOperation[],
): string | undefined {
  const outputs = select<{ outputKey: string; sourcePath: string }>(
    services,
    `SELECT output_key, ${SOURCE_PATH} AS source_path FROM workset_outputs WHERE ${OF_WORKSET} ORDER BY output_key`,
    { workspaceId, worksetId },
  )
  // The order of the output keys decides, not that of the edits: if the outputs "a" and "b" were
  // both edited, "a" gets the preview. Without a match there is none.
  return outputs.find(({ sourcePath }) => operations.some(({ path }) => path === sourcePath))?.outputKey
}

function previewProjection(
  result: WorkspaceContentInspectionResult | undefined,
): Pick<AppliedOutput, 'previewStatus' | 'previewDerivedFileId' | 'previewObservationId'> {
  // No inspection was requested: it was turned off, or no output matched the edits.
  if (!result) return { previewStatus: 'not_applicable' }
  const { ok, status, derivedFile, observation } = result
  // The ids are left out, not set to undefined, where the inspection gave no such record.
  return {
    previewStatus: ok ? 'available' : status,
    ...(derivedFile && { previewDerivedFileId: derivedFile.id }),
    ...(observation && { previewObservationId: observation.id }),
  }
}
