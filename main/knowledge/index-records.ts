import { randomUUID } from 'node:crypto'
import type { KnowledgeFileEntry, KnowledgeSourceSummary } from '../../common/knowledge/records'
import { stableHash, stableKey } from './base/identifiers'
import { type KnowledgeFile, scanKnowledgeFiles } from './source-files'

/** A file or a source, ready to be compared with its row in the database. */
export interface KnowledgeIndexRecord {
  id: string
  kind: 'raw' | 'wiki' | 'source'
  title: string
  status: 'available' | 'processing' | 'failed'
  /** Those that exist. The first of them that is registered is the record's file. */
  paths: string[]
  metadata: string
  updatedAt: number
}

/**
 * A few entries each, as the bytes of their JSON. Thousands of objects in one message, or as many characters, would hold
 * up the thread that gets it; bytes only pass through.
 */
export type Batches<Entry> = readonly (Uint8Array & { entry?: Entry })[]

const ENTRIES_IN_BATCH = 100
const encoder = new TextEncoder()

const toBatches = <Entry>(entries: readonly Entry[]): Batches<Entry> =>
  Array.from({ length: Math.ceil(entries.length / ENTRIES_IN_BATCH) }, (_, number) =>
    encoder.encode(JSON.stringify(entries.slice(number * ENTRIES_IN_BATCH, (number + 1) * ENTRIES_IN_BATCH))),
  )

const timeOf = (iso: string): number => Date.parse(iso) || Date.now()

/** The clock that stamps files lags behind ours by up to a tick. */
export const FILE_CLOCK_TICK_MS = 20

/** What was told of a knowledge base, by path and by id. */
interface Listing {
  name: string
  files: ReadonlyMap<string, string>
  records: ReadonlyMap<string, string>
}

/** The last one of each knowledge base. */
const listings = new Map<string, Listing>()

/**
 * What the database should say of a knowledge base: all of it, or what differs from the listing that the caller has
 * stored. The loop of the main process would feel five thousand entries after each import.
 */
export function listKnowledgeIndexChanges(root: string, workspaceId: string, storedListing?: string) {
  const last = listings.get(root)
  const stored = last?.name === storedListing ? last : undefined
  const now = Date.now()
  const { files, records } = listKnowledgeIndexRecords(root, workspaceId)

  const changedFiles = files.filter(file => stored?.files.get(file.path) !== stampOf(file))
  const changedPaths = new Set(changedFiles.map(({ path }) => path))
  const changedRecords = records.filter(
    ({ id, metadata, paths }) => stored?.records.get(id) !== metadata || paths.some(path => changedPaths.has(path)),
  )
  const ids = new Set(records.map(({ id }) => id))
  const listing: Listing = {
    name: randomUUID(),
    // A file that was written just now may change once more without getting another time.
    files: new Map(
      files.filter(file => file.changedAt + FILE_CLOCK_TICK_MS < now).map(file => [file.path, stampOf(file)]),
    ),
    records: new Map(records.map(({ id, metadata }) => [id, metadata])),
  }
  listings.set(root, listing)
  return {
    listing: listing.name,
    files: toBatches(changedFiles),
    records: toBatches(changedRecords),
    /** Nothing when all is told: then every other id is gone. */
    goneIds: stored && [...stored.records.keys()].filter(id => !ids.has(id)),
  }
}

const stampOf = ({ size, changedAt }: KnowledgeFile): string => `${size} ${changedAt}`

function listKnowledgeIndexRecords(root: string, workspaceId: string) {
  const { files, rawFiles, wikiFiles, sources, legacyGroups } = scanKnowledgeFiles(root)
  const present = new Set(files.map(({ path }) => path))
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
    paths: [source.rawPath, source.wikiPath].filter(path => present.has(path)),
    metadata: JSON.stringify(source),
    updatedAt: timeOf(source.updatedAt),
  })
  // Oldest first, so that a new file takes no id away.
  const records = [
    ...rawFiles.toReversed().map(entry => fileRecord('raw', entry)),
    ...wikiFiles.toReversed().map(entry => fileRecord('wiki', entry)),
    ...[...sources.toReversed(), ...legacyGroups.map(({ summary }) => summary)].map(sourceRecord),
  ]
  return { files, records }
}
