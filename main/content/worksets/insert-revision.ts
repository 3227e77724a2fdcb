/*
 * Writes the rows of one commit: the outputs that a workset promises, the revision and, for
 * managed files, the revision's complete file list. For that list insertRevision copies the
 * parent's rows, lets clearPaths take out the changed paths, looks up the new files with
 * storedFiles and inserts them last. Checks can throw after rows have been written, so a
 * surrounding transaction has to take those rows back.
 */
import type { Connection } from '../../store/database-runtime'
import { producedBy } from '../commands/trusted-context'
import type { CommitApplyInput } from '../ports'
import { insertRow, OF_REVISION, OF_WORKSET, selectAll } from '../rows'
import type { AssetChange } from './records'

/** An output is stored once; later commits have to declare it in the same way. */
export function insertDeclaredOutputs(connection: Connection, input: CommitApplyInput): void {
  const { context, worksetId, prepared, createdAt } = input
  const { workspaceId } = context
  // The keys travel as one JSON list in one parameter, so the statement stays the same for any
  // number of outputs. An empty list matches no row.
  const outputKeys = JSON.stringify(prepared.declaredOutputs.map(({ outputKey }) => outputKey))
  const declared = selectAll<Record<string, unknown>>(
    connection,
    `SELECT * FROM workset_outputs WHERE ${OF_WORKSET} AND output_key IN (SELECT value FROM json_each(@outputKeys))`,
    { workspaceId, worksetId, outputKeys },
  )
  const byKey = new Map(declared.map(output => [output.outputKey, output]))
  const added: object[] = []
  for (const output of prepared.declaredOutputs) {
    const { outputKey, mediaIntent, deliveryIntent, deliveryProfile, basePolicyFingerprint } = output
    // The manifest is compared as text, so the same entries in another key order count as a
    // conflict.
    const basePolicyManifest = JSON.stringify(output.basePolicyManifest)
    const rules = { mediaIntent, deliveryIntent, deliveryProfile, basePolicyManifest, basePolicyFingerprint }
    const stored = byKey.get(outputKey)
    if (!stored) {
      const place = { id: `${worksetId}:output:${outputKey}`, workspaceId, worksetId, outputKey }
      added.push({ ...place, ...rules, specificationVersion: 1, createdAt, updatedAt: createdAt })
    } else if (Object.entries(rules).some(([name, value]) => stored[name] !== value)) {
      throw new Error(`Declared output conflicts with its host-owned specification: ${outputKey}`)
    }
  }
  // Nothing is inserted until the loop has passed every output, so a conflict leaves this table
  // untouched.
  insertRow(connection, 'workset_outputs', ...added)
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

  // The copied rows get ids ending in :asset:carry:000001 and so on, which can't meet the :asset:0
  // form of the new files below. A first revision has a null expectedHead; SQL equality with null
  // matches nothing, so it starts with an empty list.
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
  // This has to follow the copy and precede the insert, or the carried file and its replacement
  // would both stand at one path. A delete is finished here.
  clearPaths(connection, revision, prepared.assetChanges)
  // The position counts deletes too: create, delete, create gives ids ending in :asset:0 and
  // :asset:2.
  const writes = prepared.assetChanges.flatMap((change, position) =>
    change.kind === 'delete' ? [] : [{ ...change, position }],
  )
  const files = storedFiles(connection, writes)
  const assets = writes.map(({ position, targetPath, asset }) => {
    const file = files.get(asset.fileAssetId)
    // A file without a row or without a stored hash fails the first comparison, since undefined
    // equals no hash.
    if (file?.sha256 !== asset.sha256 || (file.status !== 'available' && file.status !== 'external')) {
      throw new Error(`FileAsset revision source is unavailable: ${targetPath}`)
    }
    return {
      id: `${revisionId}:asset:${position}`,
      ...revision,
      role: 'content',
      logicalKey: targetPath,
      fileAssetId: file.id,
      sha256: file.sha256,
      size: file.size ?? 0,
      mediaType: file.mimeType ?? asset.mediaType,
      createdAt,
    }
  })
  insertRow(connection, 'workset_revision_assets', ...assets)
}

interface StoredFile {
  id: string
  status: string
  sha256?: string
  size?: number
  mimeType?: string
}

/**
 * An id without a row is simply absent from the map, and the caller has to notice.
 */
function storedFiles(connection: Connection, writes: { asset: { fileAssetId: string } }[]): Map<string, StoredFile> {
  const files = selectAll<StoredFile>(
    connection,
    `SELECT id, status, sha256, size, mime_type FROM file_assets WHERE id IN (SELECT value FROM json_each(@ids))`,
    { ids: JSON.stringify(writes.map(({ asset }) => asset.fileAssetId)) },
  )
  return new Map(files.map(file => [file.id, file]))
}

/** Takes out the files at the paths of the changes. Each has to be the one that its change expects. */
function clearPaths(connection: Connection, revision: object, changes: AssetChange[]): void {
  // The revision passed in is the new one, so the parent keeps its rows. RETURNING hands over the
  // hashes that the checks need after the rows are gone.
  const removed = selectAll<{ logicalKey: string; sha256: string }>(
    connection,
    `DELETE FROM workset_revision_assets WHERE ${OF_REVISION} AND role = 'content'
       AND logical_key IN (SELECT value FROM json_each(@paths))
     RETURNING logical_key, sha256`,
    { ...revision, paths: JSON.stringify(changes.map(({ targetPath }) => targetPath)) },
  )
  const hashes = new Map(removed.map(({ logicalKey, sha256 }) => [logicalKey, sha256]))
  // With h1 carried at a path, a create fails, a replace or delete expecting h1 passes, and one
  // expecting h2 or no hash at all fails.
  for (const change of changes) {
    const { targetPath } = change
    const sha256 = hashes.get(targetPath)
    if (change.kind === 'create') {
      if (sha256) throw new Error(`FileAsset revision path already exists: ${targetPath}`)
    } else if (!sha256 || sha256 !== change.expectedContentSha256) {
      throw new Error(`FileAsset revision precondition failed: ${targetPath}`)
    }
  }
}
