/** A file of a partner's material library: a copy of its own, independent of where it came from. */
export interface WorkspaceMaterialAsset {
  id: string
  wkpCode: string
  title: string
  type: MaterialType
  /** Such as "local" or "session_artifact". */
  source: string
  usage: string
  tags: string[]
  productRefs: string[]
  projectRefs: string[]
  licenseStatus: string
  analysisStatus: string
  originalFileName: string
  libraryPath: string
  libraryRelativePath: string
  /** Only for pictures. */
  thumbnailPath?: string
  mimeType?: string
  sizeBytes: number
  origin?: MaterialOrigin
  /** ISO 8601 */
  createdAt: string
  /** ISO 8601 */
  updatedAt: string
}

export interface MaterialAttachment {
  type: 'image' | 'video' | 'pdf' | 'text' | 'unknown'
  path: string
  name: string
  mimeType: string
  size: number
}

export type MaterialType = 'image' | 'video' | 'audio' | 'document' | 'unknown'

export interface MaterialOrigin {
  sessionId?: string
  artifactId?: string
  path?: string
  relativePath?: string
}

/** What is said of a material when it enters the library. */
export type MaterialDetails = Partial<
  Pick<
    WorkspaceMaterialAsset,
    | 'title'
    | 'source'
    | 'usage'
    | 'tags'
    | 'productRefs'
    | 'projectRefs'
    | 'licenseStatus'
    | 'analysisStatus'
    | 'origin'
  >
>

export interface NewMaterial extends MaterialDetails {
  sourcePath: string
}

export interface WorkspaceMaterialQuery {
  query?: string
  types?: MaterialType[]
  source?: string
  tags?: string[]
  limit?: number
}

export interface WorkspaceMaterialLibraryState {
  enabled: boolean
  assetCount: number
  /** ISO 8601; absent for an empty library. */
  updatedAt?: string
}

export interface WorkspaceMaterialList extends WorkspaceMaterialLibraryState {
  assets: WorkspaceMaterialAsset[]
}

export interface MaterialImportResult {
  imported: WorkspaceMaterialAsset[]
  failed: { path: string; reason: string }[]
}
