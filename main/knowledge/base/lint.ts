/*
 * Compares the parts of a knowledge base on disk with each other: folders, manifest, wiki pages
 * and search index. The checks are mostly generators that yield issues, and all of them are
 * drained into one list before a repair begins, so the report shows the state that the checks met.
 * A repair rebuilds the page index and the search index from the manifest and leaves the
 * manifest's own entries alone. Without a readable manifest only the checks that can do without it
 * run, and nothing is rebuilt.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { errorText } from '../../../common/error-text'
import { isRecord } from '../../../common/is-record'
import { contentHash } from './identifiers'
import { type KnowledgeSearchChunk, readSearchIndex, toPagedIndex } from './index-file'
import { knowledgePathsBelow, listWikiPages, pathInWiki, RELATIVE_PATHS, resolveKnowledgeOwnedFile } from './layout'
import {
  isKnowledgeSourceSearchable,
  type KnowledgeManifest,
  OBSOLETE_MANIFEST_MESSAGE,
  readKnowledgeManifest,
  readStoredManifest,
} from './manifest'
import { KNOWLEDGE_LIMITS, normalizeTagValue, TAG_FIELDS } from './metadata'
import { appendLog, ensureKnowledgeLayout, rebuildIndex } from './pages'
import { searchIndexOf } from './search-index'
import { cutPagesOf, findSearchablePages, isIndexOf } from './searchable-pages'

const INVALID_MANIFEST_MESSAGE = 'knowledge manifest format is invalid; rebuild the local knowledge index.'

export interface KnowledgeLintIssue {
  code: string
  message: string
  path: string
  /**
   * Set while the checks run, before the rebuild. It is absent from issues that a rebuild does not
   * reach, such as invalid tags.
   */
  fixed?: boolean
}

type Issues = Generator<KnowledgeLintIssue>
export type KnowledgeLintResult = Awaited<ReturnType<typeof lintKnowledgeBase>>

/** Checks the files, so what is only in memory is written first. */
export async function lintKnowledgeBase(root: string, { fix = false }: { fix?: boolean }) {
  const searchIndex = searchIndexOf(root)
  await searchIndex.flush()
  // Must come before the checks: folders and a manifest that are created here are not reported as
  // missing.
  if (fix) ensureKnowledgeLayout(root)
  const { manifest, complaint } = tryManifest(root)
  // The entries are evaluated in order, and spreading runs each generator to its end. Repairing
  // earlier would change the files while they are still being judged.
  const issues: KnowledgeLintIssue[] = [
    ...(complaint
      ? [{ code: 'invalid_manifest_version', message: complaint, path: RELATIVE_PATHS.manifest, fixed: false }]
      : []),
    ...checkFolders(root),
    ...(manifest ? checkManifest(root, manifest) : []),
    ...checkPages(root, fix),
    ...checkSearchIndex(root, manifest, fix),
  ]
  if (fix && manifest) {
    // Chunks that were found wrong must not be taken over.
    if (issues.some(({ code }) => code.includes('chunk'))) searchIndex.forget()
    rebuildIndexes(root, manifest, issues.length)
    // The rebuilt index is in memory until now. The caller can rely on the file once the promise
    // resolves.
    await searchIndex.flush()
  }
  const { raw, wiki, index, manifest: manifestPath, searchIndex: searchIndexPath } = RELATIVE_PATHS
  return {
    status: issues.length === 0 ? 'ok' : fix ? 'fixed' : 'issues',
    issueCount: issues.length,
    issues,
    paths: { raw, wiki, index, manifest: manifestPath, searchIndex: searchIndexPath },
  }
}

/** The repair that ends a change, without the checks. Nothing is rebuilt from a manifest that can't be read. */
export function repairKnowledgeBase(root: string): void {
  ensureKnowledgeLayout(root)
  const { manifest } = tryManifest(root)
  // No checks have run, so the log line states 0 issues.
  if (manifest) rebuildIndexes(root, manifest, 0)
}

function rebuildIndexes(root: string, manifest: KnowledgeManifest, issueCount: number): void {
  rebuildIndex(root, manifest)
  searchIndexOf(root).rebuild(manifest)
  appendLog(root, `lint | ${issueCount} issues found, knowledge index rebuilt`)
}

