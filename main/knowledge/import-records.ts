import { renameSync } from 'node:fs'
import { dirname } from 'node:path'
import type { KnowledgeExtraction, KnowledgeSourceSummary } from '../../common/knowledge/records'
import { ingestKnowledgeSource, type KnowledgeIngestInput } from './base/ingest'
import { deleteKnowledgeOwnedFiles, relativePathFrom, uniquePath } from './base/layout'
import { isKnowledgeSourceSearchable, isoNow, readKnowledgeManifest, statusWithoutText } from './base/manifest'
import { removeKnowledgeGeneratedRecord } from './source-changes'
import {
  findKnowledgeSourceRecord,
  readKnowledgeManifestRecord,
  readKnowledgeManifestSources,
  toKnowledgeSourceSummary,
  writeKnowledgeManifestRecords,
} from './source-records'

// What an import reads and changes in the knowledge base.

/**
 * The source of the same file. One whose reading has failed is found when there is no other, for the new import to
 * replace it. Fails for a manifest that can't be read, so that no file is copied for nothing.
 */
export function findReusableKnowledgeSourceByOriginalFileHash(
  root: string,
  originalFileHash: string,
): KnowledgeSourceSummary | undefined {
  readKnowledgeManifest(root)
  const file = readKnowledgeManifestRecord(root)
  const same = file.sources.filter(source => source.originalFileHash === originalFileHash)
  const record = same.find(({ extractionStatus }) => extractionStatus !== 'failed') ?? same[0]
  return record && toKnowledgeSourceSummary(record, file.sources.indexOf(record), file)
}

/** Gives a complete copy the first free name in its folder. */
export function nameUploadedCopy(root: string, temporaryPath: string, fileName: string): string {
  const path = uniquePath(dirname(temporaryPath), fileName)
  renameSync(temporaryPath, path)
  return relativePathFrom(root, path)
}

/** Whether there is such a source, and it is still being imported. */
export function updateKnowledgeSourcePipelineState(
  root: string,
  sourceId: string,
  patch: KnowledgeExtraction,
): boolean {
  const match = findKnowledgeSourceRecord(root, sourceId)
  if (match?.summary.extractionStatus !== 'processing') return false
  const { file, record, index } = match
  const changed = {
    ...record,
    ...patch,
    status: statusWithoutText(patch) ?? (patch.queryable ? 'indexed' : record.status),
    ...(patch.extractionStage === 'indexing' && { stage: 'index' }),
    updatedAt: isoNow(),
  }
  const changesSearch = isKnowledgeSourceSearchable(changed)
  writeKnowledgeManifestRecords(file, { sources: file.sources.with(index, changed), changesSearch })
  return true
}

/** A result without text has the placeholder's id, and its ingest has replaced that already. */
export function replacePendingKnowledgeImport(
  root: string,
  pendingSourceId: string,
  input: KnowledgeIngestInput,
): void {
  const { source } = ingestKnowledgeSource(root, input)
  if (source.sourceId !== pendingSourceId) removeKnowledgeGeneratedRecord(root, pendingSourceId)
}

/** For what a stopped import has left. It would be listed as a source of its own. */
export function deleteUncoveredFile(root: string, path: string): void {
  if (!readKnowledgeManifestSources(root).coveredPaths.has(path)) deleteKnowledgeOwnedFiles(root, [path])
}
