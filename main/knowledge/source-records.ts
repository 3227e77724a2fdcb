/*
 * Turns the stored manifests into uniform summaries, finds single records in them and writes
 * changed ones back. A manifest is read into a file object that keeps its raw content beside the
 * list of its records; summaries are derived from these and never stored here. Callers that change
 * something take a match, edit the raw record at its index and pass the same file object to the
 * write. Paths of template records are translated on reading only, so the stored form stays as it
 * was.
 */
import { join, posix } from 'node:path'
import { isRecord } from '../../common/is-record'
import type { KnowledgeSourceSummary, KnowledgeTags } from '../../common/knowledge/records'
import { uniqueStrings } from '../../common/unique-strings'
import { textOrNull } from '../store/stored-values'
import { listFiles, RELATIVE_PATHS } from './base/layout'
import {
  isoNow,
  KNOWLEDGE_MANIFEST_KIND,
  KNOWLEDGE_MANIFEST_VERSION,
  readStoredManifest,
  recordsOf,
  writeStoredManifest,
} from './base/manifest'
import { tagsFrom, textsOf } from './base/metadata'

// The lenient view of all manifests: the partner's own, and one for each role template. Lists never fail on a bad one.

const STATUSES = ['processing', 'extracted', 'cloud_extracted', 'ref', 'failed'] as const
const STAGES = ['uploaded', 'local_parsing', 'cloud_parsing', 'indexing'] as const
/**
 * Deleting, looking up and telling which files are covered all go by this list, so a path field
 * missing from it would leave its file behind or show it as unnamed.
 */
const PATH_FIELDS = ['sourcePath', 'originalSourcePath', 'extractedPath', 'rawPath', 'wikiPath'] as const

export type StoredRecord = Record<string, unknown>

export interface KnowledgeManifestFile {
  manifestPath: string
  manifestRelativePath: string
  manifest: StoredRecord
  sources: StoredRecord[]
  templateSlug?: string
}

/**
 * The index counts within `file.sources` of this one reading, so it must not be used with a
 * manifest that was read again.
 */
export interface KnowledgeSourceMatch {
  file: KnowledgeManifestFile
  record: StoredRecord
  index: number
  summary: KnowledgeSourceSummary
}

const text = (value: unknown): string | undefined => textOrNull(value) ?? undefined
/**
 * Numbers stored as text, NaN and the infinities count as absent.
 */
const finite = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : undefined)
const list = (value: unknown): string[] => uniqueStrings(textsOf(value))

export function readKnowledgeManifestRecord(root: string, path = RELATIVE_PATHS.manifest): KnowledgeManifestFile {
  const manifestPath = join(root, path)
  let stored: unknown
  try {
    stored = readStoredManifest(manifestPath)
  } catch {
    // It lists no source, so nothing is found in it and nobody writes it back.
  }
  const manifest = isRecord(stored) ? stored : {}
  // The export of a hired partner holds its template's folders inside its own.
  const templateSlug = /^knowledge\/manifests\/templates\/((?:[^/]+\/templates\/)*[^/]+)\//.exec(path)?.[1]
  // For "knowledge/manifests/templates/a/templates/b/knowledge.json" the slug is "a/templates/b";
  // the partner's own manifest has none.
  return { manifestPath, manifestRelativePath: path, manifest, sources: recordsOf(manifest.sources), templateSlug }
}

/** The partner's own comes first. */
export function listKnowledgeManifestRecords(root: string): KnowledgeManifestFile[] {
  // The own manifest is taken out of the walk and put in front, so it is listed once, and even
  // when its file doesn't exist. Sorting gives the others a fixed order, on which the first match
  // of a lookup depends.
  const others = listFiles(root, RELATIVE_PATHS.manifests)
    .filter(path => path.endsWith('/knowledge.json') && path !== RELATIVE_PATHS.manifest)
    .sort((one, other) => one.localeCompare(other, 'zh-CN'))
  return [RELATIVE_PATHS.manifest, ...others].map(path => readKnowledgeManifestRecord(root, path))
}

export const isRootManifest = (file: KnowledgeManifestFile): boolean =>
  file.manifestRelativePath === RELATIVE_PATHS.manifest

/** A change that touches no searchable text keeps the manifest's time, and with it the search index current. */
export function writeKnowledgeManifestRecords(
  { manifestPath, manifest }: KnowledgeManifestFile,
  change: { sources: readonly object[]; pages?: readonly object[]; changesSearch: boolean },
): void {
  // Pages that the caller leaves out are written back as they were stored.
  const { sources, pages = recordsOf(manifest.pages), changesSearch } = change
  const updatedAt = (!changesSearch && text(manifest.updatedAt)) || isoNow()
  const format = { kind: KNOWLEDGE_MANIFEST_KIND, version: KNOWLEDGE_MANIFEST_VERSION }
  // The old content is spread first: fields unknown to this code survive, while the format, the
  // time and the lists replace their old values.
  writeStoredManifest(manifestPath, { ...manifest, ...format, updatedAt, sources, pages })
}

export const filterKnowledgeManifestPages = (manifest: StoredRecord, removedPageIds: readonly string[]) =>
  recordsOf(manifest.pages).filter(({ pageId }) => !removedPageIds.includes(text(pageId) ?? ''))

