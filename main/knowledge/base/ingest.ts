/*
 * Takes one workspace file into the knowledge base. The path is checked and the file read first;
 * then a raw page and a summary page are written, and their final paths go into a source record
 * and a page record. Registration stores both records in the manifest, removes the files of the
 * earlier state and brings the page index and the search index up to date. `root` is where the
 * knowledge base lies, while `workspaceRoot` bounds the paths that a caller may name.
 */
import { mkdirSync, realpathSync, statSync, writeFileSync } from 'node:fs'
import { join, parse, relative, resolve } from 'node:path'
import type { KnowledgeExtraction, KnowledgeLabelling } from '../../../common/knowledge/records'
import { realPathInside } from '../../store/path-containment'
import { contentHash, createPageId, createSourceId, slugOf, stableHash } from './identifiers'
import { deleteKnowledgeOwnedFiles, RELATIVE_PATHS, relativePathFrom, uniquePath } from './layout'
import {
  isKnowledgeSourceSearchable,
  isoNow,
  type KnowledgeManifest,
  type KnowledgePageRecord,
  type KnowledgeSourceRecord,
  readKnowledgeManifest,
  statusWithoutText,
  writeManifest,
} from './manifest'
import { normalizeLabelling, scopeIdsOf } from './metadata'
import {
  appendLog,
  buildRawMarkdown,
  buildRefMarkdown,
  buildSummaryMarkdown,
  ensureKnowledgeLayout,
  type PageSubject,
  rebuildIndex,
  today,
} from './pages'
import { currentSearchIndex, searchIndexOf } from './search-index'
import { type KnowledgeSourceReading, readSource, userSafeKnowledgeReason } from './source-text'

/** Leaves room for a date before the slug, and a number and ".md" behind it. */
const MAX_SLUG_BYTES = 234
/** Rises when the readers give another text than before. */
export const READERS = 3
/**
 * Both ways of parsing count as the one stage 'extract'. An input without an extraction stage
 * leaves the record's stage undefined.
 */
const STAGES = { uploaded: 'intake', local_parsing: 'extract', cloud_parsing: 'extract', indexing: 'index' } as const

/** The three paths lie in the caller's workspace. */
export interface KnowledgeIngestInput extends KnowledgeExtraction, Partial<KnowledgeLabelling> {
  sourcePath?: string
  /** All links of `sourcePath` were followed when it was judged, so it must not lead through one. */
  isWithoutLinks?: boolean
  /**
   * Is hashed into the source id together with `sourcePath`, so the same file given with another
   * original counts as another source.
   */
  originalSourcePath?: string
  extractedPath?: string
  url?: string
  topic?: string
  title?: string
  originalFileHash?: string
  /** Of a source that is read anew. */
  sourceId?: string
}

export type KnowledgeIngestResult = ReturnType<typeof ingestKnowledgeSource>

/** The absolute path and where it leads, if both are in the workspace. */
function placeInside(workspaceRoot: string, path: string): { path: string; realPath: string } {
  // An absolute `path` replaces the workspace root here, so it is the containment check below that
  // holds it inside.
  const absolutePath = resolve(workspaceRoot, path)
  const realPath = realPathInside(absolutePath, workspaceRoot)
  if (realPath !== undefined) return { path: absolutePath, realPath }
  throw new Error(`Path is outside the current workspace: ${absolutePath}`)
}

