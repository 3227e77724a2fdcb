/*
 * Edits and deletes single sources of a knowledge base, on disk and in the manifest that names
 * them. A lookup first gives the manifest as it was read, together with the record and its
 * position, and the write then puts a changed copy of that same source list back, so nothing else
 * may write the manifest in between. The base is repaired after the files and the manifest have
 * been changed. Deletion also takes files that no manifest names, and these skip the manifest
 * write.
 */
import type {
  KnowledgeDeletionResult,
  KnowledgeLabelling,
  KnowledgeSourceSummary,
} from '../../common/knowledge/records'
import { type DeletedFiles, deleteKnowledgeOwnedFiles, resolveKnowledgeOwnedFile } from './base/layout'
import { repairKnowledgeBase } from './base/lint'
import { isKnowledgeSourceSearchable, isoNow, KNOWLEDGE_MANIFEST_VERSION, recordsOf } from './base/manifest'
import { givenLabelling, normalizeLabelling, scopeIdsOf } from './base/metadata'
import { scanKnowledgeFiles } from './source-files'
import {
  fileTitleOf,
  filterKnowledgeManifestPages,
  findKnowledgeSourceRecord,
  isRootManifest,
  type KnowledgeSourceMatch,
  pathsOfSource,
  toKnowledgeSourceSummary,
  writeKnowledgeManifestRecords,
} from './source-records'

export function updateKnowledgeSourceMetadata(
  root: string,
  identifier: string,
  patch: Partial<KnowledgeLabelling>,
): KnowledgeSourceSummary {
  if (!identifier.trim()) throw new Error('缺少要编辑的本地知识')
  const match = findKnowledgeSourceRecord(root, identifier)
  if (!match) throw new Error('未找到要编辑的本地知识')
  const { file, record, index, summary } = match
  // The lookup goes through the manifests of templates too, so a match may come from one of them.
  if (!isRootManifest(file)) throw new Error('模板知识暂不支持编辑标签')
  // The write below stamps the current version on the manifest, so an older one would pass for the
  // new format with its records unconverted.
  if (file.manifest.version !== KNOWLEDGE_MANIFEST_VERSION) {
    throw new Error('当前知识索引不是新版格式，请重新导入后编辑标签')
  }
  // The page shows tags as labels, so new labels take the place of both.
  const labelling = normalizeLabelling({ ...record, ...(patch.labels && { tags: {} }), ...givenLabelling(patch) })
  const updatedAt = isoNow()
  // Scope ids are derived from the topic and the labels, so they are worked out after the merge;
  // stored ones would still describe the old labels.
  const scopeIds = scopeIdsOf(summary.topic, labelling)
  const changed = { ...record, ...labelling, scopeIds, updatedAt, lastIndexedAt: updatedAt }
  // Pages carry their own copy of the labelling, so those listed in the source's page ids change
  // along with the record.
  writeKnowledgeManifestRecords(file, {
    sources: file.sources.with(index, changed),
    pages: recordsOf(file.manifest.pages).map(page =>
      summary.pageIds?.some(id => id === page.pageId) ? { ...page, ...labelling, updatedAt } : page,
    ),
    changesSearch: true,
  })
  repairKnowledgeBase(root)
  return toKnowledgeSourceSummary(changed, index, file)
}

/** A source of a manifest, a group of files that none names, or one file. */
export function deleteKnowledgeSource(
  root: string,
  sourceIdOrPath: string,
): KnowledgeDeletionResult & { sourceId?: string } {
  const identifier = sourceIdOrPath.trim()
  if (!identifier) throw new Error('缺少要删除的本地知识')
  const match = findKnowledgeSourceRecord(root, identifier)
  if (match) {
    const { id, title, sourceId } = match.summary
    return { id, title, sourceId, ...removeSource(root, match, pathsOfSource(match.summary)) }
  }
  const group = scanKnowledgeFiles(root).legacyGroups.find(({ summary: { id, rawPath, wikiPath } }) =>
    [id, rawPath, wikiPath].includes(identifier),
  )
  // Without a group the identifier has to be a path that resolves to a file of this base; it is
  // then deleted alone.
  if (!group && !resolveKnowledgeOwnedFile(root, identifier)) throw new Error('未找到要删除的本地知识')
  const deleted = deleteKnowledgeOwnedFiles(root, group?.paths ?? [identifier])
  repairKnowledgeBase(root)
  return { id: group?.summary.id ?? identifier, title: group?.summary.title ?? fileTitleOf(identifier), ...deleted }
}

/** The files go first: a summary that lost its record would be searched as a page of its own. */
export function removeSource(root: string, match: KnowledgeSourceMatch, paths: readonly string[]): DeletedFiles {
  const { file, record, index, summary } = match
  const deleted = deleteKnowledgeOwnedFiles(root, paths)
  // The position is valid only for the list that was read with it. Removing a source that wasn't
  // searchable keeps the manifest's time, so the search index needn't be renewed.
  writeKnowledgeManifestRecords(file, {
    sources: file.sources.toSpliced(index, 1),
    pages: filterKnowledgeManifestPages(file.manifest, summary.pageIds ?? []),
    changesSearch: isKnowledgeSourceSearchable(record),
  })
  repairKnowledgeBase(root)
  return deleted
}

/** The uploaded copy and the extracted text stay. */
export function removeKnowledgeGeneratedRecord(root: string, identifier: string): void {
  const match = findKnowledgeSourceRecord(root, identifier)
  if (match) removeSource(root, match, [match.summary.rawPath, match.summary.wikiPath])
}