function tryManifest(root: string): { manifest?: KnowledgeManifest; complaint?: string } {
  // A missing manifest gets the same complaint as a damaged one.
  if (!existsSync(join(root, RELATIVE_PATHS.manifest))) return { complaint: INVALID_MANIFEST_MESSAGE }
  try {
    return { manifest: readKnowledgeManifest(root) }
  } catch (error) {
    const message = errorText(error)
    // Only the message about an obsolete manifest is passed on. Other errors, such as those of the
    // JSON parser, are replaced by the general text.
    return { complaint: message === OBSOLETE_MANIFEST_MESSAGE ? message : INVALID_MANIFEST_MESSAGE }
  }
}

function checkFolders(root: string): KnowledgeLintIssue[] {
  const { raw, wiki, summaries, manifests } = knowledgePathsBelow(root)
  return [raw, wiki, summaries, manifests]
    .filter(path => !existsSync(path))
    .map(path => ({ code: 'missing_directory', message: '本地知识目录缺失。', path }))
}

function checkUnique<Field extends string>(
  records: readonly Record<Field, string>[],
  field: Field,
  code: string,
  path: string,
): KnowledgeLintIssue[] {
  // The first occurrence goes into `seen`, later ones into `repeated`. As that is a set, an id
  // that occurs three times gives one issue. Empty values are skipped.
  const [seen, repeated] = [new Set<string>(), new Set<string>()]
  for (const { [field]: value } of records) if (value) (seen.has(value) ? repeated : seen).add(value)
  return [...repeated].map(value => ({ code, message: `重复的 ${field}: ${value}`, path }))
}

function* checkManifest(root: string, { sources, pages }: KnowledgeManifest): Issues {
  const path = RELATIVE_PATHS.manifest
  yield* checkUnique(sources, 'sourceId', 'duplicate_source_id', path)
  yield* checkUnique(pages, 'pageId', 'duplicate_page_id', path)
  // Labelling is checked on the JSON as stored, where a field can have any type. The issue's path
  // gives the place in the file's list, for instance '#/sources/0' for the first source.
  const stored = readStoredManifest(join(root, path))
  for (const list of ['sources', 'pages']) {
    const entries: unknown[] = isRecord(stored) && Array.isArray(stored[list]) ? stored[list] : []
    for (const [place, entry] of entries.entries()) {
      if (isRecord(entry)) yield* checkLabelling(entry, `${path}#/${list}/${place}`)
    }
  }
  const pageIds = new Set(pages.map(({ pageId }) => pageId))
  const sourceIds = new Set(sources.map(({ sourceId }) => sourceId))
  for (const source of sources) {
    const issue = { code: 'missing_page_link', message: '来源记录引用了不存在的页面。', path: source.wikiPath }
    // Yields once for each missing id, so a source with two lost pages gives two equal issues.
    for (const id of source.pageIds) if (!pageIds.has(id)) yield issue
  }
  for (const page of pages) {
    const issue = { code: 'missing_source_link', message: '页面记录引用了不存在的来源。', path: page.path }
    for (const id of page.sourceIds) if (!sourceIds.has(id)) yield issue
  }
}

/**
 * An empty list is valid, since `every` holds for it. A single blank value such as '' makes the
 * whole list invalid.
 */
const isValueList = (list: unknown): boolean => Array.isArray(list) && list.every(value => normalizeTagValue(value))

function* checkLabelling(entry: Record<string, unknown>, path: string): Issues {
  // Only an absent field is let pass. A null counts as malformed, because it is not an array.
  const checkList = (name: string, code: string) =>
    entry[name] === undefined || isValueList(entry[name])
      ? []
      : [{ code, message: `${name} 必须是非空字符串数组。`, path }]
  yield* checkList('labels', 'malformed_labels')
  if (entry.tags !== undefined) yield* checkTags(entry.tags, path)
  yield* checkList('keywords', 'malformed_keywords')
  yield* checkList('permissionTags', 'malformed_permission_tags')
}

function* checkTags(tags: unknown, path: string): Issues {
  // Ends the check here, as there are no fields to go through.
  if (!isRecord(tags)) return yield { code: 'invalid_tags', message: '知识标签必须是对象。', path }
  for (const [field, values] of Object.entries(tags)) {
    const invalid = (fault: string) => ({ code: 'invalid_tag_value', message: `知识标签字段 ${field} ${fault}`, path })
    // The values of an unknown field are not looked at: `"color": []` gives one issue, for the
    // name.
    if (!TAG_FIELDS.some(known => known === field)) {
      yield { code: 'invalid_tag_field', message: `未知知识标签字段: ${field}`, path }
    } else if (Array.isArray(values)) {
      // The two tests are independent, so one list can be both too long and invalid.
      if (values.length > KNOWLEDGE_LIMITS.tags) yield invalid('数量过多。')
      if (!isValueList(values)) yield invalid('包含无效值。')
    } else {
      yield invalid('必须是数组。')
    }
  }
}