/** Adds a file of the workspace to the knowledge base below `root`, in the place of an earlier state of that file. */
export function ingestKnowledgeSource(root: string, input: KnowledgeIngestInput, workspaceRoot = root) {
  const { path, realPath } = findSource(workspaceRoot, input)
  // A blank path counts as not given, but one that leads outside throws. The result is relative to
  // `workspaceRoot`, whereas `sourcePath` is stored relative to `root`; by default the two are the
  // same folder.
  const inWorkspace = (given: string | undefined) =>
    given?.trim() ? relativePathFrom(workspaceRoot, placeInside(workspaceRoot, given.trim()).path) : undefined
  const origins = {
    sourcePath: relativePathFrom(root, path),
    originalSourcePath: inWorkspace(input.originalSourcePath),
    extractedPath: inWorkspace(input.extractedPath),
  }
  const { size, mtimeMs } = statSync(realPath)
  const reading = readSource(path, realPath, origins.extractedPath !== undefined)
  // A manifest that can't be read fails the ingest here, before anything is written.
  readKnowledgeManifest(root)
  ensureKnowledgeLayout(root)
  // Read a second time, because the layout step creates the manifest of a new knowledge base.
  const manifest = readKnowledgeManifest(root)

  // Without a title the file name serves, less its extension: 'a.md' gives 'a'.
  const title = input.title?.trim() || parse(path).name || 'Untitled Knowledge'
  const topic = input.topic?.trim() || 'general'
  const labelling = normalizeLabelling(input)
  const extraction = extractionOf(input, reading)
  const subject = { title, topic, ...origins, ...labelling, ...extraction }
  const { rawPath, wikiPath, summary } = writePages(root, subject, reading, { path, size })

  const now = isoNow()
  const sourceType = reading.kind === 'text' ? 'file' : 'ref'
  // A given id wins, so a source that is read anew keeps its record even if its type or path would
  // now hash to another id.
  const sourceId = input.sourceId ?? createSourceId(sourceType, origins.sourcePath, origins.originalSourcePath)
  // Needs the path that was really written: if the name was taken, the page lies at "-2" and its
  // id differs from that of the page before.
  const pageId = createPageId(wikiPath)
  const previous = manifest.sources.find(source => source.sourceId === sourceId)
  // A reference has no text to hash, so its path, size and modification time stand in. Touching
  // such a file is enough to change its hash.
  const hash = reading.kind === 'text' ? contentHash(reading.content) : stableHash(origins.sourcePath, size, mtimeMs)
  // Only an explicit `false` makes a text pending; an undefined `queryable` counts as indexed. A
  // status that follows from the extraction goes before this one.
  const ownStatus = sourceType === 'ref' ? 'ref' : extraction.queryable === false ? 'pending' : 'indexed'
  const source: KnowledgeSourceRecord = {
    sourceId,
    title,
    topic,
    sourceType,
    ...origins,
    rawPath,
    wikiPath,
    size,
    status: statusWithoutText(extraction) ?? ownStatus,
    stage: extraction.extractionStage && STAGES[extraction.extractionStage],
    ...extraction,
    labels: labelling.labels,
    tags: labelling.tags,
    keywords: labelling.keywords,
    scopeIds: scopeIdsOf(topic, labelling),
    permissionTags: labelling.permissionTags,
    pageIds: [pageId],
    contentHash: hash,
    originalHash: hash,
    originalFileHash: input.originalFileHash?.trim() || undefined,
    readers: READERS,
    createdAt: previous?.createdAt ?? now,
    updatedAt: now,
    lastIndexedAt: now,
  }
  // The page's hash is that of the summary, not of the source text, which the source record has.
  const page: KnowledgePageRecord = {
    pageId,
    path: wikiPath,
    title,
    type: 'summary',
    sourceIds: [sourceId],
    aliases: [],
    ...labelling,
    contentHash: contentHash(summary),
    updatedAt: now,
  }
  register(root, manifest, source, page, previous)
  appendLog(root, `ingest | ${title} (${wikiPath})`)

  const { index, manifest: manifestPath, searchIndex } = RELATIVE_PATHS
  return {
    status: 'ok',
    message: '知识已写入本地职业知识库。',
    source: { ...source, id: sourceId },
    paths: { raw: rawPath, wiki: wikiPath, index, manifest: manifestPath, searchIndex },
    next: '需要长期复用的概念可继续拆分为主题知识页；回答时请检索本地职业知识库并引用对应知识文件。',
  }
}

function findSource(workspaceRoot: string, { sourcePath, url, isWithoutLinks }: KnowledgeIngestInput) {
  if (sourcePath?.trim()) {
    const place = placeInside(workspaceRoot, sourcePath.trim())
    // The workspace may itself lie behind a link, so its real path is joined with the relative
    // one. If 'notes.md' is a link to '.env', the real path ends in '.env', differs from this
    // place, and the ingest stops before anything is read.
    const ownPlace = () => join(realpathSync.native(workspaceRoot), relative(workspaceRoot, place.path))
    if (isWithoutLinks && place.realPath !== ownPlace())
      throw new Error(`${place.path} was exchanged before it was read`)
    return place
  }
  throw new Error(
    url?.trim() ? '当前本地知识导入仅支持本机文件，请先保存网页内容后再导入。' : '请提供要导入的本地文件。',
  )
}

