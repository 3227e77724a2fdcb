/*
 * Takes paths named by the agent through one queued turn: they are resolved to files, adopted into
 * worksets, and then inspected and published one by one. Each delivery is pinned to the head
 * revision read for it, which both commands receive. Their idempotency keys come from the session,
 * the output and a counter, so a repeated call can find the earlier delivery instead of making
 * another.
 */
import type { PresentedFile } from '../../../common/content/views'
import type { RevisionOutput } from '../../../common/content/worksets'
import { sha256 } from '../../../platform/sha256'
import type { FinalFileSourceScope } from '../../tools/workspace-server/workspace-tool-callbacks'
import type { WorkspaceContentTrustedContext } from '../commands/trusted-context'
import { artifactIdFor } from '../publication/publish-content'
import { type AdoptedFile, adoptFinalFiles } from './adoption'
import type { ContentServices, TurnActor } from './content-services'
import { publishingContext } from './contexts'
import { noticeLostFile } from './deliveries'
import { safeOutputFileName } from './file-names'
import { resolveFinalFiles } from './final-files'
import { requireWorkset } from './worksets'

const WHERE_FILES_ARE = "The user's folder has no such file. One that lies elsewhere needs its absolute path."

export interface Presentation extends TurnActor {
  paths: readonly string[]
  /**
   * Left out, it counts as an empty list, and absolute paths are then refused.
   */
  sourceScopes?: readonly FinalFileSourceScope[]
}

/** Delivers the files that the agent chose, one after the other. When one fails, those before it stay delivered. */
export function presentFiles(services: ContentServices, input: Presentation): Promise<PresentedFile[]> {
  const { runs } = services
  // The paths are resolved in the queue: the call before may be placing the very file that this one names.
  return runs.queued(input, async turn => {
    const folder = services.userFiles.resolveUserVisibleWorkspaceDirectory(input.workspaceId)
    // One path that can't be resolved fails the whole call here, before any file is adopted or
    // delivered.
    const finalFiles = await resolveFinalFiles(input.paths, input.sourceScopes ?? [], folder)
    return runs.withinRoot(turn, async root => {
      const context = publishingContext(input, 'agent', root)
      const presented: PresentedFile[] = []
      // Adoption has finished for all files before the first delivery starts.
      for (const file of await adoptFinalFiles(services, input, root, finalFiles)) {
        presented.push(await deliver(services, context, file))
      }
      return presented
    })
  })
}

async function deliver(
  services: ContentServices,
  context: WorkspaceContentTrustedContext,
  { path, sourcePath, delivery, output: declared }: AdoptedFile,
): Promise<PresentedFile> {
  const { module, artifacts } = services
  const { workspaceId } = context
  // Only a file delivered in place carries its path in the user's folder; for others this stays
  // undefined, and publication gets no such path.
  const userFilePath = delivery === 'in-place' ? sourcePath : undefined
  // Without a declared output there is no head to look up, so one check covers both and lets the
  // lines below rely on declared.
  const revisionId = declared && requireWorkset(services, { ...declared, workspaceId }).headRevisionId
  if (!revisionId) throw new Error(`Final Workspace file could not be registered: ${path}. ${WHERE_FILES_ARE}`)
  const output = { worksetId: declared.worksetId, revisionId, outputKey: declared.outputKey }
  const key = await presentationKey(services, { ...context, userFilePath }, output)
  const command = { ...output, automaticPresentation: true } as const

  // The suffix keeps the key of the inspection apart from that of the publication, though both
  // derive from one value.
  const inspected = await module.inspect(context, {
    ...command,
    purpose: 'publication',
    idempotencyKey: `${key}:inspection`,
  })
  if (!inspected.ok) throw new Error(`Final file inspection failed for ${path}: ${inspected.message}`)
  // Binds the publication to the head that was inspected and to the very file which that
  // inspection returned.
  const candidate = { expectedHead: revisionId, candidateDerivedFileId: inspected.derivedFile.id }
  const published = await module.publish(
    { ...context, userFilePath },
    { ...command, ...candidate, idempotencyKey: key },
  )
  if (!published.ok) throw new Error(`Final file registration failed for ${path}: ${published.message}`)

  const { artifact, replayed } = published
  // An in-place file is its own delivery, so its path is recorded on the artifact. Otherwise the
  // artifact's own path is used, and the field is left out of the result if there is none.
  const { deliveryPath } = userFilePath ? artifacts.setDeliveryPath(artifact, userFilePath) : artifact
  const displayName = safeOutputFileName(path)
  return { path, displayName, artifactId: artifact.id, ...output, ...(deliveryPath && { deliveryPath }), replayed }
}

/**
 * The same for the same bytes in a session, so that they are delivered once; another after a delivery came to nothing,
 * or when the user no longer has these bytes.
 */
async function presentationKey(
  services: ContentServices,
  context: WorkspaceContentTrustedContext,
  output: RevisionOutput,
) {
  const { sessionId, principalId, workspaceId, userFilePath } = context
  const members = [sessionId, output.worksetId, output.revisionId, output.outputKey, principalId]
  // Tries 1, 2, 3 … until a key fits. If delivery 1 is available but the user has deleted the
  // file, the answer is key 2; if delivery 1 is still pending, key 1 comes back, so that the same
  // publication is continued.
  for (let number = 1; ; number++) {
    // The NUL between members keeps "ab", "c" from hashing like "a", "bc". A new head revision
    // changes the key as well.
    const key = `present:${sha256([...members, number].join('\0'))}`
    const earlier = services.artifacts.get(workspaceId, artifactIdFor(context, key))
    if (!earlier) return key
    // The checks below need the artifact returned here, since its status may differ from that of
    // the earlier one.
    const artifact = await noticeLostFile(services, earlier)
    if (artifact.status === 'pending') return key
    if (artifact.status !== 'available') continue
    if (userFilePath || (await services.userFiles.hasDeliveredBytes(artifact))) return key
  }
}
