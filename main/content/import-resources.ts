/*
 * Answers an import request from the stored record of the upload, then derives the fingerprints of
 * the resource from the record and the matched hash.
 */
import { sha256 } from '../../platform/sha256'
import type { FileAsset, FileAssetService } from '../store/file-assets/file-asset-service'
import type { ImportsPort } from './ports'

/** An upload is imported only while its managed file has exactly the hash that the caller names. */
export class FileAssetImportResourceAdapter implements ImportsPort {
  constructor(private readonly files: Pick<FileAssetService, 'get'>) {}

  resolve: ImportsPort['resolve'] = async ({ workspaceId, resourceId, expectedResourceRevision: hash }) => {
    const file = this.find(resourceId)
    if (file?.status !== 'available' || file.sha256 !== hash) return undefined
    const { id: fileAssetId, size, mimeType } = file
    // The hash covers the JSON text, so the order of these keys matters: changing it would change
    // the fingerprint of an unchanged file.
    const inputManifestFingerprint = sha256(JSON.stringify({ workspaceId, fileAssetId, sha256: hash, size, mimeType }))
    return { fileAssetId, resourceRevision: hash, sha256: hash, contentFingerprint: hash, inputManifestFingerprint }
  }

  /**
   * A lookup that throws counts as no file, so the caller gets the same answer as for a changed
   * hash.
   */
  private find(id: string): FileAsset | undefined {
    try {
      return this.files.get(id)
    } catch {
      return undefined
    }
  }
}
