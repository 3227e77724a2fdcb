/*
 * Puts an authored document into the searchable wiki under a root folder and takes it out again.
 * Publishing writes the Markdown page first, then replaces the document's source and page records
 * in the manifest, and at last has the search index and the knowledge base follow. The paths and
 * the source id are derived from the document's id, so publishing again lands in the same place.
 * The returned ids, hash and time are meant for the document's own row in the store.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { KnowledgeDocument, KnowledgeDocumentSummary } from '../../common/knowledge/records'
import { toPublishedMarkdown } from './authored-markdown'
import { authoredKnowledgeRawPath, authoredKnowledgeSourceId, authoredKnowledgeWikiPath } from './authored-names'
import { contentHash, createPageId } from './base/identifiers'
import { type DeletedFiles, deleteKnowledgeOwnedFiles } from './base/layout'
import { repairKnowledgeBase } from './base/lint'
import {
  isoNow,
  type KnowledgePageRecord,
  type KnowledgeSourceRecord,
  readKnowledgeManifest,
  recordsOf,
} from './base/manifest'
import { scopeIdsOf } from './base/metadata'
import { searchIndexOf } from './base/search-index'
import { removeSource } from './source-changes'
import {
  findKnowledgeSourceRecord,
  isRootManifest,
  readKnowledgeManifestRecord,
  writeKnowledgeManifestRecords,
} from './source-records'

const TOPIC = '自建知识'

export type KnowledgePublication = ReturnType<typeof writePublishedAuthoredKnowledge>

/** Makes the document a page of the wiki, in the place of its earlier state. */
export function writePublishedAuthoredKnowledge(root: string, document: Omit<KnowledgeDocument, 'contentJson'>) {
  // A manifest that can't be read would be replaced by one with nothing but this document.
  readKnowledgeManifest(root)
  const { id, title, contentMarkdown, labels, tags, keywords, permissionTags } = document
  const labelling = { labels, tags, keywords, permissionTags }
  const now = isoNow()
  const [sourceId, wikiPath, rawPath] = [
    authoredKnowledgeSourceId(id),
    authoredKnowledgeWikiPath(id),
    authoredKnowledgeRawPath(id),
  ]
  const pageId = createPageId(wikiPath)
  const markdown = toPublishedMarkdown(title, contentMarkdown)
  // Covers the author's Markdown alone and is the hash that is returned, because the store
  // compares it with the hash of the text saved later. The page record below has its own hash of
  // the published page, which can differ by an added title line.
  const hash = contentHash(contentMarkdown)
  // `size` counts bytes but `extractedTextChars` counts UTF-16 units: the page `# 知识\n\na\n` has
  // 12 bytes and 8 characters.
  const source: KnowledgeSourceRecord = {
    sourceId,
    title,
    topic: TOPIC,
    sourceType: 'file',
    sourcePath: rawPath,
    rawPath,
    wikiPath,
    size: Buffer.byteLength(markdown),
    status: 'indexed',
    stage: 'index',
    extractionStatus: 'extracted',
    extractionStage: 'indexing',
    extractionMediaType: 'markdown',
    extractionExtractor: 'document-editor',
    extractedTextChars: markdown.length,
    extractionProgress: 100,
    queryable: true,
    ...labelling,
    scopeIds: scopeIdsOf(TOPIC, labelling),
    pageIds: [pageId],
    contentHash: hash,
    originalHash: hash,
    createdAt: document.createdAt,
    updatedAt: now,
    lastIndexedAt: now,
  }
  const page: KnowledgePageRecord = {
    pageId,
    path: wikiPath,
    title,
    type: 'other',
    sourceIds: [sourceId],
    aliases: [],
    ...labelling,
    contentHash: contentHash(markdown),
    updatedAt: now,
  }

  mkdirSync(dirname(join(root, wikiPath)), { recursive: true })
  writeFileSync(join(root, wikiPath), markdown)
  const file = readKnowledgeManifestRecord(root)
  // A record that matches by id or by path is dropped, so the page ends up with one record however
  // often it is published.
  const otherPages = recordsOf(file.manifest.pages).filter(other => other.pageId !== pageId && other.path !== wikiPath)
  writeKnowledgeManifestRecords(file, {
    sources: [...file.sources.filter(other => other.sourceId !== sourceId), source],
    pages: [...otherPages, page],
    changesSearch: true,
  })
  // The path stays the same while the text behind it changes, so the index has to let go of what
  // it holds for this path.
  searchIndexOf(root).forget(wikiPath)
  repairKnowledgeBase(root)
  return {
    publishedSourceId: sourceId,
    publishedPageId: pageId,
    publishedWikiPath: wikiPath,
    contentHash: hash,
    syncedAt: now,
  }
}

export function removePublishedAuthoredKnowledge(root: string, document: KnowledgeDocumentSummary): DeletedFiles {
  const { id, publishedSourceId, publishedWikiPath = authoredKnowledgeWikiPath(id) } = document
  const match = findKnowledgeSourceRecord(root, publishedSourceId ?? authoredKnowledgeSourceId(id))
  // The path kept with the document and the one in the source record can differ, so both are
  // handed over. Without a record in the root manifest, only the page file is deleted, and the
  // repair is started here.
  if (match && isRootManifest(match.file)) return removeSource(root, match, [publishedWikiPath, match.summary.wikiPath])
  const deleted = deleteKnowledgeOwnedFiles(root, [publishedWikiPath])
  repairKnowledgeBase(root)
  return deleted
}
