import { canBeManaged } from '../../store/file-assets/managed-paths'
import type { ApplyTarget } from '../commands/apply-command'
import { declaredOutputForPath, outputKeyForPath } from '../policy/declared-output'
import { OF_WORKSET } from '../rows'
import type { StagedOutputDeclaration } from '../staging/declarations'
import { SEALED_COPIES_FOLDER } from '../staging/staged-execution-store'
import type { RevisionAssetRef } from '../worksets/records'
import type { ContentRunOwner } from './content-runs'
import type { ContentServices } from './content-services'
import { safeFileName } from './file-names'
import { select } from './worksets'

export interface TargetChoice {
  explicitWorksetId?: string
  forceNewWorkset?: boolean
}

const newWorkset = (title: string): ApplyTarget => ({ kind: 'new', worksetKind: 'generated-content', title })

/** The workset that the session is working on, and a new one where that is not clear. */
export function chooseTarget(services: ContentServices, choice: ContentRunOwner & TargetChoice): ApplyTarget {
  if (choice.forceNewWorkset) return newWorkset('生成内容')
  const attached = select<{ worksetId: string; expectedHead: string; isActive: number }>(
    services,
    `SELECT workset_id, head_revision_id AS expected_head, is_active
     FROM workset_session_refs AS ref JOIN workspace_worksets AS workset ON workset.id = workset_id
     WHERE ref.workspace_id = @workspaceId AND session_id = @sessionId`,
    choice,
  )
  const { explicitWorksetId } = choice
  const chosen = attached.find(({ worksetId, isActive }) =>
    explicitWorksetId ? worksetId === explicitWorksetId : isActive || attached.length === 1,
  )
  if (chosen) return { kind: 'existing', worksetId: chosen.worksetId, expectedHead: chosen.expectedHead }
  if (explicitWorksetId) throw new Error('Explicit Workset is not attached to this Session')
  return newWorkset(attached.length > 0 ? '隔离生成内容' : '生成内容')
}

/** What these files do to the target's head. */
export function buildStagedDeclarations(
  services: ContentServices,
  { workspaceId, target, mayRename }: { workspaceId: string; target: ApplyTarget; mayRename: boolean },
  paths: string[],
): StagedOutputDeclaration[] {
  const head =
    target.kind === 'existing'
      ? services.commit.getRevisionAssets(workspaceId, target.worksetId, target.expectedHead)
      : new Map<string, RevisionAssetRef>()
  const writes = paths.map((path, position): StagedOutputDeclaration => {
    const expectedBlobSha256 = head.get(path)?.sha256
    const outputPath = managedName(path, position)
    const write = { targetPath: path, outputPath, logicalOutput: declaredOutputForPath(path) }
    return expectedBlobSha256 ? { kind: 'replace', ...write, expectedBlobSha256 } : { kind: 'create', ...write }
  })

  // A single file for a workset of one file is that file under a new name.
  const [only] = head.values()
  const isRename = mayRename && only && head.size === 1 && paths.length === 1 && paths[0] !== only.logicalPath
  if (!isRename || target.kind === 'new' || awaitsDelivery(services, workspaceId, target.worksetId, only)) return writes
  return [{ kind: 'delete', targetPath: only.logicalPath, expectedBlobSha256: only.sha256 }, ...writes]
}

/** People's files may have names, such as "con.txt" or "Ltd.", that not every disk takes. Managed copies have not. */
export const managedName = (path: string, position: number): string =>
  canBeManaged(path) ? path : `${position}/${safeFileName(path)}`

export const isProducedByRun = (
  { files }: ContentServices,
  { fileAssetId }: Pick<RevisionAssetRef, 'fileAssetId'>,
): boolean => files.get(fileAssetId).relativePath.startsWith(`${SEALED_COPIES_FOLDER}/`)

/** Such a file is about to be presented, and has to be in the head for that. */
function awaitsDelivery(services: ContentServices, workspaceId: string, worksetId: string, file: RevisionAssetRef) {
  const deliveries = select(
    services,
    `SELECT id FROM artifacts
     WHERE ${OF_WORKSET} AND output_key = @outputKey AND content_sha256 = @sha256 AND status = 'available'`,
    { workspaceId, worksetId, outputKey: outputKeyForPath(file.logicalPath), sha256: file.sha256 },
  )
  return deliveries.length === 0 && isProducedByRun(services, file)
}
