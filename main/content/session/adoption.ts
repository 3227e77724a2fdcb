import { stat } from 'node:fs/promises'
import { errorText } from '../../../common/error-text'
import { sha256 } from '../../../platform/sha256'
import type { ExecutionRun } from '../../digital-humans/runs/execution-run-repository'
import { type ContentDigest, streamDigestOfFile } from '../../store/file-assets/durable-files'
import { SOURCE_PATH } from '../rows'
import type { Actor, ContentServices } from './content-services'
import { applyOutputFiles, type OutputFile } from './execution-outputs'
import type { FinalFile } from './final-files'
import { isProducedByRun, type TargetChoice } from './output-target'
import { getStoredRevision, select } from './worksets'

/** A final file with the output that holds its bytes, if there is one. */
export interface AdoptedFile extends FinalFile {
  output?: { worksetId: string; outputKey: string }
}

interface PresentedTarget {
  workspaceId: string
  worksetId: string
  revisionId: string
  outputKey: string
  isActive: number
  /** Of a managed file in the head. */
  fileAssetId?: string
}

type HashedFile = OutputFile & { digest: ContentDigest; adopted: AdoptedFile }

/**
 * Brings the files into the session's worksets: those that none declares into one new workset, a changed one into
 * a new revision of its own. All are looked up first, since each commit makes another workset the active one.
 */
export async function adoptFinalFiles(
  services: ContentServices,
  actor: Actor,
  root: ExecutionRun,
  finalFiles: FinalFile[],
): Promise<AdoptedFile[]> {
  const results: AdoptedFile[] = []
  const unmanaged: HashedFile[] = []
  const changed: [HashedFile, PresentedTarget][] = []
  for (const file of finalFiles) {
    const { path, sourcePath } = file
    const target = findPresentedTarget(services, actor, path)
    if (file.refusal && !target) throw new Error(file.refusal)
    const adopted: AdoptedFile = { ...file, output: target }
    results.push(adopted)
    if (!sourcePath) continue
    const hashed = { path, sourcePath, digest: await streamDigestOfFile(sourcePath), adopted }
    if (!target) unmanaged.push(hashed)
    else if (await matchesHead(services, target, hashed)) await restoreHead(services, target, hashed)
    else if (file.isRelative && (await isOlderThanHead(services, target, hashed))) adopted.delivery = 'default'
    else changed.push([hashed, target])
  }

  async function adopt(files: HashedFile[], choice: TargetChoice, baseRevisionId?: string): Promise<void> {
    const parts = files.flatMap(({ path, digest }) => [path, digest.sha256])
    const fingerprint = sha256(`${(baseRevisionId ? [baseRevisionId, ...parts] : parts).join('\0')}\0`)
    const operation = { root, origin: 'script', operationId: `workspace-file:${fingerprint}` } as const
    // No file takes the place of another here: that one may be the next to be presented.
    const outputs = await applyOutputFiles(
      services,
      { ...actor, ...operation, ...choice, mayRename: false },
      async () => files,
    )
    for (const [index, { adopted }] of files.entries()) adopted.output = outputs[index]
  }
  for (const files of apartByLetterCase(unmanaged)) await adopt(files, { forceNewWorkset: true })
  for (const [file, target] of changed) await adopt([file], { explicitWorksetId: target.worksetId }, target.revisionId)
  return results
}

/**
 * The output of the session's worksets that has this path. Among several results of runs, the newest; among others, the
 * active workset's.
 */
function findPresentedTarget(services: ContentServices, actor: Actor, path: string): PresentedTarget | undefined {
  const targets = select<PresentedTarget>(
    services,
    `SELECT ref.workspace_id, ref.workset_id, head_revision_id AS revision_id, output_key, is_active, file_asset_id
     FROM workset_session_refs AS ref JOIN workspace_worksets AS workset ON workset.id = ref.workset_id
     JOIN workset_outputs AS output ON output.workset_id = ref.workset_id
     LEFT JOIN workset_revision_assets AS file
       ON file.revision_id = head_revision_id AND file.role = 'content' AND logical_key = @path
     LEFT JOIN file_assets AS asset ON asset.id = file_asset_id
     WHERE ref.workspace_id = @workspaceId AND session_id = @sessionId AND ${SOURCE_PATH} = @path
     ORDER BY asset.created_at DESC, asset.rowid DESC`,
    { ...actor, path },
  )
  const areResults = targets.every(({ fileAssetId }) => fileAssetId && isProducedByRun(services, { fileAssetId }))
  const target = targets.find(({ isActive }) => areResults || isActive || targets.length === 1)
  if (!target && targets.length > 0) throw new Error(`Final file is ambiguous in this Session: ${path}`)
  return target
}

const headAsset = ({ commit }: ContentServices, target: PresentedTarget, path: string) =>
  commit.getRevisionAssets(target.workspaceId, target.worksetId, target.revisionId).get(path)

async function matchesHead(services: ContentServices, target: PresentedTarget, { path, digest }: HashedFile) {
  const { gitOid } = getStoredRevision(services, target, target.revisionId)
  if (!gitOid) return headAsset(services, target, path)?.sha256 === digest.sha256
  try {
    const stored = await services.revisions.readFile({ ...target, gitOid, path, maxBytes: digest.size })
    return stored?.sha256 === digest.sha256
  } catch (error) {
    if (/exceeds \d+ bytes/.test(errorText(error))) return false
    throw error
  }
}

/** What is delivered comes from the managed copy. One that was lost or damaged gets its bytes back from this file. */
async function restoreHead(services: ContentServices, target: PresentedTarget, { path, sourcePath }: HashedFile) {
  const asset = headAsset(services, target, path)
  if (asset) await services.files.restore(asset.fileAssetId, sourcePath)
}

/** "Report.md" and "report.md" are one file on most disks, so no workset holds both. */
function apartByLetterCase(files: HashedFile[]): HashedFile[][] {
  const groups: HashedFile[][] = []
  for (const file of files) {
    const isSame = (other: HashedFile) => other.path.toLowerCase() === file.path.toLowerCase()
    const group = groups.find(others => !others.some(isSame))
    if (group) group.push(file)
    else groups.push([file])
  }
  return groups
}

/**
 * An app has just made a new "table.xlsx" while yesterday's still lies in the user's folder. The name then means the
 * new one; else the old file would be delivered in its place.
 */
async function isOlderThanHead(services: ContentServices, target: PresentedTarget, { path, sourcePath }: HashedFile) {
  const asset = headAsset(services, target, path)
  if (!asset || !isProducedByRun(services, asset)) return false
  const [origin] = select<{ operationId?: string }>(
    services,
    `SELECT json_extract(input_json, '$.operationId') AS operation_id
     FROM workset_revision_assets AS file JOIN workset_revisions AS revision ON revision.id = file.revision_id
     JOIN execution_runs AS run ON run.id = produced_by_execution_run_id
     WHERE file_asset_id = @fileAssetId ORDER BY revision.created_at, revision.rowid LIMIT 1`,
    asset,
  )
  if (origin?.operationId?.startsWith('workspace-file:')) return false
  return Math.floor((await stat(sourcePath)).ctimeMs) <= Date.parse(services.files.get(asset.fileAssetId).createdAt)
}
