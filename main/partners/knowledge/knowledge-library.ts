/*
 * Puts the parts that keep a partner's knowledge behind one object and passes calls on to them.
 * The constructor makes one partner lookup and one index, and the import, upkeep and document
 * parts share them. Listings join two origins: sources come from the index, while folders and
 * written documents come from the partner's own store. Changes go to the part that owns the thing
 * changed, and nothing is cached here between calls. Stopping is the last call, because it ends
 * the thread that the knowledge base runs on.
 */
import type {
  KnowledgeDocumentInput,
  KnowledgeDocumentPatch,
  KnowledgeFilesView,
  KnowledgeFolderInput,
  KnowledgeFolderPatch,
  KnowledgeImportOptions,
  KnowledgeLabelling,
  KnowledgeLibraryView,
  KnowledgeOverview,
  KnowledgeSourceRow,
  KnowledgeSourceSummary,
} from '../../../common/knowledge/records'
import { KNOWLEDGE_ROW_FIELDS } from '../../../common/knowledge/records'
import { isAuthoredSource } from '../../knowledge/authored-names'
import { endKnowledgeThread } from '../../knowledge/knowledge-base'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import type { RoleScopes } from '../policy/role-scopes'
import type { BusinessWorkspaces } from '../profile/business-workspaces'
import { WorkspaceSessionStorage } from '../profile/workspace-session-storage'
import { AuthoredDocuments, type PackagedDocument } from './authored-documents'
import { KnowledgeImport, type PythonEnvironments } from './knowledge-import'
import { KnowledgeIndex } from './knowledge-index'
import { KnowledgePartners } from './knowledge-partner'
import { SourceUpkeep } from './source-upkeep'

/**
 * Workspaces and scopes are narrowed to the one method that is used, so an object with just that
 * method will do.
 */
export interface KnowledgeSurroundings {
  database: DatabaseRuntime
  files: FileAssetService
  workspaces: Pick<BusinessWorkspaces, 'getWorkspaceLocalPath'>
  scopes: Pick<RoleScopes, 'addEnabledSource'>
  python: PythonEnvironments
}

/** What the partners know, for pages and other services. A partner is named by its code. */
export class KnowledgeLibrary {
  private readonly partners: KnowledgePartners
  private readonly index: KnowledgeIndex
  private readonly imports: KnowledgeImport
  private readonly sources: SourceUpkeep
  private readonly documents: AuthoredDocuments

  /**
   * The order follows the dependencies: the import needs partners and index, and the upkeep needs
   * the import as well, so that deleting a source can cancel its import.
   */
  constructor({ database, files, workspaces, scopes, python }: KnowledgeSurroundings) {
    this.partners = new KnowledgePartners(new WorkspaceSessionStorage(database, files), workspaces, scopes)
    this.index = new KnowledgeIndex(database, files)
    this.imports = new KnowledgeImport(database, this.partners, this.index, python)
    this.sources = new SourceUpkeep(this.partners, this.index, this.imports)
    this.documents = new AuthoredDocuments(database, files, this.partners, this.index)
  }

  /**
   * Being async, it turns a failed lookup of the partner into a rejected promise instead of a
   * throw at the call.
   */
  listKnowledgeFiles = async (code: string) => this.index.readKnowledgeFiles(this.partners.find(code).workspaceId)

  listKnowledgeLibrary = async (code: string): Promise<KnowledgeLibraryView> => {
    const view = await this.listKnowledgeFiles(code)
    // The index's time stands in only when the store gives undefined.
    const { folders, documents, updatedAt = view.updatedAt } = this.documents.storeOf(code).list()
    // Sources that belong to written documents are left out of the uploads, and the count follows
    // the filtered list. With five sources, two of them authored, sourceCount is 3.
    const sources = view.sources.filter(source => !isAuthoredSource(source))
    return {
      folders,
      documents,
      uploaded: { id: 'uploaded', name: '上传文件', sources },
      sourceCount: sources.length,
      folderCount: folders.length,
      documentCount: documents.length,
      updatedAt,
    }
  }