/**
 * Undefined means that there is no file, while an empty file gives ''. Callers that need the
 * difference must use `??` and not `||`.
 */
const readIfThere = (path: string | undefined): string | undefined =>
  path && existsSync(path) ? readFileSync(path, 'utf8') : undefined

function* checkPages(root: string, fixed: boolean): Issues {
  // Without an index page the text is empty, and each wiki page is reported as not listed.
  const indexPage = readIfThere(join(root, RELATIVE_PATHS.index)) ?? ''
  for (const path of listWikiPages(root)) {
    if (!readIfThere(join(root, path))?.trim()) yield { code: 'empty_page', message: '本地知识页面为空。', path }
    // The index page links from the wiki folder, so the path is compared without
    // 'knowledge/wiki/': 'summaries/a.md'.
    if (!indexPage.includes(pathInWiki(path))) {
      yield { code: 'missing_index_entry', message: '本地知识页面未加入索引。', path, fixed }
    }
  }
}

function* checkSearchIndex(root: string, manifest: KnowledgeManifest | undefined, fix: boolean): Issues {
  const path = RELATIVE_PATHS.searchIndex
  if (!existsSync(join(root, path))) {
    // Counts as fixed only with a manifest, since a rebuild needs one.
    return yield { code: 'missing_search_index', message: '本地知识检索索引缺失。', path, fixed: fix && !!manifest }
  }
  if (!manifest) return
  const stored = readSearchIndex(root)
  const index = stored && toPagedIndex(stored)
  // The file exists at this point, so no `index` means that it is damaged, foreign or cut by other
  // rules, which is reported as stale. Otherwise the searchable pages are determined afresh, with
  // the index's own cut pages handed over, and compared with what the index holds.
  if (!index || !isIndexOf(index, manifest, findSearchablePages(root, manifest, cutPagesOf(index)).pages)) {
    yield { code: 'stale_search_index', message: '本地知识检索索引需要更新。', path, fixed: fix }
  }
  // An unreadable index has been reported already and has no chunks to check.
  if (!stored) return
  yield* checkUnique(stored.chunks, 'chunkId', 'duplicate_chunk_id', path)
  yield* checkChunks(root, manifest, stored.chunks)
}

function* checkChunks(root: string, manifest: KnowledgeManifest, chunks: readonly KnowledgeSearchChunk[]): Issues {
  const pageIds = new Set(manifest.pages.map(({ pageId }) => pageId))
  const sources = new Map(manifest.sources.map(source => [source.sourceId, source]))
  // Keeps the length of each page, so that a page with many chunks is read once.
  const lengths = new Map<string, number>()
  for (const { pageId, sourceIds, path, charStart, charEnd, text, textHash } of chunks) {
    // The codes matter beyond the report: one that contains 'chunk' makes lintKnowledgeBase forget
    // the index in memory before it rebuilds.
    const issue = (code: string, message: string) => ({ code, message, path })
    if (!pageIds.has(pageId)) yield issue('missing_chunk_page_link', '检索块引用了不存在的页面。')
    for (const source of sourceIds.map(id => sources.get(id))) {
      if (!source) yield issue('missing_chunk_source_link', '检索块引用了不存在的来源。')
      else if (!isKnowledgeSourceSearchable(source)) {
        yield issue('nonqueryable_source_indexed', '不可查询来源进入了检索索引。')
      }
    }
    // The end is exclusive, so a range from 5 to 5 is empty and invalid.
    if (charStart < 0 || charEnd <= charStart) yield issue('invalid_chunk_range', '检索块字符范围无效。')
    // A page that is missing or not owned gets an infinite length, so the next test reports no
    // range for it. An empty page keeps its 0, because `??` passes over undefined only.
    const length = lengths.get(path) ?? readIfThere(resolveKnowledgeOwnedFile(root, path))?.length ?? Infinity
    lengths.set(path, length)
    if (charEnd > length) yield issue('invalid_chunk_range', '检索块字符范围超出页面长度。')
    // The hash was taken from this same text when the chunk was made, so a difference shows that
    // one of the two was changed in the file.
    if (textHash !== contentHash(text)) yield issue('chunk_text_hash_mismatch', '检索块文本哈希不匹配。')
  }
}
