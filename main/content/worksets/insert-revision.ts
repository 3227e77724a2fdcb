import type { Connection } from '../../store/database-runtime'
import { findAssetRow } from '../../store/file-assets/asset-rows'
import { producedBy } from '../commands/trusted-context'
import type { CommitApplyInput } from '../ports'
import { insertRow, OF_REVISION, OF_WORKSET, selectOne } from '../rows'
import type { AssetChange } from './records'

/** An output is stored once; later commits have to declare it in the same way. */
export function insertDeclaredOutputs(connection: Connection, input: CommitApplyInput): void {
  const { context, worksetId, prepared, createdAt } = input
  for (const output of prepared.declaredOutputs) {
    const { outputKey, mediaIntent, deliveryIntent, deliveryProfile, basePolicyFingerprint } = output
    const place = { workspaceId: context.workspaceId, worksetId, outputKey }
    const basePolicyManifest = JSON.stringify(output.basePolicyManifest)
    const rules = { mediaIntent, deliveryIntent, deliveryProfile, basePolicyManifest, basePolicyFingerprint }
    const stored = selectOne<Record<string, unknown>>(
      connection,
      `SELECT * FROM workset_outputs WHERE ${OF_WORKSET} AND output_key = @outputKey`,
      place,
    )
    if (!stored) {
      const row = { id: `${worksetId}:output:${outputKey}`, ...place, ...rules, specificationVersion: 1 }
      insertRow(connection, 'workset_outputs', { ...row, createdAt, updatedAt: createdAt })
    } else if (Object.entries(rules).some(([name, value]) => stored[name] !== value)) {
      throw new Error(`Declared output conflicts with its host-owned specification: ${outputKey}`)
    }
  }
}

/** A revision of managed files lists them all: its parent's files, then its own changes. */
export function insertRevision(connection: Connection, input: CommitApplyInput): void {
  const { context, worksetId, revisionId, expectedHead, prepared, createdAt } = input
  const { workspaceId } = context
  insertRow(connection, 'workset_revisions', {
    id: revisionId,
    workspaceId,
    worksetId,
    parentRevisionId: expectedHead,
    revisionKind: prepared.kind,
    gitOid: prepared.kind === 'editable' ? prepared.gitOid : null,
    contentFingerprint: prepared.contentFingerprint,
    inputManifestFingerprint: prepared.inputManifestFingerprint,
    ...producedBy(context),
    createdAt,
  })
  if (prepared.kind === 'editable') return

  const revision = { workspaceId, worksetId, revisionId }
  connection
    .prepare(
      `INSERT INTO workset_revision_assets (
         id, workspace_id, workset_id, revision_id, role, logical_key, file_asset_id, sha256, size, media_type, created_at
       )
       SELECT @revisionId || printf(':asset:carry:%06d', row_number() OVER (ORDER BY role, logical_key)),
         workspace_id, workset_id, @revisionId, role, logical_key, file_asset_id, sha256, size, media_type, @time
       FROM workset_revision_assets WHERE ${OF_WORKSET} AND revision_id = @expectedHead`,
    )
    .run({ ...revision, expectedHead, time: Date.parse(createdAt) })
  for (const [position, change] of prepared.assetChanges.entries()) {
    clearPath(connection, revision, change)
    if (change.kind === 'delete') continue
    const file = findAssetRow(connection, change.asset.fileAssetId)
    if (file?.sha256 !== change.asset.sha256 || (file.status !== 'available' && file.status !== 'external')) {
      throw new Error(`FileAsset revision source is unavailable: ${change.targetPath}`)
    }
    insertRow(connection, 'workset_revision_assets', {
      id: `${revisionId}:asset:${position}`,
      ...revision,
      role: 'content',
      logicalKey: change.targetPath,
      fileAssetId: file.id,
      sha256: file.sha256,
      size: file.size ?? 0,
      mediaType: file.mime_type ?? change.asset.mediaType,
      createdAt,
    })
  }
}

/** Takes out the file at the change's path, which has to be the one that the change expects. */
function clearPath(connection: Connection, revision: object, change: AssetChange): void {
  const { targetPath } = change
  const removed = selectOne<{ sha256: string }>(
    connection,
    `DELETE FROM workset_revision_assets WHERE ${OF_REVISION} AND role = 'content' AND logical_key = @targetPath
     RETURNING sha256`,
    { ...revision, targetPath },
  )
  if (change.kind === 'create') {
    if (removed) throw new Error(`FileAsset revision path already exists: ${targetPath}`)
  } else if (!removed || removed.sha256 !== change.expectedContentSha256) {
    throw new Error(`FileAsset revision precondition failed: ${targetPath}`)
  }
}
