/*
 * Gives a partner its own view of reusable files by building a store for the call, bound to the
 * partner's workspace id, so the class itself keeps no list of materials. Reads go through storeOf
 * and fall back to an empty answer when the partner's role switches the library off, while writes
 * go through requireStore and throw. The switch is looked up again whenever a store is asked for,
 * so a change of role counts from the next call. The artifact resolver is the one piece of state
 * set after construction, and it has to be there before a delivery can be added.
 */
import type {
  MaterialAttachment,
  MaterialDetails,
  NewMaterial,
  WorkspaceMaterialAsset,
  WorkspaceMaterialQuery,
} from '../../../common/partners/material'
import { isMaterialLibraryOn } from '../../../common/partners/material-switch'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import type { RuntimePolicies } from '../policy/runtime-policy'
import type { WorkspaceSessionStorage } from '../profile/workspace-session-storage'
import { WorkspaceMaterialLibraryStore } from './material-library-store'

/** The file of a partner's delivery. Fails when there is none. */
export type ContentArtifactResolver = (
  wkpCode: string,
  artifactId: string,
) => { artifactId: string; absolutePath: string; displayName: string }

/** The partners' reusable files. A library that is switched off reads as empty and takes nothing. */
export class MaterialLibrary {
  /**
   * Undefined until the setter runs. Only addMaterialFromArtifact needs it; the other methods work
   * without it.
   */
  private resolveArtifact?: ContentArtifactResolver

  constructor(
    private readonly database: DatabaseRuntime,
    private readonly files: FileAssetService,
    private readonly storage: Pick<WorkspaceSessionStorage, 'resolveWorkspace'>,
    private readonly policy: Pick<RuntimePolicies, 'getRuntimeRoleProfile'>,
  ) {}

  setWorkspaceContentArtifactResolver(resolver: ContentArtifactResolver): void {
    this.resolveArtifact = resolver
  }

  isMaterialLibraryEnabled(wkpCode: string): boolean {
    return isMaterialLibraryOn(this.policy.getRuntimeRoleProfile(wkpCode))
  }

  getMaterialLibraryState(wkpCode: string) {
    return this.storeOf(wkpCode)?.getState() ?? { enabled: false, assetCount: 0 }
  }

  listMaterials(wkpCode: string, query?: WorkspaceMaterialQuery) {
    return this.storeOf(wkpCode)?.list(query ?? {}) ?? { enabled: false, assetCount: 0, assets: [] }
  }

  getMaterial(wkpCode: string, materialId: string) {
    return this.storeOf(wkpCode)?.get(materialId) ?? null
  }

  /** The material as a message carries a file. */
  resolveMaterialAttachment(wkpCode: string, materialId: string): MaterialAttachment {
    // getMaterial turns a missing store into null, so a library that is switched off ends in the
    // same error as an unknown id.
    const material = this.getMaterial(wkpCode, materialId)
    if (!material) throw new Error(`Material not found: ${materialId}`)
    // The MIME default covers undefined only. attachmentType gets the whole material, so it sees
    // the missing MIME type and not this default.
    const { libraryPath: path, originalFileName, title, mimeType = 'application/octet-stream', sizeBytes } = material
    return { type: attachmentType(material), path, name: originalFileName || title, mimeType, size: sizeBytes }
  }

  async addMaterialFromPath(wkpCode: string, input: NewMaterial) {
    return this.requireStore(wkpCode).addFromPath(input)
  }

  async addMaterialFromArtifact(wkpCode: string, wantedId: string, details: MaterialDetails = {}) {
    // Comes first, so a library that is switched off is reported before a missing resolver, and
    // the delivery isn't looked up at all.
    const store = this.requireStore(wkpCode)
    if (!this.resolveArtifact) throw new Error('Workspace content Artifact resolver is not configured')
    const { artifactId, absolutePath, displayName } = this.resolveArtifact(wkpCode, wantedId)
    // The resolved id replaces an artifactId in the caller's origin, whereas the caller's
    // relativePath wins over the display name.
    const origin = { ...details.origin, artifactId, relativePath: details.origin?.relativePath ?? displayName }
    return store.addFromPath({ ...details, sourcePath: absolutePath, title: details.title ?? displayName, origin })
  }

  /** Files and folders. One that fails doesn't stop the others. */
  async importMaterialFiles(wkpCode: string, paths: readonly string[], details: MaterialDetails = {}) {
    return this.requireStore(wkpCode).importFiles(paths, details)
  }

  deleteMaterial(wkpCode: string, materialId: string) {
    return this.requireStore(wkpCode).delete(materialId)
  }

  private storeOf(wkpCode: string): WorkspaceMaterialLibraryStore | undefined {
    // Runs before the switch is checked, so an error from it reaches the caller even when the
    // library is off.
    const { id } = this.storage.resolveWorkspace(wkpCode)
    if (!this.isMaterialLibraryEnabled(wkpCode)) return undefined
    return new WorkspaceMaterialLibraryStore(this.database, this.files, id, wkpCode)
  }

  private requireStore(wkpCode: string): WorkspaceMaterialLibraryStore {
    const store = this.storeOf(wkpCode)
    if (!store) throw new Error('当前数字人未启用素材库')
    return store
  }
}

function attachmentType({ type, mimeType }: WorkspaceMaterialAsset): MaterialAttachment['type'] {
  if (type === 'image' || type === 'video') return type
  // Has to stand before the document case: a document with this MIME type would otherwise come out
  // as text.
  if (mimeType === 'application/pdf') return 'pdf'
  return type === 'document' ? 'text' : 'unknown'
}
