/*
 * Brings a local file into a session in two steps. Inspecting checks the path and keeps the source
 * path with a descriptor in memory, under a new upload id; storing takes that id, copies the file
 * into the session's assets and registers the copy with the workspace's content. The entry stays
 * until registration has succeeded and remembers a finished copy, so a repeated try registers the
 * same asset. The descriptor given out doesn't contain the source path.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, realpath } from 'node:fs/promises'
import type { Workspace } from '../../../common/config/stored-config'
import type { Session, StoredAttachment, UploadDescriptor } from '../../../common/sessions/session-types'
import { inspectUploadFile, normalizeAttachmentPathCandidate } from '../../config/files/attachment-types'
import {
  getAllowedDirs,
  isStrangeNetworkPath,
  sanitizeFileName,
  validateFilePath,
} from '../../config/files/path-access'
import { resolveAgentSessionFolders, resolveRuntimeWorkspaceId } from '../../config/sessions/agent-session-folders'
import { validateSessionId } from '../../config/sessions/session-id'
import { nativeImageProcessor } from '../../desktop/images'
import { shortLogHash } from '../../logging/log-hash'
import { traceOperation } from '../../logging/operation-trace'
import { log } from '../../logging/product-log'
import { makeReadOnly } from '../../store/file-assets/durable-files'
import type { FileAsset, FileAssetService } from '../../store/file-assets/file-asset-service'
import { fitFileName } from '../../store/fit-file-name'
import {
  consumeDialogSelectionGrant,
  type FileSelectionGrant,
  getDialogSelectionGrant,
  getExplicitFileSelectionAllowedDirs,
  hasDialogSelectionGrant,
} from './selection-grants'

const THUMBNAIL_SIZE = { width: 200, height: 200 }

/** Where attachments become a part of the workspace's content. */
export interface ContentUploads {
  /** The same upload id a second time changes nothing. */
  registerUpload(upload: {
    principalId: string
    workspaceId: string
    sessionId: string
    uploadId: string
    fileAssetId: string
    fileAssetSha256: string
    fileName: string
  }): unknown
}

export interface AttachmentServices {
  sessions: { getSession(sessionId: string): Promise<Session | null>; getWorkspaces(): Workspace[] }
  fileAssets: Pick<FileAssetService, 'importSessionContent' | 'writeSessionContent' | 'delete'>
  workspaceContent: ContentUploads
  getPrincipalId(): string
}

interface PendingUpload {
  sourcePath: string
  descriptor: UploadDescriptor
  /** Once the file has been copied, a further try only registers it. */
  finalized?: { attachment: StoredAttachment; fileAssetId: string; fileAssetSha256: string }
}

/** Files on their way into a message: looked at, and waiting until the message is sent. */
export class AttachmentUploads {
  /**
   * Keyed by the descriptor's id. The entries live only in this instance, so after a restart a
   * file has to be inspected again.
   */
  private readonly pendingUploads = new Map<string, PendingUpload>()

  constructor(private readonly services: AttachmentServices) {}

  /** Null for a file that can't be attached. */
  async inspectSelectedUploadFile(givenPath: string, isExplicitSelection: boolean): Promise<UploadDescriptor | null> {
    const path = givenPath.trim()
    // The grant lookup compares text only. It has to, because the next line must decide on a
    // network path before the disk is asked about it.
    const isSelected = isExplicitSelection || hasDialogSelectionGrant(path)
    if (!isSelected && isStrangeNetworkPath(path, getAllowedDirs(this.services.sessions))) return null
    const requestedPath = normalizeAttachmentPathCandidate(path)
    // This lookup resolves links and so touches the disk. It uses the normalized path, the same
    // one that is validated below.
    const grant = await getDialogSelectionGrant(requestedPath)
    try {
      const sourcePath = await this.validate(requestedPath, grant, isExplicitSelection)
      const file = inspectUploadFile(sourcePath)
      if (!file) return null
      const { type, name, mimeType, size } = file
      const thumbnailBase64 = type === 'image' ? await makeThumbnail(sourcePath) : undefined
      // The thumbnail key is left out altogether when there is none, rather than being set to
      // undefined.
      const descriptor = { id: randomUUID(), type, name, mimeType, size, ...(thumbnailBase64 && { thumbnailBase64 }) }
      this.pendingUploads.set(descriptor.id, { sourcePath, descriptor })
      traceOperation('file', 'inspect.ok', { uploadId: descriptor.id, sourcePath, type, size })
      return descriptor
    } catch (error) {
      log.error('inspectUploadFile error:', messageOf(error))
      return null
    } finally {
      // Runs on refusal and failure too: one look uses up the grant, whatever came of it. A return
      // before the lookup above leaves it in place.
      if (grant) consumeDialogSelectionGrant(grant)
    }
  }

