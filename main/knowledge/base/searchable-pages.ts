import { lstatSync, readFileSync } from 'node:fs'
import { join, parse } from 'node:path'
import { chunkMarkdownForSearch } from './chunking'
import { type PageChunk, type PagedIndex, toPageChunk } from './index-file'
import { listWikiPages, RELATIVE_PATHS, resolveKnowledgeOwnedFile } from './layout'
import { isKnowledgeSourceSearchable, type KnowledgeManifest, type KnowledgePageRecord } from './manifest'
import { titleFromMarkdown } from './markdown-sections'
import { summaryLeavesTextOut } from './pages'

/** Node ends a text at 536 million characters, and the index file is read as one. */
const MAX_RAW_COPY_CHARS = 60_000_000

/** What is known of a file at one time. One that is not in the index keeps no chunks. */
export interface CutPage {
  pageUpdatedAt: string
  /** Zero for a file that adds nothing to the index. */
  length: number
  title: string
  chunks?: readonly PageChunk[]
}

export interface SearchablePage extends Required<CutPage> {
  path: string
  record: KnowledgePageRecord | undefined
}

/** By path. */
export type CutPages = Map<string, CutPage>

const lengthOf = (chunks: readonly PageChunk[]): number => chunks.at(-1)?.charEnd ?? 0

export const cutPagesOf = (index: PagedIndex | undefined): CutPages =>
  new Map(
    index?.pages.map(({ path, pageUpdatedAt, title, chunks }) => [
      path,
      { pageUpdatedAt, title, chunks, length: lengthOf(chunks) },
    ]),
  )

/**
 * What belongs in the index: the wiki's pages, then the raw copies of sources whose summary leaves text out. Only
 * files that have changed since they were cut are read. `cut` is what the next call wants to know.
 */
export function findSearchablePages(root: string, manifest: KnowledgeManifest, known: CutPages) {
  const cut: CutPages = new Map()
  const pages: SearchablePage[] = []

  /** Nothing when the page is too long for the room. */
  function add(path: string, record: SearchablePage['record'], read: () => string, room = Infinity) {
    const stats = lstatSync(join(root, path), { throwIfNoEntry: false })
    if (!stats?.isFile() || cut.has(path)) return 0
    const pageUpdatedAt = stats.mtime.toISOString()
    let page = known.get(path)
    if (page?.pageUpdatedAt !== pageUpdatedAt || (!page.chunks && page.length <= room)) {
      const text = read()
      const chunks = chunkMarkdownForSearch(text).map(toPageChunk)
      const title = record?.title ?? titleFromMarkdown(text, parse(path).name)
      page = { pageUpdatedAt, title, chunks, length: lengthOf(chunks) }
    }
    const chunks = page.length <= room ? page.chunks : undefined
    cut.set(path, { ...page, chunks })
    if (chunks?.length) pages.push({ ...page, chunks, path, record })
    return chunks && page.length
  }

  const records = new Map(manifest.pages.map(page => [page.path, page]))
  const sources = manifest.sources.filter(isKnowledgeSourceSearchable)
  const sourceIds = new Set(sources.map(({ sourceId }) => sourceId))
  for (const path of listWikiPages(root)) {
    const record = records.get(path)
    const isSearchable = !record?.sourceIds.length || record.sourceIds.some(id => sourceIds.has(id))
    if (isSearchable) add(path, record, () => readFileSync(join(root, path), 'utf8'))
  }

  const leftOutSourceIds: string[] = []
  let room = MAX_RAW_COPY_CHARS
  // An ingest appends, so the newest sources stand last.
  for (const { sourceId, sourceType, title, rawPath, wikiPath } of sources.toReversed()) {
    const record = records.get(wikiPath)
    if (!record || sourceType === 'ref' || !rawPath.startsWith(`${RELATIVE_PATHS.raw}/`)) continue
    const length = add(rawPath, record, () => readRawCopy(root, rawPath, title), room)
    if (length === undefined) leftOutSourceIds.push(sourceId)
    else room -= length
  }
  return { pages, cut, leftOutSourceIds }
}

/** Empty when the summary says it all. */
function readRawCopy(root: string, rawPath: string, title: string): string {
  const path = resolveKnowledgeOwnedFile(root, rawPath)
  const text = path ? readFileSync(path, 'utf8') : ''
  return summaryLeavesTextOut(text, title) ? text : ''
}

export function isIndexOf(index: PagedIndex, manifest: KnowledgeManifest, pages: readonly SearchablePage[]): boolean {
  if (index.manifestUpdatedAt !== manifest.updatedAt || index.pages.length !== pages.length) return false
  const times = new Map(index.pages.map(({ path, pageUpdatedAt }) => [path, pageUpdatedAt]))
  return pages.every(({ path, pageUpdatedAt }) => times.get(path) === pageUpdatedAt)
}
