import type { KnowledgeFileEntry, KnowledgeSourceSummary } from '../../common/knowledge/records'
import { stableHash, stableKey } from './base/identifiers'
import { type KnowledgeFile, scanKnowledgeFiles } from './source-files'

/** A file or a source, ready to be compared with its row in the database. */
export interface KnowledgeIndexRecord {
  id: string
  kind: 'raw' | 'wiki' | 'source'
  title: string
  status: 'available' | 'processing' | 'failed'
  /** The first of these that is registered is the record's file. */
  paths: string[]
  metadata: string
  updatedAt: number
}

/** As JSON texts of a few entries each. Thousands of objects in one message would hold up the thread that gets it. */
export type Batches<Entry> = readonly (string & { entry?: Entry })[]

const ENTRIES_IN_BATCH = 100

const toBatches = <Entry>(entries: readonly Entry[]): Batches<Entry> =>
  Array.from({ length: Math.ceil(entries.length / ENTRIES_IN_BATCH) }, (_, number) =>
    JSON.stringify(entries.slice(number * ENTRIES_IN_BATCH, (number + 1) * ENTRIES_IN_BATCH)),
  )

const timeOf = (iso: string): number => Date.parse(iso) || Date.now()

/** What the database should say of a knowledge base. */
export function listKnowledgeIndexRecords(
  root: string,
  workspaceId: string,
): { files: Batches<KnowledgeFile>; records: Batches<KnowledgeIndexRecord> } {
  const { files, rawFiles, wikiFiles, sources, legacyGroups } = scanKnowledgeFiles(root)
  const taken = new Set<string>()
  // The key drops every Chinese character, so most names have the same one.
  function idOf(prefix: string, name: string): string {
    let id = `${prefix}-${workspaceId}-${stableKey(name)}`
    while (taken.has(id)) id += `-${stableHash(name)}`
    taken.add(id)
    return id
  }

  const fileRecord = (kind: 'raw' | 'wiki', entry: KnowledgeFileEntry): KnowledgeIndexRecord => ({
    id: idOf('knowledge-file', entry.path),
    kind,
    title: entry.name,
    status: 'available',
    paths: [entry.path],
    metadata: JSON.stringify(entry),
    updatedAt: timeOf(entry.updatedAt),
  })
  const sourceRecord = (source: KnowledgeSourceSummary): KnowledgeIndexRecord => ({
    id: idOf('knowledge-source', source.id),
    kind: 'source',
    title: source.title,
    status: (['failed', 'processing'] as const).find(status => status === source.extractionStatus) ?? 'available',
    paths: [source.rawPath, source.wikiPath],
    metadata: JSON.stringify(source),
    updatedAt: timeOf(source.updatedAt),
  })
  // Oldest first, so that a new file takes no id away.
  const records = [
    ...rawFiles.toReversed().map(entry => fileRecord('raw', entry)),
    ...wikiFiles.toReversed().map(entry => fileRecord('wiki', entry)),
    ...[...sources.toReversed(), ...legacyGroups.map(({ summary }) => summary)].map(sourceRecord),
  ]
  return { files: toBatches(files), records: toBatches(records) }
}
