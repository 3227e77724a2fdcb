/*
 * Turns the requests of users and of turns into calls on the content module, each with a context
 * that names its origin. Uploads, review grants and publications go in as 'authenticated_user',
 * inspections as 'agent'. An inspection records a child run below a root run and closes it with
 * the result. A publication begins a turn of its own and finishes it whatever happens.
 */
import type { InspectionQuality } from '../../../common/content/worksets'
import { errorText } from '../../../common/error-text'
import { derivedId } from '../../store/derived-id'
import { requireText } from '../../store/stored-values'
import type { ReviewCommand, WorkspaceContentPublishCommand } from '../commands/publish-command'
import type { Actor, ContentServices, TurnActor } from './content-services'
import { publishingContext, requireApplied, trustedContext } from './contexts'
import { safeFileName } from './file-names'
import { getStoredRevision } from './worksets'

export interface Upload extends Actor {
  /** The same id a second time changes nothing. */
  uploadId: string
  fileAssetId: string
  /**
   * Sent as the expected revision of the resource, so the import names the content as well as the
   * asset.
   */
  fileAssetSha256: string
  fileName: string
}

export interface InspectionRequest extends TurnActor {
  worksetId: string
  revisionId: string
  outputKey?: string
  requestedQuality?: InspectionQuality
}

export type UserPublication = Actor & Omit<WorkspaceContentPublishCommand, 'automaticPresentation'>

/** An attachment becomes a workset of its own. */
export async function registerUpload({ module }: ContentServices, upload: Upload) {
  // The title keeps the name as uploaded, while the path inside the workset goes through
  // `safeFileName`.
  const result = await module.apply(trustedContext(upload, 'authenticated_user'), {
    target: { kind: 'new', worksetKind: 'uploaded-file', title: upload.fileName },
    proposal: {
      kind: 'import_resource',
      resourceId: requireText('fileAssetId', upload.fileAssetId),
      expectedResourceRevision: requireText('fileAssetSha256', upload.fileAssetSha256),
      targetPath: safeFileName(upload.fileName),
    },
    idempotencyKey: `upload:${requireText('uploadId', upload.uploadId)}`,
  })
  const { workset, revision } = requireApplied(result)
  return { worksetId: workset.id, revisionId: revision.id }
}

/** A preview. The root run comes back, and whoever brought none has to finish it. */
export async function requestInspection(services: ContentServices, request: InspectionRequest) {
  const { runs, module } = services
  // The defaults are filled in before any id is built, so leaving out `outputKey` and naming
  // 'default' lead to the same run and the same key.
  const { worksetId, revisionId, outputKey = 'default', requestedQuality = 'fast' } = request
  // Called for its error alone: an unknown revision stops the request before a run exists for it.
  getStoredRevision(services, request, revisionId)
  return runs.underRoot(request, async root => {
    // Feeds both the run's id and the idempotency key, so they change together. The same request
    // under the same root repeats both, and another root or quality gives new ones.
    const parts = [root.id, worksetId, revisionId, outputKey, requestedQuality]
    const preview = { purpose: 'preview', worksetId, revisionId, outputKey, requestedQuality } as const
    const run = runs.ensureChild(root, { id: derivedId('inspect', 32, ...parts), kind: 'renderer', input: preview })
    // The run is closed before the error goes on to the caller; otherwise a failed call would
    // leave it open.
    const result = await module
      .inspect(trustedContext(request, 'agent', run), { ...preview, idempotencyKey: `preview:${parts.join(':')}` })
      .catch(error => {
        runs.end(run, 'failed', { message: errorText(error) })
        throw error
      })
    const { status } = result
    // This failure is a returned result, not an exception: the run ends as failed, yet the caller
    // still receives the result.
    if (status === 'inspection_error') runs.end(run, 'failed', { status, code: result.code })
    else runs.end(run, 'succeeded', { status, observationId: result.observation?.id ?? null })
    return { rootExecutionRunId: root.id, executionRunId: run.id, result }
  })
}

export function grantReview({ module }: ContentServices, input: Actor & ReviewCommand) {
  // The actor's fields are split off, so they reach the module through the context and not inside
  // the command.
  const { principalId, workspaceId, sessionId, ...command } = input
  return module.grantReview(publishingContext({ principalId, workspaceId, sessionId }, 'authenticated_user'), command)
}

/** Runs under a root run of its own. */
export async function publish({ module, runs }: ContentServices, input: UserPublication) {
  const { principalId, workspaceId, sessionId, ...command } = input
  const actor = { principalId, workspaceId, sessionId }
  // Begun before the `try`: if beginning fails, there is no turn to finish.
  const turn = { ...actor, ...runs.beginPersistentContentTurn({ ...actor, intent: 'transform' }) }
  // Changes only once `module.publish` has returned, so an error from it or from `ensureRoot`
  // finishes the turn as 'error'.
  let outcome = 'error'
  try {
    const result = await module.publish(publishingContext(actor, 'authenticated_user', runs.ensureRoot(turn)), command)
    outcome = 'complete'
    return result
  } finally {
    runs.finishPersistentContentTurn({ ...turn, outcome })
  }
}
