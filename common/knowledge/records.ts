// What a partner knows: files that were handed to it, and documents written in the program. All times are ISO 8601.

export type KnowledgeTagField =
  'domain' | 'brand' | 'product' | 'docType' | 'scenario' | 'region' | 'role' | 'sourceOwner'

export type KnowledgeTags = Partial<Record<KnowledgeTagField, string[]>>

/** How an entry can be found, and who may see it. */
export interface KnowledgeLabelling {
  labels: string[]
  tags: KnowledgeTags
  keywords: string[]
  permissionTags: string[]
}

export type KnowledgeExtractionStatus = 'processing' | 'extracted' | 'cloud_extracted' | 'ref' | 'failed'
export type KnowledgeExtractionStage = 'uploaded' | 'local_parsing' | 'cloud_parsing' | 'indexing'

/** How far the text of a file has been taken out of it. */
export interface KnowledgeExtraction {
  extractionStatus?: KnowledgeExtractionStatus
  extractionStage?: KnowledgeExtractionStage
  extractionMediaType?: string
  extractionExtractor?: string
  /** For the user. */
  extractionReason?: string
  extractedTextChars?: number
  /** 0 to 100 */
  extractionProgress?: number
  queryable?: boolean
}

/** An entry that came from a file. Files that no list of sources names have only the first fields. */
export interface KnowledgeSourceSummary extends KnowledgeExtraction, Partial<KnowledgeLabelling> {
  id: string
  title: string
  topic: string
  sourceType: 'ref' | 'file'
  /** Paths are relative to the partner's content folder. */
  rawPath: string
  wikiPath: string
  size: number
  updatedAt: string
  sourceId?: string
  sourcePath?: string
  originalSourcePath?: string
  extractedPath?: string
  pageIds?: string[]
}

export interface KnowledgeFileEntry {
  path: string
  name: string
  size: number
  updatedAt: string
}

export interface KnowledgeFilesView {
  rawFiles: KnowledgeFileEntry[]
  wikiFiles: KnowledgeFileEntry[]
  sources: KnowledgeSourceSummary[]
  sourceCount: number
  rawFileCount: number
  wikiPageCount: number
  updatedAt?: string
}

export interface KnowledgeFolder {
  id: string
  name: string
  /** Null at the top. */
  parentId: string | null
  order: number
  createdAt: string
  updatedAt: string
}

/** A document written in the program. The partner knows it as it was last published. */
export interface KnowledgeDocumentSummary extends KnowledgeLabelling {
  id: string
  title: string
  folderId: string | null
  order: number
  /** "dirty": changed since it was published. */
  status: 'draft' | 'dirty' | 'synced'
  publishedSourceId?: string
  publishedPageId?: string
  publishedWikiPath?: string
  contentHash?: string
  lastSyncedAt?: string
  createdAt: string
  updatedAt: string
}

export interface KnowledgeDocument extends KnowledgeDocumentSummary {
  /** The editor's own form. */
  contentJson: unknown
  contentMarkdown: string
}

export interface KnowledgeLibraryView<Source = KnowledgeSourceSummary> {
  folders: KnowledgeFolder[]
  documents: KnowledgeDocumentSummary[]
  uploaded: { id: 'uploaded'; name: string; sources: Source[] }
  sourceCount: number
  folderCount: number
  documentCount: number
  updatedAt?: string
}

export const KNOWLEDGE_ROW_FIELDS = [
  'id',
  'title',
  'labels',
  'tags',
  'queryable',
  'extractionStatus',
  'extractionProgress',
  'extractionReason',
] as const satisfies (keyof KnowledgeSourceSummary)[]

/** What a list shows of a file. */
export type KnowledgeSourceRow = Pick<KnowledgeSourceSummary, (typeof KNOWLEDGE_ROW_FIELDS)[number]>

/** The library at a sixth of its size: a page asks for it again and again while files are read. */
export type KnowledgeOverview = KnowledgeLibraryView<KnowledgeSourceRow>

export type KnowledgeFolderInput = Partial<Pick<KnowledgeFolder, 'name' | 'parentId'>>
export type KnowledgeFolderPatch = Partial<Pick<KnowledgeFolder, 'name' | 'parentId' | 'order'>>
export type KnowledgeDocumentInput = Partial<Pick<KnowledgeDocument, 'title' | 'folderId'> & KnowledgeLabelling>

export interface KnowledgeDocumentPatch
  extends KnowledgeDocumentInput,
    Partial<Pick<KnowledgeDocument, 'order' | 'contentJson' | 'contentMarkdown'>> {
  /** The `updatedAt` that the change starts from. A document that has changed since is not overwritten. */
  baseUpdatedAt?: string
}

export interface KnowledgeDeletionResult {
  id: string
  title: string
  removedPaths: string[]
  missingPaths: string[]
}

export interface KnowledgeImportOptions extends Partial<KnowledgeLabelling> {
  topic?: string
  /** Answers as soon as the files are there; they are read afterwards. */
  background?: boolean
}

export interface KnowledgeImportItem extends KnowledgeExtraction {
  /** The file that was picked. */
  sourcePath: string
  uploadedPath: string
  extractedPath?: string
  rawPath: string
  wikiPath: string
  title: string
}

export interface KnowledgeImportResult {
  imported: KnowledgeImportItem[]
  failed: { sourcePath: string; message: string }[]
}
