/*
 * Keeps the search indexes of the last used knowledge bases in memory and writes them to disk
 * after a delay. A caller gets the object for a root, asks it for a current index and has it
 * rebuilt if there is none. Checking and rebuilding share the cut pages, so unchanged files
 * needn't be read again. A rebuilt index is served at once, while its file follows by timer or by
 * an explicit flush.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { errorText } from '../../../common/error-text'
import { createPageId } from './identifiers'
import {
  type IndexedPage,
  isSearchIndexOutdated,
  type PagedIndex,
  readSearchIndex,
  toPagedIndex,
  writeSearchIndex,
} from './index-file'
import { RELATIVE_PATHS } from './layout'
import { isoNow, type KnowledgeManifest, type KnowledgeSourceRecord, readKnowledgeManifest } from './manifest'
import { mergeKnowledgeTags, normalizeStringList } from './metadata'
import { type CutPages, cutPagesOf, findSearchablePages, isIndexOf, type SearchablePage } from './searchable-pages'
import { warn } from './thread-warning'

const WRITE_AFTER_MS = 5_000
const KEPT_INDEXES = 3

/** The search index of one knowledge base, in memory. Its file follows when the changes have come to rest. */
class SearchIndex {
  private index: PagedIndex | undefined
  private written: PagedIndex | undefined
  private cut: CutPages
  private writing: Promise<void> = Promise.resolve()
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly root: string) {
    const stored = readSearchIndex(root)
    this.index = stored && toPagedIndex(stored)
    this.written = this.index
    this.cut = cutPagesOf(this.index)
  }

  /**
   * Compares objects, not content: a rebuild makes a new object and so counts as unwritten even if
   * nothing differs.
   */
  get isWritten(): boolean {
    return this.index === this.written
  }

  /** Nothing when a page or the manifest has changed since it was built. */
  ifCurrent(): PagedIndex | undefined {
    const manifest = readKnowledgeManifest(this.root)
    return this.index && isIndexOf(this.index, manifest, this.findPages(manifest).pages) ? this.index : undefined
  }

  /** For a file that may have changed within the tick of the file system's clock; without a path, for all. */
  forget(path?: string): void {
    // Without its entry a file is read and cut again at the next look, even if its modification
    // time is the same.
    if (path) this.cut.delete(path)
    else this.cut.clear()
  }

  rebuild(manifest = readKnowledgeManifest(this.root)): PagedIndex {
    const { pages, leftOutSourceIds } = this.findPages(manifest)
    if (leftOutSourceIds.length > 0) {
      warn('[knowledge] the index is full; only the summaries of these sources are searched', leftOutSourceIds)
    }
    const sources = new Map(manifest.sources.map(source => [source.sourceId, source]))
    this.index = {
      updatedAt: isoNow(),
      manifestUpdatedAt: manifest.updatedAt,
      pages: pages.map(page => describePage(page, sources)),
    }
    // Each rebuild starts the wait anew, so rebuilds in quick succession end in one write. The
    // timer doesn't keep the process alive: flush before exit, or the file stays behind.
    clearTimeout(this.timer)
    this.timer = setTimeout(() => this.flushOrWarn(), WRITE_AFTER_MS).unref()
    return this.index
  }

  flush(): Promise<void> {
    clearTimeout(this.timer)
    const write = async () => {
      // Taken when the write begins. If a rebuild replaces the index meanwhile, the older one is
      // noted as written and the new one still counts as unwritten.
      const { index, root } = this
      if (!index || this.isWritten) return
      // The partner may be gone, or never had any knowledge.
      if (existsSync(join(root, RELATIVE_PATHS.manifest))) await writeSearchIndex(root, index)
      this.written = index
    }
    // Writes of one index run one after another, and a failed one doesn't block the next. After a
    // failure the index stays unwritten, so a later flush tries again.
    this.writing = this.writing.then(write, write)
    return this.writing
  }

  flushOrWarn(): Promise<void> {
    return this.flush().catch(error => warn('[knowledge] the search index could not be written', errorText(error)))
  }

  private findPages(manifest: KnowledgeManifest) {
    const found = findSearchablePages(this.root, manifest, this.cut)
    this.cut = found.cut
    return found
  }
}

function describePage(page: SearchablePage, known: ReadonlyMap<string, KnowledgeSourceRecord>): IndexedPage {
  const { path, pageUpdatedAt, chunks, record } = page
  const own = record ? [record] : []
  // Ids that the manifest doesn't know add no labels, tags or keywords, though they stay in the
  // page's sourceIds.
  const sources = record?.sourceIds.flatMap(id => known.get(id) ?? []) ?? []
  return {
    pageId: record?.pageId ?? createPageId(path),
    sourceIds: record?.sourceIds ?? [],
    path,
    title: record?.title ?? page.title,
    labels: normalizeStringList([...sources, ...own].flatMap(({ labels }) => labels)),
    tags: mergeKnowledgeTags(...[...sources, ...own].map(({ tags }) => tags)),
    keywords: normalizeStringList([...own, ...sources].flatMap(({ keywords }) => keywords)),
    pageUpdatedAt,
    chunks,
  }
}

/** By root, the one used last at the end. */
const indexes = new Map<string, SearchIndex>()

export function searchIndexOf(root: string): SearchIndex {
  const index = indexes.get(root) ?? new SearchIndex(root)
  // A Map keeps the order of insertion, so taking the entry out and putting it back moves it to
  // the end.
  indexes.delete(root)
  indexes.set(root, index)
  // With five roots the first two may go. An unwritten one stays beyond the limit, since a new
  // object for its root would start from the older file.
  for (const [olderRoot, older] of [...indexes].slice(0, -KEPT_INDEXES)) {
    if (older.isWritten) indexes.delete(olderRoot)
  }
  return index
}

export function currentSearchIndex(root: string): PagedIndex {
  const index = searchIndexOf(root)
  return index.ifCurrent() ?? index.rebuild()
}

/** So that the first question after an upgrade needn't wait for it. */
export function renewOutdatedSearchIndex(root: string): void {
  if (isSearchIndexOutdated(root)) currentSearchIndex(root)
}

export async function flushSearchIndexes(): Promise<void> {
  // A failed write only warns here, so the other indexes are still waited for.
  await Promise.all([...indexes.values()].map(index => index.flushOrWarn()))
}
