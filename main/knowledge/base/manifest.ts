import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../../common/is-record'
import type { KnowledgeExtraction, KnowledgeLabelling } from '../../../common/knowledge/records'
import { writeJsonAtomic } from '../../environments/json-file'
import { RELATIVE_PATHS } from './layout'
import { normalizeLabelling, normalizeStringList, textsOf } from './metadata'

export const KNOWLEDGE_MANIFEST_KIND = 'workspace.knowledge'
export const KNOWLEDGE_MANIFEST_VERSION = 2
export const OBSOLETE_MANIFEST_MESSAGE = 'knowledge manifest format is obsolete; rebuild the local knowledge index.'

/** What is optional here may be missing in a stored record. */
export interface KnowledgeSourceRecord extends KnowledgeExtraction, KnowledgeLabelling {
  sourceId: string
  title: string
  topic?: string
  sourceType?: 'file' | 'ref'
  /** From the managed root, like the raw and the wiki path. */
  sourcePath?: string
  /** From the root that the caller gave, like the extracted path. */
  originalSourcePath?: string
  extractedPath?: string
  rawPath: string
  wikiPath: string
  size?: number
  status?: 'processing' | 'failed' | 'ref' | 'pending' | 'indexed'
  stage?: 'intake' | 'extract' | 'index'
  scopeIds: string[]
  pageIds: string[]
  contentHash?: string
  originalHash?: string
  originalFileHash?: string
  /** The readers that gave its text. What older ones gave is read anew from the original, once. */
  readers?: number
  createdAt?: string
  updatedAt?: string
  lastIndexedAt?: string
}

export interface KnowledgePageRecord extends KnowledgeLabelling {
  pageId: string
  path: string
  title: string
  type?: 'summary' | 'other'
  sourceIds: string[]
  aliases: string[]
  contentHash?: string
  updatedAt?: string
}

export interface KnowledgeManifest {
  kind: typeof KNOWLEDGE_MANIFEST_KIND
  version: typeof KNOWLEDGE_MANIFEST_VERSION
  /** The last change to what can be found. The search index is made for one such time. */
  updatedAt: string
  sources: readonly KnowledgeSourceRecord[]
  pages: readonly KnowledgePageRecord[]
}

export const isoNow = (): string => new Date().toISOString()

export const createEmptyManifest = (): KnowledgeManifest => ({
  kind: KNOWLEDGE_MANIFEST_KIND,
  version: KNOWLEDGE_MANIFEST_VERSION,
  updatedAt: isoNow(),
  sources: [],
  pages: [],
})

/** Every question needs the manifest, which may have megabytes. It is shared: nobody changes what was read. */
let lastRead: { stamp: string; stored: unknown; manifest?: KnowledgeManifest } | undefined

/** The file's JSON as it stands, or nothing when there is no file. */
export function readStoredManifest(path: string): unknown {
  const stats = statSync(path, { throwIfNoEntry: false })
  if (!stats) return undefined
  const stamp = [path, stats.ino, stats.size, stats.ctimeMs].join('\0')
  if (lastRead?.stamp !== stamp) lastRead = { stamp, stored: JSON.parse(readFileSync(path, 'utf8')) }
  return lastRead.stored
}

export function writeStoredManifest(path: string, manifest: object): void {
  lastRead = undefined
  writeJsonAtomic(path, manifest)
}

/** Fails for a file that is damaged or of another version, so that nobody writes over it. */
export function readKnowledgeManifest(root: string): KnowledgeManifest {
  const stored = readStoredManifest(join(root, RELATIVE_PATHS.manifest))
  if (stored === undefined || !lastRead) return createEmptyManifest()
  lastRead.manifest ??= toManifest(stored)
  return lastRead.manifest
}

export const writeManifest = (root: string, manifest: KnowledgeManifest): void =>
  writeStoredManifest(join(root, RELATIVE_PATHS.manifest), manifest)

export const recordsOf = (list: unknown): Record<string, unknown>[] =>
  Array.isArray(list) ? list.filter(isRecord) : []

const hasTexts =
  <Name extends string>(...names: Name[]) =>
  (record: Record<string, unknown>): record is Record<Name, string> & Record<string, unknown> =>
    names.every(name => typeof record[name] === 'string')

/** Fields that nobody here knows stay in their records. */
function toManifest(stored: unknown): KnowledgeManifest {
  if (!isRecord(stored) || stored.kind !== KNOWLEDGE_MANIFEST_KIND || stored.version !== KNOWLEDGE_MANIFEST_VERSION) {
    throw new Error(OBSOLETE_MANIFEST_MESSAGE)
  }
  const labellingOf = (record: Record<string, unknown>) => normalizeLabelling(record)
  return {
    ...createEmptyManifest(),
    ...(typeof stored.updatedAt === 'string' && { updatedAt: stored.updatedAt }),
    sources: recordsOf(stored.sources)
      .filter(hasTexts('sourceId', 'title', 'rawPath', 'wikiPath'))
      .map(source => ({
        ...source,
        ...labellingOf(source),
        scopeIds: normalizeStringList(source.scopeIds),
        pageIds: textsOf(source.pageIds),
      })),
    pages: recordsOf(stored.pages)
      .filter(hasTexts('pageId', 'path', 'title'))
      .map(page => ({
        ...page,
        ...labellingOf(page),
        sourceIds: textsOf(page.sourceIds),
        aliases: textsOf(page.aliases),
      })),
  }
}

const WITHOUT_TEXT: readonly unknown[] = ['processing', 'failed', 'ref']

type SourceState = { [Name in 'status' | 'queryable' | 'extractionStatus' | 'sourceType']?: unknown }

export const isKnowledgeSourceSearchable = ({
  status,
  queryable,
  extractionStatus,
  sourceType,
}: SourceState): boolean =>
  !WITHOUT_TEXT.includes(status) &&
  !WITHOUT_TEXT.includes(extractionStatus) &&
  (sourceType === 'ref' ? queryable === true : queryable !== false)

/** The status of a source whose text is not there, or not yet. */
export const statusWithoutText = ({ extractionStatus: status }: KnowledgeExtraction) =>
  status === 'processing' || status === 'failed' || status === 'ref' ? status : undefined
