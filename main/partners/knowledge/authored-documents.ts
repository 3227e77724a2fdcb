import type {
  KnowledgeDeletionResult,
  KnowledgeDocument,
  KnowledgeDocumentPatch,
} from '../../../common/knowledge/records'
import { authoredKnowledgeRawPath, hasPublishedAuthoredKnowledgeDocument } from '../../knowledge/authored-names'
import { WorkspaceKnowledgeAuthoredStore } from '../../knowledge/authored-store'
import { givenLabelling } from '../../knowledge/base/metadata'
import { callKnowledgeThread, inKnowledgeLine } from '../../knowledge/knowledge-base'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import type { KnowledgeIndex } from './knowledge-index'
import type { KnowledgePartners } from './knowledge-partner'

/** The documents that are written in the program, and their way into the knowledge base. */
export class AuthoredDocuments {
  /** The running publications, by document. A save in the middle of one would be marked as published. */
  private readonly publishing = new Map<string, Promise<unknown>>()

  constructor(
    private readonly database: DatabaseRuntime,
    private readonly files: FileAssetService,
    private readonly partners: KnowledgePartners,
    private readonly index: KnowledgeIndex,
  ) {}

  storeOf(wkpCode: string): WorkspaceKnowledgeAuthoredStore {
    return new WorkspaceKnowledgeAuthoredStore(this.database, this.files, this.partners.find(wkpCode).workspaceId)
  }

  /** Waits for no import: what the user typed is on the disk at once. */
  async save(wkpCode: string, docId: string, patch: KnowledgeDocumentPatch): Promise<KnowledgeDocument> {
    while (this.publishing.has(docId)) await Promise.allSettled([this.publishing.get(docId)])
    return this.storeOf(wkpCode).saveDocument(docId, patch)
  }

  async publish(wkpCode: string, docId: string, patch: KnowledgeDocumentPatch = {}): Promise<KnowledgeDocument> {
    const partner = this.partners.find(wkpCode)
    const store = this.storeOf(wkpCode)
    const { title, contentJson, contentMarkdown, baseUpdatedAt } = patch
    const changes = { title, contentJson, contentMarkdown, ...givenLabelling(patch) }
    if (Object.values(changes).some(value => value !== undefined)) {
      await this.save(wkpCode, docId, { ...changes, baseUpdatedAt })
    }
    const document = await inKnowledgeLine(partner.root, root => {
      const publication = callKnowledgeThread('writePublishedAuthoredKnowledge', root, store.getDocument(docId))
        .then(published => store.markDocumentSynced(docId, published))
        .finally(() => this.publishing.delete(docId))
      this.publishing.set(docId, publication)
      return publication
    })
    this.partners.admitKnowledgeSource(wkpCode)
    await this.index.refresh(partner)
    return document
  }

  async delete(wkpCode: string, docId: string): Promise<KnowledgeDeletionResult> {
    const partner = this.partners.find(wkpCode)
    const store = this.storeOf(wkpCode)
    const result = await inKnowledgeLine(partner.root, async root => {
      const document = store.getDocumentSummary(docId)
      const { removedPaths, missingPaths } = hasPublishedAuthoredKnowledgeDocument(document)
        ? await callKnowledgeThread('removePublishedAuthoredKnowledge', root, document)
        : { removedPaths: [], missingPaths: [] }
      store.deleteDocument(docId)
      const { id, title } = document
      return { id, title, removedPaths: [authoredKnowledgeRawPath(id), ...removedPaths], missingPaths }
    })
    await this.index.refresh(partner)
    return result
  }
}
