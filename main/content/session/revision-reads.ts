/*
 * Reads single files out of a stored revision and compares two revisions of one workset. The
 * stored revision is looked up first, and its `gitOid` decides the route. With one, the revision
 * service reads or diffs. Without one, the revision's asset rows serve as the listing and the
 * managed files hold the bytes. Text or base64 is chosen only after the bytes have come back, so
 * both routes share that choice.
 */
import type { RevisionDiff, RevisionDiffFile, RevisionDiffLimits } from '../../../common/content/revision-diff'
import type { SourceContent } from '../../../common/content/worksets'
import { decodeForReaders } from '../../knowledge/file-resources/text-decoding'
import type { OfWorkset } from '../ports'
import { type RevisionAssetRef, UNKNOWN_MEDIA_TYPE } from '../worksets/records'
import type { ContentServices } from './content-services'
import { clamp } from './history'
import { getStoredRevision } from './worksets'

export const MAX_SOURCE_BYTES = 256 * 1024

export interface SourceQuery extends OfWorkset {
  revisionId: string
  path: string
  maxBytes?: number
}

export interface DiffQuery extends OfWorkset {
  fromRevisionId?: string
  toRevisionId: string
  limits?: RevisionDiffLimits
}

/** A larger file is refused by its stored size, before a byte is read. */
export async function readSourceBytes(services: ContentServices, query: SourceQuery) {
  const { workspaceId, worksetId, revisionId, path } = query
  const maxBytes = clamp(query.maxBytes ?? 64 * 1024, MAX_SOURCE_BYTES)
  // Throws for an unknown revision, so the "path not found" errors below are about the path alone.
  const { gitOid } = getStoredRevision(services, query, revisionId)
  if (gitOid) {
    const file = await services.revisions.readFile({ workspaceId, worksetId, gitOid, path, maxBytes })
    if (!file) throw new Error('Source path not found in this Revision')
    return file
  }
  const asset = services.commit.getRevisionAssets(workspaceId, worksetId, revisionId).get(path)
  if (!asset) throw new Error('Imported source path not found in this Revision')
  // The limit itself still passes: at a limit of 65,536 bytes a file of that size is read and one
  // of 65,537 is refused.
  if (asset.size > maxBytes) throw new Error(`Workspace content read exceeds ${maxBytes} bytes`)
  return { bytes: services.files.read(asset.fileAssetId), sha256: asset.sha256 }
}

export async function readSource(services: ContentServices, query: SourceQuery): Promise<SourceContent> {
  const { bytes, sha256 } = await readSourceBytes(services, query)
  const buffer = Buffer.from(bytes)
  const text = decodeForReaders(buffer)
  // A NUL character in the decoded text marks the content as binary. Base64 then carries the
  // original bytes, not the decoded string, so nothing is lost in decoding.
  if (text.includes('\0')) return { path: query.path, sha256, encoding: 'base64', content: buffer.toString('base64') }
  return { path: query.path, sha256, encoding: 'utf8', content: text }
}

export async function diffRevisions(services: ContentServices, query: DiffQuery): Promise<RevisionDiff> {
  const { workspaceId, worksetId, fromRevisionId = null, toRevisionId, limits } = query
  // `fromGitOid` is null in two cases: no earlier revision was named, or the named one has none
  // stored. `fromRevisionId` goes along to the service and keeps the two apart.
  const fromGitOid = fromRevisionId === null ? null : getStoredRevision(services, query, fromRevisionId).gitOid
  const toGitOid = getStoredRevision(services, query, toRevisionId).gitOid
  const revisions = { worksetId, fromRevisionId, toRevisionId }
  if (toGitOid) return services.revisions.diff({ workspaceId, ...revisions, fromGitOid, toGitOid, limits })

  // Managed files are compared by their stored hashes alone.
  const filesOf = (id: string) => services.commit.getRevisionAssets(workspaceId, worksetId, id)
  // With no earlier revision the empty map makes each file of the newer one count as added.
  const before = fromRevisionId === null ? new Map<string, RevisionAssetRef>() : filesOf(fromRevisionId)
  const after = filesOf(toRevisionId)
  // The union keeps paths that exist on one side only. With a=h1, b=h2 before and b=h3, c=h4
  // after, it gives a, b, c: deleted, modified, added. A path with equal hashes drops out in the
  // filter.
  const paths = [...new Set([...before.keys(), ...after.keys()])]
    .filter(path => (!limits?.path || path === limits.path) && before.get(path)?.sha256 !== after.get(path)?.sha256)
    .sort()
  const maxFiles = clamp(limits?.maxFiles ?? 64, 128)
  // Only the list is cut. With 130 changed paths and a limit of 64, `files` has 64 entries,
  // `filesChanged` is still 130 and `truncated` is true.
  const files = paths.slice(0, maxFiles).map(path => changedFile(path, before.get(path), after.get(path)))
  const truncated = paths.length > maxFiles
  return { ...revisions, filesChanged: paths.length, additions: 0, deletions: 0, truncated, files }
}

/**
 * Expects at least one side to be present, since a path with neither would come out as 'deleted'.
 * A missing side adds no size or hash fields at all, and the media type is the newer side's where
 * there is one.
 */
const changedFile = (path: string, before?: RevisionAssetRef, after?: RevisionAssetRef): RevisionDiffFile => ({
  path,
  status: before && after ? 'modified' : after ? 'added' : 'deleted',
  kind: 'binary',
  binaryChange: {
    mediaType: (after ?? before)?.mediaType ?? UNKNOWN_MEDIA_TYPE,
    ...(before && { beforeBytes: before.size, beforeHash: before.sha256 }),
    ...(after && { afterBytes: after.size, afterHash: after.sha256 }),
  },
})
