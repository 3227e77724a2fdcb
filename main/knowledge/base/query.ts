/*
 * Answers a question from the indexed pages of one knowledge base. The two entry points differ
 * only in where the index comes from: one uses it only if it is current, the other rebuilds it
 * when it is not. Both hand over to the same search, which drops chunks that fail the filters, has
 * the rest scored and turns the best into matches. An empty result has a status of its own, so
 * look at that first.
 */
import type { KnowledgeTags } from '../../../common/knowledge/records'
import { type IndexedPage, type PageChunk, type PagedIndex, toSearchChunk } from './index-file'
import { RELATIVE_PATHS } from './layout'
import { flattenTags, normalizeKnowledgeTags, normalizeStringList, TAG_FIELDS } from './metadata'
import { containsValue, findBestChunks, type ScoredChunk } from './scoring'
import { currentSearchIndex, searchIndexOf } from './search-index'

const DEFAULT_QUERY_LIMIT = 5
const MAX_QUERY_LIMIT = 10

/**
 * A page has to pass each filter given. One shared id is enough for sourceIds and pageIds, but
 * labels and tag values must all be on the page.
 */
export interface KnowledgeQueryInput {
  question: string
  /** A piece of a path, title, heading, id, label, tag or keyword. */
  scope?: string
  sourceIds?: string[]
  pageIds?: string[]
  labels?: string[]
  tags?: KnowledgeTags
  explain?: boolean
  limit?: number
}

type Filters = ReturnType<typeof filtersOf>
/**
 * In the order in which toMatch tries them: a match reports the first that holds.
 */
type EvidenceType = 'exact_title_match' | 'tag_match' | 'keyword_exact' | 'scope_match' | 'weak_keyword'
export type KnowledgeQueryMatch = ReturnType<typeof toMatch>
export type KnowledgeQueryResult = ReturnType<typeof search>

/** Changes nothing: an index that is not current counts as empty. */
export const queryKnowledgeBase = (root: string, input: KnowledgeQueryInput): KnowledgeQueryResult =>
  search(input, () => searchIndexOf(root).ifCurrent())

/** Copied data or a crash leave the index behind, and a partner's agent has no tool to mend it. */
export const answerKnowledgeQuery = (root: string, input: KnowledgeQueryInput): KnowledgeQueryResult =>
  search(input, () => currentSearchIndex(root))

/**
 * findIndex runs after the question is checked, so a blank one throws before an index is read or
 * rebuilt.
 */
function search(input: KnowledgeQueryInput, findIndex: () => PagedIndex | undefined) {
  const question = input.question.trim()
  if (!question) throw new Error('knowledge_query requires question.')
  // Without a limit it is 5, while 0 gives 1, 3.7 gives 3 and 25 gives 10.
  const limit = Math.floor(Math.min(MAX_QUERY_LIMIT, Math.max(1, input.limit ?? DEFAULT_QUERY_LIMIT)))
  const filters = filtersOf(input)
  const { pages = [], updatedAt } = findIndex() ?? {}
  // Pages left without chunks go, and the scorer weighs how rare a word is among the passing
  // chunks alone.
  const passing = pages
    .map(page => ({ page, chunks: passingChunks(page, filters) }))
    .filter(({ chunks }) => chunks.length > 0)
  // Counts bare headings too, which passingChunks takes out, so filteredChunks can be smaller even
  // when no filter is set.
  const totalChunks = pages.reduce((sum, { chunks }) => sum + chunks.length, 0)
  const filteredChunks = passing.reduce((sum, { chunks }) => sum + chunks.length, 0)
  const matches = findBestChunks(question, passing, filters, limit).map(scored =>
    toMatch(scored, question.toLowerCase(), filters),
  )
  // One citation for each file, placed by its best match: matches from a.md, b.md and a.md give
  // two.
  const citations = matches
    .filter(({ path }, place) => matches.findIndex(match => match.path === path) === place)
    .map(({ pageId, path, title }) => ({ pageId, path, title }))
  const explanation = input.explain && { diagnostics: diagnose(filters, matches, totalChunks, filteredChunks) }
  if (matches.length === 0) {
    return {
      status: 'no_knowledge' as const,
      message: '本地职业知识库没有找到足够相关的内容。',
      question,
      suggestion: '请先导入相关本地资料，或明确要查询的知识主题。',
      citations,
      matches,
      ...explanation,
    }
  }
  return {
    status: 'ok' as const,
    question,
    mode: 'keyword',
    guidance: '请仅基于 matches 中的本地知识内容回答；回答必须引用 citations 中的本地知识文件。',
    citations,
    matches,
    index: { path: RELATIVE_PATHS.searchIndex, chunkCount: totalChunks, updatedAt },
    ...explanation,
  }
}

/**
 * A missing or blank scope becomes an empty string, which means no scope from here on.
 */
const filtersOf = (input: KnowledgeQueryInput) => ({
  sourceIds: normalizeStringList(input.sourceIds),
  pageIds: normalizeStringList(input.pageIds),
  labels: normalizeStringList(input.labels),
  tags: normalizeKnowledgeTags(input.tags),
  scope: input.scope?.trim().toLowerCase() ?? '',
})