function extractionOf(input: KnowledgeIngestInput, reading: KnowledgeSourceReading): KnowledgeExtraction {
  // Drops NaN and the infinities too, which JSON would store as null.
  const finite = (value: number | undefined) => (Number.isFinite(value) ? value : undefined)
  const given = {
    extractionStatus: input.extractionStatus,
    extractionStage: input.extractionStage,
    extractionMediaType: input.extractionMediaType?.trim() || undefined,
    extractionExtractor: input.extractionExtractor?.trim() || undefined,
    extractionReason: userSafeKnowledgeReason(input.extractionReason),
    extractedTextChars: finite(input.extractedTextChars),
    extractionProgress: finite(input.extractionProgress),
    queryable: input.queryable,
  }
  // The caller may report extracted text although the reader could only give a reference. The
  // reader wins then: 'extracted' with `queryable: true` becomes 'ref' with `queryable: false` and
  // the reader's reason. A status that already stands for no text is kept as given.
  const promisesText = !statusWithoutText(given) && (given.extractionStatus !== undefined || given.queryable)
  return reading.kind === 'ref' && promisesText
    ? { ...given, extractionStatus: 'ref', extractionReason: reading.reason, queryable: false }
    : given
}

function writePages(
  root: string,
  subject: PageSubject,
  reading: KnowledgeSourceReading,
  file: { path: string; size: number },
) {
  const write = (folder: string, name: string, text: string) => {
    mkdirSync(join(root, folder), { recursive: true })
    // An existing file is never overwritten. The earlier pages stay whole until the manifest names
    // the new ones.
    const path = uniquePath(join(root, folder), name)
    writeFileSync(path, text)
    return relativePathFrom(root, path)
  }
  // 255 less 234 leaves 21 bytes for the date, the number and ".md". The summary gets the same
  // name without the date.
  const name = `${slugOf(subject.title, 'knowledge', MAX_SLUG_BYTES)}.md`
  const [rawFolder, raw] =
    reading.kind === 'text'
      ? [
          `${RELATIVE_PATHS.raw}/${slugOf(subject.topic, 'general', MAX_SLUG_BYTES)}`,
          buildRawMarkdown(subject, reading.content),
        ]
      : [RELATIVE_PATHS.rawRefs, buildRefMarkdown(subject, file, subject.extractionReason ?? reading.reason)]
  const rawPath = write(rawFolder, `${today()}-${name}`, raw)
  const summary = buildSummaryMarkdown(subject, reading)
  return { rawPath, wikiPath: write(RELATIVE_PATHS.summaries, name, summary), summary }
}

/** The search index comes last: a page that is written or removed after it makes it stale. */
function register(
  root: string,
  earlier: KnowledgeManifest,
  source: KnowledgeSourceRecord,
  page: KnowledgePageRecord,
  previous: KnowledgeSourceRecord | undefined,
): void {
  const { sourceId, rawPath, wikiPath } = source
  // A new title or a numbered name gives a new page id, so the ids of the previous state must be
  // listed as well, or its page record would stay beside the new one.
  const replacedPageIds = [page.pageId, ...(previous?.pageIds ?? [])]
  const stays = ({ pageId, sourceIds }: KnowledgePageRecord) =>
    !replacedPageIds.includes(pageId) && !sourceIds.includes(sourceId)
  // The previous state counts too: a source that stops being searchable still has chunks to be
  // taken out. When neither state is searchable, `updatedAt` stays, and the search index that was
  // built for it remains current.
  const changesSearch = [source, previous ?? source].some(isKnowledgeSourceSearchable)
  const manifest = {
    ...earlier,
    ...(changesSearch && { updatedAt: isoNow() }),
    sources: [...earlier.sources.filter(other => other.sourceId !== sourceId), source],
    pages: [...earlier.pages.filter(stays), page],
  }
  // Written before the old files go. A stop between the two steps leaves surplus files, but no
  // manifest that names deleted ones.
  writeManifest(root, manifest)
  // A new file has the name of an old one when that was missing.
  const outdated = [previous?.rawPath, previous?.wikiPath].filter(path => path !== rawPath && path !== wikiPath)
  // On a first ingest both entries are undefined, and the deletion skips them.
  deleteKnowledgeOwnedFiles(root, outdated)
  rebuildIndex(root, manifest)
  if (changesSearch) searchIndexOf(root).rebuild(manifest)
  else currentSearchIndex(root)
}