  /**
   * The same listing with each uploaded source cut down to a row. The counts are carried over as
   * they are, so both listings agree.
   */
  listKnowledgeOverview = async (code: string): Promise<KnowledgeOverview> => {
    const { uploaded, ...library } = await this.listKnowledgeLibrary(code)
    return { ...library, uploaded: { ...uploaded, sources: uploaded.sources.map(toSourceRow) } }
  }

  /** For whoever has changed the files. It joins the knowledge base's line, so it is called outside of it. */
  refreshKnowledgeIndex = async (code: string): Promise<KnowledgeFilesView> => {
    // Awaited before the list is read, so that the answer shows the refreshed index.
    await this.index.refresh(this.partners.find(code))
    return this.listKnowledgeFiles(code)
  }

  /** Lets the partner's role search its knowledge, if it names other sources only. */
  admitKnowledgeSource = (code: string) => this.partners.admitKnowledgeSource(code)

  importKnowledgeFiles = (code: string, paths: readonly string[], options?: KnowledgeImportOptions) =>
    this.imports.importKnowledgeFiles(code, paths, options)
  updateKnowledgeSourceMetadata = (code: string, sourceIdOrPath: string, patch: Partial<KnowledgeLabelling>) =>
    this.sources.updateMetadata(code, sourceIdOrPath, patch)
  deleteKnowledgeSource = (code: string, sourceIdOrPath: string) => this.sources.delete(code, sourceIdOrPath)
  /**
   * Takes an id only, while the update and the deletion above also accept a path.
   */
  resolveKnowledgeSourceOriginal = (code: string, sourceId: string) => this.sources.resolveOriginal(code, sourceId)

  /**
   * The store is looked up by code on each call, so a code without a partner fails here and not at
   * some earlier point.
   */
  createKnowledgeFolder = (code: string, input: KnowledgeFolderInput) =>
    this.documents.storeOf(code).createFolder(input)
  updateKnowledgeFolder = (code: string, folderId: string, patch: KnowledgeFolderPatch) =>
    this.documents.storeOf(code).updateFolder(folderId, patch)
  deleteKnowledgeFolder = (code: string, folderId: string) => this.documents.storeOf(code).deleteFolder(folderId)

  createKnowledgeDocument = (code: string, input: KnowledgeDocumentInput) =>
    this.documents.storeOf(code).createDocument(input)
  getKnowledgeDocument = (code: string, docId: string) => this.documents.storeOf(code).getDocument(docId)
  saveKnowledgeDocument = (code: string, docId: string, patch: KnowledgeDocumentPatch) =>
    this.documents.save(code, docId, patch)
  /**
   * A call without a patch hands on an empty object, so publish can rely on getting one.
   */
  syncKnowledgeDocument = (code: string, docId: string, patch?: KnowledgeDocumentPatch) =>
    this.documents.publish(code, docId, patch ?? {})
  /** Those of a role's package. Whoever calls it refreshes the index. */
  takeOverKnowledgeDocuments = (code: string, documents: readonly PackagedDocument[]) =>
    this.documents.takeOver(code, documents)
  deleteKnowledgeDocument = (code: string, docId: string) => this.documents.delete(code, docId)

  failInterruptedImports = () => this.imports.failInterruptedImports()
  rereadDocuments = () => this.imports.rereadDocuments()

  /** Before the database closes. */
  async stop(): Promise<void> {
    // The imports are told to stop first, so that they do not hand new work to a thread that is
    // about to end.
    this.imports.stop()
    await endKnowledgeThread()
  }
}

/** Fields without a value are left out, since each would travel as a mark of its own. */
function toSourceRow(source: KnowledgeSourceSummary): KnowledgeSourceRow {
  // Only undefined counts as no value: null, 0, an empty text and an empty list stay in the row.
  const given = KNOWLEDGE_ROW_FIELDS.filter(field => source[field] !== undefined)
  return { id: source.id, title: source.title, ...Object.fromEntries(given.map(field => [field, source[field]])) }
}
