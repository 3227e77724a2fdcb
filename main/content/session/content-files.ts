import { statSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import type { WorkspaceContentFileReference, WorkspaceContentRead } from '../../../common/content/file-reference'
import { decodeForReaders } from '../../knowledge/file-resources/text-decoding'
import type { FileAsset } from '../../store/file-assets/file-asset-service'
import { requireText } from '../../store/stored-values'
import { mediaTypeBy } from '../policy/media-types'
import type { Artifact } from '../publication/records'
import { OF_WORKSET, SOURCE_PATH } from '../rows'
import { UNKNOWN_MEDIA_TYPE } from '../worksets/records'
import type { ContentServices } from './content-services'
import { noticeLostFile } from './deliveries'
import { outputDisplayName } from './file-names'
import { isPathInside } from './final-files'
import { MAX_SOURCE_BYTES, readSourceBytes } from './revision-reads'
import { resolveUserVisibleWorkspaceDirectory, workspaceRootFolder } from './user-folder'
import { requireWorkset, select } from './worksets'

export type SourceReference = Extract<WorkspaceContentFileReference, { kind: 'source' }>
export type StoredFileReference = Exclude<WorkspaceContentFileReference, SourceReference>

export interface ResolvedContentFile {
  fileAssetId: string
  /** The user's copy while it has the stored size, else the managed file. */
  absolutePath: string
  displayName: string
  mimeType: string
  size: number
  /** The SHA-256 of the content. */
  revision: string
  createdAt: string
}

export interface ContentFileQuery {
  workspaceId: string
  reference: WorkspaceContentFileReference
  mode: WorkspaceContentRead['mode']
}

const MIB = 1024 * 1024

const sourceMimeType = mediaTypeBy(
  {
    json: 'application/json',
    html: 'text/html',
    htm: 'text/html',
    md: 'text/markdown',
    mdx: 'text/markdown',
    csv: 'text/csv',
    svg: 'image/svg+xml',
    xml: 'application/xml',
  },
  'text/plain',
)

/** Always the stored bytes, whatever has become of the user's copy. */
export async function readContentFile(services: ContentServices, query: ContentFileQuery) {
  const { workspaceId, reference, mode } = query
  if (reference.kind === 'source') {
    const { bytes } = await readSourceBytes(services, { ...reference, workspaceId, maxBytes: MAX_SOURCE_BYTES })
    return inMode(mode, bytes, sourceMimeType(reference.path), 'Workspace source is not readable as text')
  }
  const { size, fileAssetId, mimeType } = resolveContentFile(services, workspaceId, reference)
  if (mode === 'text' && size > 2 * MIB) throw new Error('Workspace content text preview exceeds 2 MiB')
  if (size > 32 * MIB) throw new Error('Workspace content preview exceeds 32 MiB')
  try {
    return inMode(mode, services.files.read(fileAssetId), mimeType, 'Workspace content file is not readable as text')
  } catch (error) {
    if (reference.kind === 'delivery') noticeLostFile(services, requireArtifact(services, workspaceId, reference))
    throw error
  }
}

function inMode(mode: ContentFileQuery['mode'], bytes: Uint8Array, type: string, noText: string): WorkspaceContentRead {
  if (mode === 'binary') return { mode, bytes }
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
  if (mode === 'data-url') return { mode, dataUrl: `data:${type};base64,${buffer.toString('base64')}` }
  const text = decodeForReaders(buffer)
  if (text.includes('\0')) throw new Error(noText)
  return { mode, text }
}

export function resolveContentFile(
  services: ContentServices,
  workspaceId: string,
  reference: StoredFileReference,
): ResolvedContentFile {
  if (reference.kind === 'candidate') return resolveCandidate(services, workspaceId, reference.derivedFileId)
  const artifact = requireArtifact(services, workspaceId, reference)
  if (artifact.status !== 'available') throw new Error('Artifact is not available')
  const [output] = select<{ sourcePath?: string }>(
    services,
    `SELECT ${SOURCE_PATH} AS source_path FROM workset_outputs WHERE ${OF_WORKSET} AND output_key = @outputKey`,
    artifact,
  )
  const file = services.files.get(artifact.fileAssetId)
  return { ...locate(services, file, { ...artifact, ...output }), createdAt: artifact.createdAt }
}

function requireArtifact({ artifacts }: ContentServices, workspaceId: string, of: { artifactId: string }): Artifact {
  const artifact = artifacts.get(workspaceId, of.artifactId)
  if (!artifact) throw new Error('Artifact not found in this Workspace')
  return artifact
}

function resolveCandidate(services: ContentServices, workspaceId: string, id: string): ResolvedContentFile {
  const [candidate] = select<{ workspaceId: string; fileAssetId: string; sourcePath?: string }>(
    services,
    `SELECT workspace_id, file_asset_id, ${SOURCE_PATH} AS source_path
     FROM derived_files JOIN workset_outputs USING (workspace_id, workset_id, output_key)
     WHERE workspace_id = @workspaceId AND derived_files.id = @id`,
    { workspaceId, id: requireText('derivedFileId', id) },
  )
  if (!candidate) throw new Error('Preview candidate not found in this Workspace')
  const file = services.files.get(candidate.fileAssetId)
  if (file.status !== 'available') throw new Error('Preview candidate is not available')
  const resolved = locate(services, file, candidate)
  if (sizeOfFile(resolved.absolutePath) === undefined) {
    throw new Error(`Workspace output file is missing: ${resolved.displayName}`)
  }
  return resolved
}

function locate(
  services: ContentServices,
  { id, relativePath, absolutePath, mimeType, size, sha256, createdAt }: FileAsset,
  { workspaceId, sourcePath, deliveryPath }: { workspaceId: string; sourcePath?: string; deliveryPath?: string },
): ResolvedContentFile {
  const displayName = outputDisplayName(sourcePath, relativePath)
  const folder = resolveUserVisibleWorkspaceDirectory(services, workspaceId)
  const copy = [deliveryPath, folder && join(folder, displayName)].find(path => path && sizeOfFile(path) === size)
  return {
    fileAssetId: id,
    absolutePath: copy ?? absolutePath,
    displayName,
    mimeType: mimeType ?? UNKNOWN_MEDIA_TYPE,
    size,
    revision: sha256,
    createdAt,
  }
}

function sizeOfFile(path: string): number | undefined {
  try {
    const entry = statSync(path)
    return entry.isFile() ? entry.size : undefined
  } catch {
    return undefined
  }
}

/** Where a declared file of the head lies in the partner's folder. Whether it is there, its opener finds out. */
export function resolveSourceProjection(services: ContentServices, workspaceId: string, reference: SourceReference) {
  const source = { ...reference, workspaceId }
  const root = workspaceRootFolder(services, workspaceId)
  const declared = select(
    services,
    `SELECT id FROM workset_outputs WHERE ${OF_WORKSET} AND ${SOURCE_PATH} = @path`,
    source,
  )
  if (!root || declared.length === 0) throw new Error('Workspace source output was not found')
  if (requireWorkset(services, source).headRevisionId !== reference.revisionId) {
    throw new Error('历史工作版本只能预览，不能作为当前文件打开')
  }
  const absolutePath = resolve(root, reference.path)
  if (absolutePath === root || !isPathInside(root, absolutePath))
    throw new Error('Execution output path escapes staging')
  return { absolutePath, displayName: basename(absolutePath) }
}
