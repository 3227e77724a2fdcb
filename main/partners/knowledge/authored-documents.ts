import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type {
  KnowledgeDeletionResult,
  KnowledgeDocument,
  KnowledgeDocumentPatch,
  KnowledgeLabelling,
} from '../../../common/knowledge/records'
import {
  authoredKnowledgeRawPath,
  authoredKnowledgeWikiPath,
  hasPublishedAuthoredKnowledgeDocument,
} from '../../knowledge/authored-names'
import { WorkspaceKnowledgeAuthoredStore } from '../../knowledge/authored-store'
import { stableHash } from '../../knowledge/base/identifiers'
import { givenLabelling } from '../../knowledge/base/metadata'
import { callKnowledgeThread, inKnowledgeLine } from '../../knowledge/knowledge-base'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import type { KnowledgeIndex } from './knowledge-index'
import type { KnowledgePartner, KnowledgePartners } from './knowledge-partner'

/** A document of the partner that a package was made from. */
export interface PackagedDocument extends KnowledgeLabelling {
  /** Its id there. */
  origin: string
  title: string
  contentMarkdown: string
}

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
    const document = await this.write(partner, store, docId)
    this.partners.admitKnowledgeSource(wkpCode)
    await this.index.refresh(partner)
    return document
  }

  /**
   * One that came with the same package before stays as it is: the user may have changed it. A text that is there under
   * the same title has come by another way, and isn't taken again.
   */
  async takeOver(wkpCode: string, documents: readonly PackagedDocument[]): Promise<void> {
    const partner = this.partners.find(wkpCode)
    const store = this.storeOf(wkpCode)
    const known = new Map(store.list().documents.map(document => [document.id, document]))
    for (const { origin, contentMarkdown, ...input } of documents) {
      const docId = `kbd_${stableHash(partner.workspaceId, origin)}`
      const isThere = [...known.values()].some(
        ({ id, title }) =>
          title === input.title &&
          existsSync(join(partner.root, authoredKnowledgeWikiPath(id))) &&
          store.getDocument(id).contentMarkdown === contentMarkdown,
      )
      if (isThere) continue
      const document = known.get(docId) ?? store.createDocument(input, { id: docId, contentMarkdown })
      if (!hasPublishedAuthoredKnowledgeDocument(document)) await this.write(partner, store, docId)
    }
  }

  /** Makes it a page of the knowledge base, as it is stored. */
  private write(partner: KnowledgePartner, store: WorkspaceKnowledgeAuthoredStore, docId: string) {
    return inKnowledgeLine(partner.root, root => {
      const publication = callKnowledgeThread('writePublishedAuthoredKnowledge', root, store.getDocument(docId))
        .then(published => store.markDocumentSynced(docId, published))
        .finally(() => this.publishing.delete(docId))
      this.publishing.set(docId, publication)
      return publication
    })
  }

  async delete(wkpCode: string, docId: string): Promise<KnowledgeDeletionResult> {
    const partner = this.partners.find(wkpCode)
    const store = this.storeOf(wkpCode)
    const result = await inKnowledgeLine(partner.root, async root => {
      const document = store.getDocumentSummary(docId)
      // A publication that was cut off has left its page, but no mark in the document.
      const hasPage =
        hasPublishedAuthoredKnowledgeDocument(document) || existsSync(join(root, authoredKnowledgeWikiPath(docId)))
      const { removedPaths, missingPaths } = hasPage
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
