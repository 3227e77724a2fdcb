/*
 * Turns a reference to workspace content into bytes, text or a path that can be opened. Source
 * references name a path in a revision; the others, candidates and deliveries, go through
 * findContentFile, which settles on one absolute path. For a delivery that may be the user's own
 * file or the managed copy, so reading and resolving first compare it with the managed path. If
 * the two are equal, the recorded size and digest are used; otherwise the file on disk is
 * measured, since the user may have edited it.
 */
import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import type { WorkspaceContentFileReference, WorkspaceContentRead } from '../../../common/content/file-reference'
import { typeAmong } from '../../../common/file-kinds'
import { MAX_PREVIEW_BYTES, MAX_TEXT_PREVIEW_BYTES, MIB } from '../../../common/limits'
import { decodeForReaders } from '../../knowledge/file-resources/text-decoding'
import { streamDigestOfFile } from '../../store/file-assets/durable-files'
import type { FileAsset } from '../../store/file-assets/file-asset-service'
import { readJudgedFile, realPathOfOwnFile } from '../../store/path-containment'
import { requireText } from '../../store/stored-values'
import type { Artifact } from '../publication/records'
import { OF_WORKSET, SOURCE_PATH } from '../rows'
import { UNKNOWN_MEDIA_TYPE } from '../worksets/records'
import type { ContentServices } from './content-services'
import { noticeLostFile } from './deliveries'
import { outputDisplayName } from './file-names'
import { isPathInside } from './final-files'
import { MAX_SOURCE_BYTES, readSourceBytes } from './revision-reads'
import { requireWorkset, select } from './worksets'

export type SourceReference = Extract<WorkspaceContentFileReference, { kind: 'source' }>
export type StoredFileReference = Exclude<WorkspaceContentFileReference, SourceReference>

export interface FoundContentFile {
  fileAssetId: string
  /** Of a delivery, the file that the user has; the safe copy once that is gone. */
  absolutePath: string
  displayName: string
  mimeType: string
  /**
   * Of a delivery, the time of its artifact; of a candidate, that of its managed file.
   */
  createdAt: string
  /** The user's file is no longer where it was delivered, so what the user has since written is not in this one. */
  isMoved?: boolean
}

export interface ResolvedContentFile extends FoundContentFile {
  /**
   * In bytes: taken from the record for the managed copy, counted on disk for the user's file.
   */
  size: number
  /** The SHA-256 of the content. */
  revision: string
}

export interface ContentFileQuery {
  workspaceId: string
  reference: WorkspaceContentFileReference
  mode: WorkspaceContentRead['mode']
}

const sourceMimeType = typeAmong('json html htm md mdx csv svg xml', 'text/plain')

/**
 * Size limits are checked before a stored file is loaded, so one that is too large is never read
 * into memory.
 */
export async function readContentFile(services: ContentServices, query: ContentFileQuery) {
  const { workspaceId, reference, mode } = query
  if (reference.kind === 'source') {
    // Sources have a limit of their own; the preview limits further down do not apply to them.
    const { bytes } = await readSourceBytes(services, { ...reference, workspaceId, maxBytes: MAX_SOURCE_BYTES })
    return inMode(mode, bytes, sourceMimeType(reference.path), 'Workspace source is not readable as text')
  }
  const found = findContentFile(services, workspaceId, reference)
  const { absolutePath, fileAssetId, mimeType } = found
  const stored = services.files.get(fileAssetId)
  // The managed copy has its size on record. The user's file can have grown since the delivery, so
  // the disk is asked.
  const isStored = absolutePath === stored.absolutePath
  const { size } = isStored ? stored : await stat(absolutePath)
  // Only text has this limit; binary and data-url reads are held to the general one below.
  if (mode === 'text' && size > MAX_TEXT_PREVIEW_BYTES) {
    throw new Error(`Workspace content text preview exceeds ${MAX_TEXT_PREVIEW_BYTES / MIB} MiB`)
  }
  if (size > MAX_PREVIEW_BYTES) throw new Error(`Workspace content preview exceeds ${MAX_PREVIEW_BYTES / MIB} MiB`)
  try {
    const bytes = isStored ? services.files.read(fileAssetId) : await readJudgedFile(absolutePath)
    const content = inMode(mode, bytes, mimeType, 'Workspace content file is not readable as text')
    return found.isMoved ? { ...content, notice: movedNotice(found) } : content
  } catch (error) {
    // inMode runs inside the try as well, so a delivery whose text turns out to hold a NUL also
    // comes here. The artifact is fetched again because the found file does not carry it.
    if (reference.kind === 'delivery') await noticeLostFile(services, requireArtifact(services, workspaceId, reference))
    throw error
  }
}

/** Whoever has renamed a folder and worked on there would take the old copy for the own file. */
export const movedNotice = ({ displayName }: Pick<FoundContentFile, 'displayName'>): string =>
  `“${displayName}”已不在交付时的位置，这是交付时保留的副本`

function inMode(mode: ContentFileQuery['mode'], bytes: Uint8Array, type: string, noText: string): WorkspaceContentRead {
  if (mode === 'binary') return { mode, bytes }
  // A view on the same memory, not a copy. Offset and length are needed because the bytes may be a
  // slice of a larger buffer: 5 bytes at offset 16 would otherwise become the whole of it.
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
  // The bytes of "abc" as text/plain give "data:text/plain;base64,YWJj".
  if (mode === 'data-url') return { mode, dataUrl: `data:${type};base64,${buffer.toString('base64')}` }
  const text = decodeForReaders(buffer)
  // A NUL marks content that is no text. The decoded text is searched, not the raw bytes, since
  // UTF-16 has zero bytes in plain Latin letters too.
  if (text.includes('\0')) throw new Error(noText)
  return { mode, text }
}

