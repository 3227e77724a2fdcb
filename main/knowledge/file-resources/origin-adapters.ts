/*
 * Turns an origin's kind and id into a snapshot of the file as it is now, with scope, revision,
 * name, type, size, state and path. Each adapter asks the owner for its entry, throws if there is
 * none, has the path looked up on disk and then lays its own fields over the result, so the order
 * of the spreads matters. The errors made here name the origin id and not the path. Nothing is
 * kept between calls.
 */
import { stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import type { FileOriginKind } from '../../../common/knowledge/file-resources'
import type { WorkspaceMaterialAsset } from '../../../common/partners/material'
import type { StoredAttachment } from '../../../common/sessions/session-types'
import { shortLogHash } from '../../logging/log-hash'
import { realPathOfOwnFile } from '../../store/path-containment'
import { FileResourceError, type FileResourceScope } from './file-resource'

const UNKNOWN_TYPE = 'application/octet-stream'

/** Who asks for a file. */
export interface FileResourceContext {
  /** The agent workspace, whose index holds the records. */
  workspaceId: string
  sessionId?: string
  /** The partner, who owns materials and knowledge sources. */
  businessWorkspaceCode?: string
}

/** How an origin looks at this moment. */
export interface FileResourceOriginSnapshot {
  scope: FileResourceScope
  revision: string
  displayName: string
  mimeType: string
  sizeBytes: number
  state: 'ready' | 'unavailable'
  /** The real path, as its owner has judged it. It never reaches the model. */
  absolutePath: string
  expiresAt?: string
}

type Found<T> = T | null | undefined | Promise<T | null | undefined>
type ContentFile = Pick<FileResourceOriginSnapshot, 'absolutePath' | 'displayName' | 'mimeType' | 'revision'>

/** The owners of the files. Each answers nothing for an origin that doesn't exist. */
export interface FileResourceOriginResolvers {
  resolveSessionUpload(
    sessionId: string,
    attachmentId: string,
  ): Found<Pick<StoredAttachment, 'id' | 'name' | 'mimeType' | 'storedPath'>>
  resolveMaterial(
    wkpCode: string,
    materialId: string,
  ): Found<Pick<WorkspaceMaterialAsset, 'libraryPath' | 'updatedAt' | 'originalFileName' | 'title' | 'mimeType'>>
  resolveKnowledgeSource?(
    wkpCode: string,
    sourceId: string,
  ): Found<{ source: { updatedAt: string; title: string }; absolutePath: string; mimeType: string }>
  resolveArtifact(workspaceId: string, artifactId: string): Found<ContentFile & { status: string }>
  resolveDerived(
    derivedFileId: string,
    context: FileResourceContext,
  ): Found<ContentFile & { workspaceId: string; sessionId?: string; expiresAt?: string }>
}

export type FileResourceOriginAdapter = (
  id: string,
  context: FileResourceContext,
) => Promise<FileResourceOriginSnapshot>
export type FileResourceOriginAdapters = Partial<Record<FileOriginKind, FileResourceOriginAdapter>>

export function createFileResourceOriginAdapters(owners: FileResourceOriginResolvers): FileResourceOriginAdapters {
  // Offered only if the owners have a resolver for it. Without one the kind is missing from the
  // result, and the gateway answers that it is unsupported rather than not found.
  const knowledgeSourceAdapter: FileResourceOriginAdapter = async (id, context) => {
    const original = await owners.resolveKnowledgeSource?.(partnerOf(context, id), id)
    const { source, absolutePath, mimeType } = original ?? notFound('knowledge source', id)
    const file = await inspectFile(absolutePath, id, source.updatedAt)
    return { ...file, scope: scopeOf(context.workspaceId), displayName: source.title, mimeType }
  }
  return {
    async session_upload(id, { workspaceId, sessionId }) {
      // Without a session the argument itself throws, so the owner isn't asked at all.
      const upload = await owners.resolveSessionUpload(sessionId || outOfScope(id), id)
      const { storedPath, name, mimeType } = upload ?? notFound('session upload', id)
      // An upload comes with no version of its own, so its id is passed for one; the revision then
      // changes only with size and time.
      const file = await inspectOwnFile(storedPath, id, id)
      return { ...file, scope: scopeOf(workspaceId, sessionId), displayName: name, mimeType: mimeType || UNKNOWN_TYPE }
    },

    async material(id, context) {
      const material = (await owners.resolveMaterial(partnerOf(context, id), id)) ?? notFound('material', id)
      return {
        ...(await inspectOwnFile(material.libraryPath, id, material.updatedAt)),
        scope: scopeOf(context.workspaceId),
        displayName: material.originalFileName || material.title,
        mimeType: material.mimeType || UNKNOWN_TYPE,
      }
    },

    ...(owners.resolveKnowledgeSource && { knowledge_source: knowledgeSourceAdapter }),

    async artifact(id, { workspaceId }) {
      const artifact = (await owners.resolveArtifact(workspaceId, id)) ?? notFound('artifact', id)
      const state = artifact.status === 'available' ? 'ready' : 'unavailable'
      // The state follows the spread so that it replaces the ready of inspectFile. The file must
      // exist even for an artifact that isn't available, or the call fails with not found.
      return { ...(await inspectContentFile(artifact, id)), scope: scopeOf(workspaceId), state }
    },

    async derived(id, context) {
      const derived = (await owners.resolveDerived(id, context)) ?? notFound('derived file', id)
      const { workspaceId, sessionId, expiresAt } = derived
      // Compared before the disk is touched. A derived file without a session is open to its whole
      // workspace, one with a session only to that session.
      if (workspaceId !== context.workspaceId || (sessionId && sessionId !== context.sessionId)) outOfScope(id)
      return { ...(await inspectContentFile(derived, id)), scope: scopeOf(workspaceId, sessionId), expiresAt }
    },
  }
}

/**
 * A missing or empty session id gives workspace scope, so session_upload has to rule that out
 * first.
 */
const scopeOf = (workspaceId: string, sessionId?: string): FileResourceScope =>
  sessionId ? { workspaceId, sessionId, visibility: 'session' } : { workspaceId, visibility: 'workspace' }

/**
 * A blank code counts as missing, and the code is passed on trimmed.
 */
const partnerOf = ({ businessWorkspaceCode }: FileResourceContext, id: string): string =>
  businessWorkspaceCode?.trim() || outOfScope(id)

/** The revision changes with the file's size and time, and with what its owner says of its version. */
async function inspectFile(path: string, id: string, version: string) {
  const absolutePath = resolve(path)
  const stats = (await stat(absolutePath).catch(() => undefined)) ?? notFound('file', id)
  // A directory does exist, so it is reported as unavailable rather than not found.
  if (!stats.isFile()) {
    throw new FileResourceError('FILE_RESOURCE_UNAVAILABLE', `File Resource origin is not a file: ${id}`)
  }
  const revision = revisionOf(version, stats.size, stats.mtimeMs)
  return { absolutePath, sizeBytes: stats.size, revision, state: 'ready' as const }
}

/** Commands may write where some of these lie. */
const inspectOwnFile = async (path: string, id: string, version: string) =>
  inspectFile(await realPathOfOwnFile(path).catch(() => notFound('file', id)), id, version)

/**
 * The owner's revision comes last and replaces the hash from inspectFile. For artifacts and
 * derived files it is therefore the owner who decides when the revision changes, not size or time.
 */
const inspectContentFile = async ({ absolutePath, displayName, mimeType, revision }: ContentFile, id: string) => ({
  ...(await inspectFile(absolutePath, id, revision)),
  displayName,
  mimeType,
  revision,
})

/**
 * The zero character keeps the parts apart: without it, a size of 12 with a time of 3 and a size
 * of 1 with a time of 23 would join to the same text.
 */
const revisionOf = (...values: (string | number)[]): string => `rev_${shortLogHash(values.join('\0'))}`

/**
 * Never returns, so it can stand to the right of ?? and leave the value typed as present.
 */
function notFound(what: string, id: string): never {
  throw new FileResourceError('FILE_RESOURCE_NOT_FOUND', `File Resource ${what} not found: ${id}`)
}

function outOfScope(id: string): never {
  throw new FileResourceError('FILE_RESOURCE_SCOPE_DENIED', `File Resource origin is outside the current scope: ${id}`)
}