/** The records of a template keep the paths of its own tree, while its files lie in folders named after it. */
export function remapKnowledgePathForManifest({ templateSlug }: KnowledgeManifestFile, stored: unknown) {
  // With the slug "a", "knowledge\raw\x.md" becomes "knowledge/raw/templates/a/x.md". A path that
  // already has this folder after its base is left alone, so translating twice does no harm, and
  // paths outside raw and wiki stay the same.
  const path = text(stored)?.replaceAll('\\', '/')
  if (!templateSlug) return path
  const own = `templates/${templateSlug}/`
  return path?.replace(/^knowledge\/(?:raw|wiki)\//, base => (path.startsWith(own, base.length) ? base : base + own))
}

function readKnowledgeTagsField(value: unknown): KnowledgeTags | undefined {
  const tags = isRecord(value) ? tagsFrom(field => list(value[field])) : {}
  return Object.keys(tags).length > 0 ? tags : undefined
}

/**
 * POSIX parsing doesn't split at backslashes, so they are replaced first. Only the last extension
 * goes: "raw\note.v2.md" gives "note.v2".
 */
export const fileTitleOf = (path: string): string => posix.parse(path.replaceAll('\\', '/')).name

export function toKnowledgeSourceSummary(
  record: StoredRecord,
  index: number,
  file: KnowledgeManifestFile,
): KnowledgeSourceSummary {
  // A record without an id is named by its position, the third one "knowledge-3", so this name
  // shifts when an earlier record is removed.
  const sourceId = text(record.sourceId) ?? text(record.id) ?? `knowledge-${index + 1}`
  const path = (field: (typeof PATH_FIELDS)[number]) => remapKnowledgePathForManifest(file, record[field])
  // Only the file name is used for the title, so the stored paths serve without translation.
  const namingPath = text(record.wikiPath) ?? text(record.rawPath) ?? text(record.sourcePath) ?? ''
  // Zero and undefined pass through the `&&` below unchanged; 41.6 becomes 42, and 104.6 is cut to
  // 100.
  const progress = finite(record.extractionProgress)
  return {
    id: isRootManifest(file) ? sourceId : `${file.manifestRelativePath}#${sourceId}`,
    sourceId,
    title: text(record.title) ?? (fileTitleOf(namingPath) || `知识 ${index + 1}`),
    topic: text(record.topic) ?? '未分组',
    sourceType: text(record.sourceType) === 'ref' ? 'ref' : 'file',
    sourcePath: path('sourcePath'),
    originalSourcePath: path('originalSourcePath'),
    extractedPath: path('extractedPath'),
    rawPath: path('rawPath') ?? '',
    wikiPath: path('wikiPath') ?? '',
    size: finite(record.size) ?? 0,
    extractionStatus: STATUSES.find(status => status === record.extractionStatus),
    extractionStage: STAGES.find(stage => stage === record.extractionStage),
    extractionMediaType: text(record.extractionMediaType),
    extractionExtractor: text(record.extractionExtractor),
    extractionReason: text(record.extractionReason),
    extractedTextChars: finite(record.extractedTextChars),
    extractionProgress: progress && Math.min(100, Math.max(0, Math.round(progress))),
    queryable: typeof record.queryable === 'boolean' ? record.queryable : undefined,
    labels: list(record.labels),
    tags: readKnowledgeTagsField(record.tags),
    keywords: list(record.keywords),
    permissionTags: list(record.permissionTags),
    pageIds: list(record.pageIds),
    updatedAt: text(record.updatedAt) ?? text(record.createdAt) ?? text(file.manifest.updatedAt) ?? '',
  }
}

/**
 * The empty array drops both missing and empty paths, so an empty string never counts as a covered
 * file.
 */
export const pathsOfSource = (summary: KnowledgeSourceSummary): string[] =>
  PATH_FIELDS.flatMap(field => summary[field] || [])

/**
 * Times are compared as text, which is right for ISO times of one format; an empty time sorts
 * last, and equal ones keep their order.
 */
export const newestFirst = (one: { updatedAt: string }, other: { updatedAt: string }): number =>
  Number(one.updatedAt < other.updatedAt) - Number(one.updatedAt > other.updatedAt)

export function readKnowledgeManifestSources(root: string) {
  const sources = listKnowledgeManifestRecords(root)
    .flatMap(file => file.sources.map((record, index) => toKnowledgeSourceSummary(record, index, file)))
    .sort(newestFirst)
  return { sources, coveredPaths: new Set(sources.flatMap(pathsOfSource)) }
}

/** By any of its ids and paths, as listed or as stored. */
export function findKnowledgeSourceRecord(root: string, identifier: string): KnowledgeSourceMatch | undefined {
  // A blank identifier reads no manifest and finds nothing.
  const wanted = identifier.trim()
  for (const file of wanted ? listKnowledgeManifestRecords(root) : []) {
    for (const [index, record] of file.sources.entries()) {
      const summary = toKnowledgeSourceSummary(record, index, file)
      const stored = ['sourceId', 'id', ...PATH_FIELDS].map(field => text(record[field]))
      // The first match wins. A template's record can also be found by its bare stored id, but a
      // record of the partner with the same id comes before it; the listed id, with the manifest's
      // path in front, tells them apart.
      if ([summary.id, ...pathsOfSource(summary), ...stored].includes(wanted)) return { file, record, index, summary }
    }
  }
  return undefined
}
