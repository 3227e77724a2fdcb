import { closeSync, openSync, readFileSync, readSync } from 'node:fs'
import { open, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '../../../common/is-record'
import type { KnowledgeLabelling } from '../../../common/knowledge/records'
import { DEFAULT_CHUNKING_OPTIONS, type MarkdownChunk } from './chunking'
import { contentHash, createChunkId } from './identifiers'
import { RELATIVE_PATHS } from './layout'
import { isoNow } from './manifest'
import { normalizeLabelling, textsOf } from './metadata'

const KIND = 'workspace.knowledge.search-index'
const KNOWLEDGE_SEARCH_INDEX_VERSION = 2
/** How pages are cut. An index from before is built anew from the same pages. */
const CHUNKING = { ...DEFAULT_CHUNKING_OPTIONS, rules: 2 }

/** What all chunks of a page have in common. */
export interface PageFacts extends Omit<KnowledgeLabelling, 'permissionTags'> {
  pageId: string
  sourceIds: string[]
  path: string
  title: string
  pageUpdatedAt: string
}

/** A chunk as the file holds it. */
export interface KnowledgeSearchChunk extends MarkdownChunk, PageFacts {
  chunkId: string
  textHash: string
  tokenEstimate: number
}

export interface PageChunk extends MarkdownChunk {
  /** The very same string where the text has no capitals. */
  lowerText: string
}

export interface IndexedPage extends PageFacts {
  chunks: readonly PageChunk[]
}

interface IndexTimes {
  updatedAt: string
  manifestUpdatedAt: string
}

export interface KnowledgeSearchIndex extends IndexTimes {
  chunks: KnowledgeSearchChunk[]
}

/** The index in memory. It is never changed, so the file can be written from it while questions are answered. */
export interface PagedIndex extends IndexTimes {
  pages: readonly IndexedPage[]
}

export function toPageChunk({ headingPath, text, charStart, charEnd, oversized }: MarkdownChunk): PageChunk {
  const lowerText = text.toLowerCase()
  return { headingPath, text, charStart, charEnd, oversized, lowerText: lowerText === text ? text : lowerText }
}

export function toSearchChunk(page: PageFacts, chunk: MarkdownChunk): KnowledgeSearchChunk {
  const { pageId, sourceIds, path, title, labels, tags, keywords, pageUpdatedAt } = page
  const { headingPath, text, charStart, charEnd, oversized } = chunk
  const textHash = contentHash(text)
  return {
    headingPath,
    text,
    charStart,
    charEnd,
    oversized,
    chunkId: createChunkId(pageId, headingPath, charStart, charEnd, textHash),
    pageId,
    sourceIds,
    path,
    title,
    textHash,
    tokenEstimate: Math.max(1, Math.ceil(text.trim().length / 4)),
    labels,
    tags,
    keywords,
    pageUpdatedAt,
  }
}

const TEXT_FIELDS = ['chunkId', 'pageId', 'path', 'title', 'headingPath', 'text', 'textHash', 'pageUpdatedAt']
const NUMBER_FIELDS = ['charStart', 'charEnd', 'tokenEstimate']

/** Its lists are normalised once for each page, when the chunks are grouped. */
const isChunk = (value: unknown): value is KnowledgeSearchChunk =>
  isRecord(value) &&
  TEXT_FIELDS.every(name => typeof value[name] === 'string') &&
  NUMBER_FIELDS.every(name => typeof value[name] === 'number') &&
  Array.isArray(value.sourceIds) &&
  typeof value.oversized === 'boolean'

/** Whether other rules have cut what the file holds. Its first lines say so. */
export function isSearchIndexOutdated(root: string): boolean {
  const head = Buffer.alloc(1_000)
  try {
    const file = openSync(join(root, RELATIVE_PATHS.searchIndex), 'r')
    try {
      readSync(file, head)
    } finally {
      closeSync(file)
    }
  } catch {
    return false
  }
  return !head.includes(`"rules": ${CHUNKING.rules}`)
}

/** A file that is missing, damaged or foreign counts as no index. */
export function readSearchIndex(root: string): KnowledgeSearchIndex | undefined {
  let stored: unknown
  try {
    stored = JSON.parse(readFileSync(join(root, RELATIVE_PATHS.searchIndex), 'utf8'))
  } catch {
    return undefined
  }
  if (!isRecord(stored) || stored.kind !== KIND || stored.version !== KNOWLEDGE_SEARCH_INDEX_VERSION) return undefined
  const { updatedAt, manifestUpdatedAt, chunking, chunks } = stored
  if (!Array.isArray(chunks) || !isRecord(chunking) || chunking.rules !== CHUNKING.rules) return undefined
  return {
    updatedAt: typeof updatedAt === 'string' ? updatedAt : isoNow(),
    manifestUpdatedAt: typeof manifestUpdatedAt === 'string' ? manifestUpdatedAt : '',
    chunks: chunks.filter(isChunk),
  }
}

export function toPagedIndex({ chunks, ...times }: KnowledgeSearchIndex): PagedIndex {
  const pages = new Map<string, PageFacts & { chunks: PageChunk[] }>()
  for (const chunk of chunks) {
    const { pageId, path, title, pageUpdatedAt } = chunk
    let page = pages.get(path)
    if (!page) {
      const { labels, tags, keywords } = normalizeLabelling(chunk)
      const sourceIds = textsOf(chunk.sourceIds)
      page = { pageId, sourceIds, path, title, labels, tags, keywords, pageUpdatedAt, chunks: [] }
      pages.set(path, page)
    }
    page.chunks.push(toPageChunk(chunk))
  }
  return { ...times, pages: [...pages.values()] }
}

/** One write at a time for each root: the temporary name is fixed, so that a crash leaves no more than one. */
export async function writeSearchIndex(root: string, index: PagedIndex): Promise<void> {
  const path = join(root, RELATIVE_PATHS.searchIndex)
  const temporaryPath = `${path}.tmp`
  try {
    const file = await open(temporaryPath, 'w')
    try {
      for (const piece of piecesOf(index)) await file.writeFile(piece)
      await file.sync()
    } finally {
      await file.close()
    }
    await rename(temporaryPath, path)
  } catch (error) {
    await rm(temporaryPath, { force: true })
    throw error
  }
}

/** The text that `JSON.stringify` gives for the whole index, page by page. */
function* piecesOf({ updatedAt, manifestUpdatedAt, pages }: PagedIndex): Generator<string> {
  const [opening, closing] = ['{\n  "chunks": [', '\n  ]\n}']
  const head = { kind: KIND, version: KNOWLEDGE_SEARCH_INDEX_VERSION, updatedAt, manifestUpdatedAt }
  yield JSON.stringify({ ...head, chunking: CHUNKING, chunks: [] }, null, 2).slice(0, -']\n}'.length)
  for (const [number, page] of pages.entries()) {
    const text = JSON.stringify({ chunks: page.chunks.map(chunk => toSearchChunk(page, chunk)) }, null, 2)
    yield (number > 0 ? ',' : '') + text.slice(opening.length, -closing.length)
  }
  yield pages.length > 0 ? `${closing}\n` : ']\n}\n'
}
