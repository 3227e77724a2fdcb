import { lstatSync, readFileSync } from 'node:fs'
import { join, parse } from 'node:path'
import { chunkMarkdownForSearch } from './chunking'
import { type PageChunk, type PagedIndex, toPageChunk } from './index-file'
import { listWikiPages, RELATIVE_PATHS, resolveKnowledgeOwnedFile } from './layout'
import { isKnowledgeSourceSearchable, type KnowledgeManifest, type KnowledgePageRecord } from './manifest'
import { titleFromMarkdown } from './markdown-sections'
import { type TextForm, textFormOf } from './text-form'

/** Node ends a text at 536 million characters, and the index file is read as one. */
const MAX_RAW_COPY_CHARS = 80_000_000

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

const lengthOf = (chunks: readonly PageChunk[]): number => chunks.reduce((sum, { text }) => sum + text.length, 0)

export const cutPagesOf = (index: PagedIndex | undefined): CutPages =>
  new Map(
    index?.pages.map(({ path, pageUpdatedAt, title, chunks }) => [
      path,
      { pageUpdatedAt, title, chunks, length: lengthOf(chunks) },
    ]),
  )

/**
 * What belongs in the index: the text of each source, or where there is no room for it, its summary; then all other
 * pages of the wiki. Only files that have changed since they were cut are read. `cut` is what the next call wants to
 * know.
 */
export function findSearchablePages(root: string, manifest: KnowledgeManifest, known: CutPages) {
  const cut: CutPages = new Map()
  const pages: SearchablePage[] = []

  /** Nothing when the page is too long for the room. */
  function add(path: string, record: SearchablePage['record'], form: TextForm = 'markdown', room = Infinity) {
    const stats = lstatSync(join(root, path), { throwIfNoEntry: false })
    if (!stats?.isFile() || cut.has(path)) return 0
    const pageUpdatedAt = stats.mtime.toISOString()
    let page = known.get(path)
    if (page?.pageUpdatedAt !== pageUpdatedAt || (!page.chunks && page.length <= room)) {
      // Following its folders' links takes longer than all else here, so only what is read is looked at so closely.
      const file = resolveKnowledgeOwnedFile(root, path)
      const text = file ? readFileSync(file, 'utf8') : ''
      const chunks = chunkMarkdownForSearch(text, form).map(toPageChunk)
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
  const needlessSummaries = new Set<string>()
  const leftOutSourceIds: string[] = []
  let room = MAX_RAW_COPY_CHARS
  // An ingest appends, so the newest sources stand last.
  for (const source of sources.toReversed()) {
    const { sourceId, sourceType, rawPath, wikiPath } = source
    const record = records.get(wikiPath)
    if (!record || sourceType === 'ref' || !rawPath.startsWith(`${RELATIVE_PATHS.raw}/`)) continue
    const length = add(rawPath, record, textFormOf(source), room)
    if (length === undefined) leftOutSourceIds.push(sourceId)
    else room -= length
    if (length && record.type === 'summary') needlessSummaries.add(wikiPath)
  }
  pages.reverse()

  for (const path of listWikiPages(root)) {
    const record = records.get(path)
    const isSearchable = !record?.sourceIds.length || record.sourceIds.some(id => sourceIds.has(id))
    if (isSearchable && !needlessSummaries.has(path)) add(path, record)
  }
  return { pages, cut, leftOutSourceIds }
}

export function isIndexOf(index: PagedIndex, manifest: KnowledgeManifest, pages: readonly SearchablePage[]): boolean {
  if (index.manifestUpdatedAt !== manifest.updatedAt || index.pages.length !== pages.length) return false
  const times = new Map(index.pages.map(({ path, pageUpdatedAt }) => [path, pageUpdatedAt]))
  return pages.every(({ path, pageUpdatedAt }) => times.get(path) === pageUpdatedAt)
}