  async storeAttachment(sessionId: string, uploadId: string): Promise<StoredAttachment> {
    const upload = this.pendingUploads.get(uploadId)
    if (!upload) throw new Error('Upload selection is unavailable or expired')
    try {
      // Inspection lets an empty file through, so the user learns the reason here. The entry
      // stays, and further tries give the same error.
      if (upload.descriptor.size === 0) throw new Error('Cannot attach empty file')
      const { session, workspace } = await this.findSession(sessionId)
      // Assigned only when copy succeeds. If copying fails, the next try copies again; if only
      // registration fails, the next try skips the copy and no longer needs the source file.
      upload.finalized ??= await this.copy(upload, session)
      const { attachment, fileAssetId, fileAssetSha256 } = upload.finalized
      // A retry sends the same upload id and asset, which registerUpload must accept as a repeat,
      // since an earlier call may have taken effect before it failed.
      await this.services.workspaceContent.registerUpload({
        principalId: this.services.getPrincipalId(),
        workspaceId: workspace.id,
        sessionId,
        uploadId,
        fileAssetId,
        fileAssetSha256,
        fileName: attachment.name,
      })
      // Must come after registration: deleting earlier would leave a failed registration with
      // nothing to retry. From here on the id is unknown.
      this.pendingUploads.delete(uploadId)
      traceOperation('file', 'store.ok', { sessionId, uploadId, storedPathHash: shortLogHash(attachment.storedPath) })
      return attachment
    } catch (error) {
      const message = messageOf(error)
      traceOperation('file', 'store.error', { sessionId, uploadId, errorHash: shortLogHash(message) })
      // The page gets the reason in the text, and the first error stays reachable as the cause.
      throw new Error(`Failed to store attachment: ${message}`, { cause: error })
    }
  }

  private async validate(path: string, grant: FileSelectionGrant | null, isExplicitSelection: boolean) {
    // Folders that count as allowed for this one check, from a dialog grant, an explicit selection
    // or both. With neither, the list is empty and only the general folders apply.
    const selectedDirs = [
      ...(grant?.allowedDirs ?? []),
      ...(isExplicitSelection ? await getExplicitFileSelectionAllowedDirs(path) : []),
    ]
    return validateFilePath(path, getAllowedDirs(this.services.sessions, selectedDirs))
  }

  private async findSession(sessionId: string): Promise<{ session: Session; workspace: Workspace }> {
    // The id's form is checked before it is used for a lookup or, later in copy, to find a folder.
    validateSessionId(sessionId)
    const { sessions } = this.services
    const session = await sessions.getSession(sessionId)
    if (!session) throw new Error(`Session not found: ${sessionId}`)
    const workspace = sessions.getWorkspaces().find(({ id }) => id === session.workspaceId)
    if (!workspace) throw new Error(`Workspace not found: ${session.workspaceId}`)
    return { session, workspace }
  }

  /**
   * Makes the session's own copy and returns what registration needs. A failure after the import
   * removes the copied file again, so a retry starts afresh.
   */
  private async copy({ sourcePath, descriptor }: PendingUpload, session: Session) {
    const { fileAssets } = this.services
    const { id: sessionId } = session
    const { uploadsFolderPath } = resolveAgentSessionFolders({
      workspaceId: resolveRuntimeWorkspaceId(session),
      sessionId,
    })
    await mkdir(uploadsFolderPath, { recursive: true })

    const { type, name, mimeType, thumbnailBase64 } = descriptor
    // A new id for the stored attachment, different from the upload id. It starts the file name,
    // so two files called "notes.md" don't collide.
    const id = randomUUID()
    const place = (relativeFilePath: string) => ({ sessionId, kind: 'attachment', relativeFilePath }) as const
    // Outside the try below, because until the import returns there is no asset to discard.
    const file = await fileAssets.importSessionContent({
      ...place(fitFileName(`${id}_${sanitizeFileName(name || 'attachment')}`)),
      sourcePath: await realpath(sourcePath),
      mimeType,
    })
    try {
      await makeReadOnly(file.absolutePath)
      const thumbnail =
        thumbnailBase64 &&
        fileAssets.writeSessionContent({
          ...place(`thumbnails/${id}_thumb.png`),
          data: Buffer.from(thumbnailBase64, 'base64'),
          mimeType: 'image/png',
        }).absolutePath
      const attachment: StoredAttachment = {
        id,
        type,
        name,
        mimeType,
        size: file.size,
        storedPath: file.absolutePath,
        ...(thumbnail && { thumbnailPath: thumbnail, thumbnailBase64 }),
      }
      return { attachment, fileAssetId: file.id, fileAssetSha256: file.sha256 }
    } catch (error) {
      this.discard(file)
      throw error
    }
  }

  /**
   * Swallows its own failure, so that the error that led here is the one the caller sees.
   */
  private discard({ id }: FileAsset): void {
    try {
      this.services.fileAssets.delete(id)
    } catch (error) {
      log.warn('A copy of an attachment that failed is left behind:', messageOf(error))
    }
  }
}

/**
 * A picture that can't be processed may still be attached: failure gives undefined, and so does an
 * empty result.
 */
async function makeThumbnail(path: string): Promise<string | undefined> {
  try {
    const png = await nativeImageProcessor.process(path, { resize: THUMBNAIL_SIZE, fit: 'inside', format: 'png' })
    return Buffer.from(png).toString('base64') || undefined
  } catch (error) {
    log.info('Thumbnail generation failed (using fallback):', messageOf(error))
    return undefined
  }
}

/**
 * An Error with an empty message, or a thrown value that is no Error, becomes "Unknown error".
 */
const messageOf = (error: unknown): string => (error instanceof Error && error.message) || 'Unknown error'
