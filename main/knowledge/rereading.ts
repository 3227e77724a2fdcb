import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { KnowledgeSourceSummary } from '../../common/knowledge/records'
import { READERS } from './base/ingest'
import { readKnowledgeManifestRecord, toKnowledgeSourceSummary, writeKnowledgeManifestRecords } from './source-records'

/** A source whose text older readers gave, as far as its import needs it. */
export type OutdatedSource = KnowledgeSourceSummary & { originalSourcePath: string; originalFileHash?: string }

/** Not those that a service has read: that costs the user's quota, and the text is its own. */
export function listOutdatedKnowledgeSources(root: string): OutdatedSource[] {
  const file = readKnowledgeManifestRecord(root)
  return file.sources.flatMap((record, index) => {
    const summary = toKnowledgeSourceSummary(record, index, file)
    const { originalSourcePath = '', extractionStatus = '' } = summary
    const isOutdated = record.readers !== READERS && ['extracted', 'ref', 'failed'].includes(extractionStatus)
    if (!isOutdated || !originalSourcePath || !existsSync(join(root, originalSourcePath))) return []
    const originalFileHash = typeof record.originalFileHash === 'string' ? record.originalFileHash : undefined
    return { ...summary, originalSourcePath, originalFileHash }
  })
}

/** For a source that stays as it is. */
export function keepReadKnowledgeSource(root: string, sourceId: string): void {
  const file = readKnowledgeManifestRecord(root)
  const sources = file.sources.map(record => (record.sourceId === sourceId ? { ...record, readers: READERS } : record))
  writeKnowledgeManifestRecords(file, { sources, changesSearch: false })
}
