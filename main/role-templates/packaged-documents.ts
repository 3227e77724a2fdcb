import type { KnowledgeLabelling } from '../../common/knowledge/records'
import { isAuthoredSource } from '../knowledge/authored-names'
import type { KnowledgeIngestInput } from '../knowledge/base/ingest'
import { RELATIVE_PATHS } from '../knowledge/base/layout'
import { isKnowledgeSourceSearchable, recordsOf } from '../knowledge/base/manifest'
import { normalizeLabelling } from '../knowledge/base/metadata'
import { filterKnowledgeManifestPages, type StoredRecord, toKnowledgeSourceSummary } from '../knowledge/source-records'
import type { PackagedDocument } from '../partners/knowledge/authored-documents'

/**
 * An exported knowledge base holds a document up to four times: as uploaded, as extracted, as raw copy and as summary.
 * Each is to be ingested once, in the place of its record; a written one becomes a document that can be edited.
 * What was still being read when the package was made is answered apart, to be imported from its original.
 * `targets` says where the package's files go, by their paths in the knowledge base that they come from.
 */
export function takeOverDocuments(manifest: StoredRecord, targets: ReadonlyMap<string, string>) {
  const documents: KnowledgeIngestInput[] = []
  const written: (Omit<PackagedDocument, 'contentMarkdown'> & { wikiPath: string })[] = []
  const unread: (KnowledgeLabelling & { path: string })[] = []
  const sources: StoredRecord[] = []
  const pageIds: string[] = []
  /** Files that belong to a record, and those of them that the ingest writes anew. */
  const named = new Set<string>()
  const rewritten = new Set<string>()
  const file = { manifestPath: '', manifestRelativePath: RELATIVE_PATHS.manifest, manifest, sources: [] }
  for (const [index, record] of recordsOf(manifest.sources).entries()) {
    const summary = toKnowledgeSourceSummary(record, index, file)
    const { sourcePath = '', originalSourcePath = '', extractedPath = '', rawPath, wikiPath } = summary
    const text = [sourcePath, rawPath].find(path => targets.has(path))
    const isSearchable = isKnowledgeSourceSearchable(record)
    if (isAuthoredSource(summary) && targets.has(wikiPath)) {
      written.push({ origin: summary.id, wikiPath, title: summary.title, ...normalizeLabelling(record) })
      pageIds.push(...(summary.pageIds ?? []))
      rewritten.add(wikiPath)
      continue
    }
    const isTakenOver = isSearchable && text && wikiPath.startsWith(`${RELATIVE_PATHS.summaries}/`)
    const original = [originalSourcePath, sourcePath].find(path => targets.has(path))
    if (record.extractionStatus === 'processing' && original) {
      unread.push({ path: original, ...normalizeLabelling(record) })
      pageIds.push(...(summary.pageIds ?? []))
      for (const path of [original, extractedPath, rawPath, wikiPath]) rewritten.add(path)
      continue
    }
    // The files of a reference have no text to find; those of a page without a summary are ingested like any other.
    if (isTakenOver || !isSearchable) {
      for (const path of [sourcePath, originalSourcePath, extractedPath, rawPath]) named.add(path)
    }
    if (!isTakenOver) {
      sources.push(record)
      continue
    }
    for (const path of [rawPath, wikiPath]) if (path !== text) rewritten.add(path)
    pageIds.push(...(summary.pageIds ?? []))
    const { title, extractionStatus, extractionMediaType, extractionExtractor, extractedTextChars } = summary
    documents.push({
      title,
      sourcePath: targets.get(text),
      originalSourcePath: targets.get(originalSourcePath),
      extractedPath: targets.get(extractedPath),
      extractionStatus,
      extractionMediaType,
      extractionExtractor,
      extractedTextChars,
      ...normalizeLabelling(record),
    })
  }
  // A stranger's record may name as its copy what another one is read from.
  const needed = new Set(documents.flatMap(one => [one.sourcePath, one.originalSourcePath, one.extractedPath]))
  return {
    documents,
    written,
    unread,
    named,
    leftOut: new Set([...rewritten].filter(path => !needed.has(targets.get(path)))),
    manifest: { ...manifest, sources, pages: filterKnowledgeManifestPages(manifest, pageIds) },
  }
}