/** For whoever needs the file's exact state too. The path is the real one. */
export async function resolveContentFile(
  services: ContentServices,
  workspaceId: string,
  reference: StoredFileReference,
): Promise<ResolvedContentFile> {
  const found = findContentFile(services, workspaceId, reference)
  const stored = services.files.get(found.fileAssetId)
  const isStored = found.absolutePath === stored.absolutePath
  // Only the managed path still has to be made real here; the one of the user's file is passed on
  // as userFiles.find gave it.
  const absolutePath = isStored ? await realPathOfOwnFile(found.absolutePath) : found.absolutePath
  // One pass over the user's file gives both values, so size and revision describe the same
  // reading of it.
  const { size, sha256: revision } = isStored ? stored : await streamDigestOfFile(absolutePath)
  return { ...found, absolutePath, size, revision }
}

export function findContentFile(
  services: ContentServices,
  workspaceId: string,
  reference: StoredFileReference,
): FoundContentFile {
  // From here on the reference is a delivery, which names an artifact.
  if (reference.kind === 'candidate') return findCandidate(services, workspaceId, reference.derivedFileId)
  const artifact = requireArtifact(services, workspaceId, reference)
  const { status, createdAt } = artifact
  // The output may have no row any more. The display name then comes from the managed file's
  // relative path alone.
  const [output] = select<{ sourcePath?: string }>(
    services,
    `SELECT ${SOURCE_PATH} AS source_path FROM workset_outputs WHERE ${OF_WORKSET} AND output_key = @outputKey`,
    artifact,
  )
  const stored = describe(services.files.get(artifact.fileAssetId), output?.sourcePath)
  // A failed delivery is not looked for in the user's folder; it ends at the "not available" error
  // below.
  const usersFile = status === 'failed' ? undefined : services.userFiles.find(artifact)
  // This comes before the checks of the status, so a pending delivery whose file is already found
  // opens without waiting.
  if (usersFile) return { ...stored, absolutePath: usersFile, createdAt }
  if (status === 'pending') throw new Error(`“${stored.displayName}”还在写入，请稍后再打开`)
  if (status !== 'available') throw new Error('Artifact is not available')
  // Only the managed copy is left. It counts as moved if a delivery path was recorded; a delivery
  // that never had one has nothing to be missing from.
  return { ...stored, createdAt, isMoved: artifact.deliveryPath !== undefined }
}

function requireArtifact({ artifacts }: ContentServices, workspaceId: string, of: { artifactId: string }): Artifact {
  const artifact = artifacts.get(workspaceId, of.artifactId)
  if (!artifact) throw new Error('Artifact not found in this Workspace')
  return artifact
}

/**
 * The join needs the output's row too, so a derived file whose output is gone counts as not found.
 */
function findCandidate(services: ContentServices, workspaceId: string, id: string): FoundContentFile {
  const [candidate] = select<{ fileAssetId: string; sourcePath?: string }>(
    services,
    `SELECT file_asset_id, ${SOURCE_PATH} AS source_path
     FROM derived_files JOIN workset_outputs USING (workspace_id, workset_id, output_key)
     WHERE workspace_id = @workspaceId AND derived_files.id = @id`,
    { workspaceId, id: requireText('derivedFileId', id) },
  )
  if (!candidate) throw new Error('Preview candidate not found in this Workspace')
  const file = services.files.get(candidate.fileAssetId)
  if (file.status !== 'available') throw new Error('Preview candidate is not available')
  const found = describe(file, candidate.sourcePath)
  // The caller gets a path and no bytes, so a record whose file has vanished is refused here and
  // not when it is opened.
  if (!existsSync(found.absolutePath)) throw new Error(`Workspace output file is missing: ${found.displayName}`)
  return found
}

const describe = (
  { id, relativePath, absolutePath, mimeType, createdAt }: FileAsset,
  sourcePath?: string,
): FoundContentFile => ({
  fileAssetId: id,
  absolutePath,
  displayName: outputDisplayName(sourcePath, relativePath),
  mimeType: mimeType ?? UNKNOWN_MEDIA_TYPE,
  createdAt,
})

/** Where a declared file of the head lies in the partner's folder. Whether it is there, its opener finds out. */
export function resolveSourceProjection(services: ContentServices, workspaceId: string, reference: SourceReference) {
  const source = { ...reference, workspaceId }
  const root = services.userFiles.rootFolder(workspaceId)
  const declared = select(
    services,
    `SELECT id FROM workset_outputs WHERE ${OF_WORKSET} AND ${SOURCE_PATH} = @path`,
    source,
  )
  if (!root || declared.length === 0) throw new Error('Workspace source output was not found')
  // The folder stands for the head alone. With the head at revision 3, a reference to revision 2
  // would open content other than the one that was asked for.
  if (requireWorkset(services, source).headRevisionId !== reference.revisionId) {
    throw new Error('历史工作版本只能预览，不能作为当前文件打开')
  }
  // resolve folds ".." and lets an absolute path replace the root, so the result is checked, not
  // the input: under /data/w1, "../x" becomes /data/x and is refused, and "." becomes the root
  // itself, which is no file.
  const absolutePath = resolve(root, reference.path)
  if (absolutePath === root || !isPathInside(root, absolutePath))
    throw new Error('Execution output path escapes staging')
  return { absolutePath, displayName: basename(absolutePath) }
}