function passingChunks(page: IndexedPage, { sourceIds, pageIds, labels, tags, scope }: Filters): readonly PageChunk[] {
  const passes =
    (sourceIds.length === 0 || page.sourceIds.some(id => sourceIds.includes(id))) &&
    (pageIds.length === 0 || pageIds.includes(page.pageId)) &&
    labels.every(label => containsValue(page.labels, label)) &&
    TAG_FIELDS.every(field => tags[field]?.every(value => containsValue(page.tags[field], value)) ?? true)
  if (!passes) return []
  // The neighbour comes from the page's full list. The last chunk has none and stays, so a page
  // with a single chunk keeps it.
  const chunks = page.chunks.filter((chunk, place) => !isMereHeading(chunk, page.title, page.chunks[place + 1]))
  if (!scope) return chunks
  const isInScope = (text: string) => text.toLowerCase().includes(scope)
  const names = [page.path, page.title, page.pageId, page.sourceIds, page.labels, page.keywords, flattenTags(page.tags)]
  // A scope found in a name of the page lets its chunks through together; otherwise a chunk needs
  // it in its own heading path.
  return names.flat().some(isInScope) ? chunks : chunks.filter(({ headingPath }) => isInScope(headingPath))
}

/** It would take a match's place from a text that says more: the title and what stands below it name it too. */
const isMereHeading = ({ headingPath, text }: PageChunk, title: string, next: PageChunk | undefined): boolean =>
  next !== undefined &&
  headingPath.endsWith(text) &&
  (text === `# ${title}` || `${next.headingPath} > `.startsWith(`${headingPath} > `))

function toMatch(scored: ScoredChunk, phrase: string, { scope }: Filters) {
  const { page, score, matchedLabels, matchedTags } = scored
  const { title, path, chunkId, pageId, sourceIds, headingPath, charStart, charEnd, text } = toSearchChunk(
    page,
    scored.chunk,
  )
  const hasPhrase = (within: string) => within.toLowerCase().includes(phrase)
  const isInTitle = hasPhrase(title)
  const isInText = [text, headingPath, page.keywords.join(' ')].some(hasPhrase)
  const [hasLabels, hasTags] = [matchedLabels.length > 0, flattenTags(matchedTags).length > 0]
  // The order decides: a question that stands in both title and text is an exact_title_match, and
  // matched labels or tags outrank a phrase in the text.
  const evidenceType: EvidenceType =
    (isInTitle && 'exact_title_match') ||
    ((hasLabels || hasTags) && 'tag_match') ||
    (isInText && 'keyword_exact') ||
    (scope ? 'scope_match' : 'weak_keyword')
  // Unlike evidenceType, these don't exclude each other: a match lists each reason that holds.
  const reasons = [
    isInTitle && 'title contains the exact query phrase',
    isInText && 'chunk text, heading, or keywords contain the query phrase',
    hasLabels && 'labels matched the query or filters',
    hasTags && 'controlled tags matched the query or filters',
    scope !== '' && 'scope matched path, title, heading, source, page, tag, or keyword',
    scored.hasPieces && 'lexical tokens matched local wiki text',
  ]
  return {
    title,
    path,
    chunkId,
    pageId,
    sourceIds,
    headingPath,
    charStart,
    charEnd,
    score,
    snippet: withoutHalves(scored.snippet).replace(/\s+/g, ' ').trim(),
    evidenceType,
    confidenceBand: confidenceBand(score, evidenceType),
    matchedLabels,
    matchedTags,
    whyMatched: reasons.filter(reason => reason !== false),
  }
}

/**
 * Either evidence or score can lift a match: weak_keyword with 10 points is medium and with 24
 * strong, while tag_match with 3 points is still medium.
 */
function confidenceBand(score: number, evidence: EvidenceType): 'strong' | 'medium' | 'weak' {
  if (evidence === 'exact_title_match' || score >= 24) return 'strong'
  return evidence === 'tag_match' || evidence === 'keyword_exact' || score >= 8 ? 'medium' : 'weak'
}

/** Chunks and snippets are cut by code units, also through an emoji, and a model's endpoint refuses half of one. */
const withoutHalves = (text: string): string => text.replace(/\p{Surrogate}/gu, '')

/**
 * Filters are told as counts, not values. The matches come sorted by score, so the first one gives
 * the top band, and without matches that field is absent.
 */
const diagnose = (filters: Filters, matches: KnowledgeQueryMatch[], totalChunks: number, filteredChunks: number) => ({
  mode: 'keyword',
  totalChunks,
  filteredChunks,
  candidateCount: matches.length,
  returnedCount: matches.length,
  filters: {
    sourceIds: filters.sourceIds.length,
    pageIds: filters.pageIds.length,
    labels: filters.labels.length,
    tagFields: Object.keys(filters.tags).length,
    hasScope: filters.scope !== '',
  },
  ...(matches[0] && { topConfidenceBand: matches[0].confidenceBand }),
})
