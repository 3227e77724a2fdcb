import { cutText } from '../../../common/cut-text'
import type { KnowledgeTags } from '../../../common/knowledge/records'
import { type QuestionPiece, questionPieces } from '../../../common/question-pieces'
import type { IndexedPage, PageChunk } from './index-file'
import { flattenTags, mergeKnowledgeTags, normalizeStringList, tagsFrom } from './metadata'
import { MAX_PIECES, PieceFinder } from './piece-finder'

const POINTS = {
  /** For a text that has every piece of the question, close together. */
  wholeQuestion: 30,
  matchedValue: 6,
  phraseInTitle: 20,
  phraseInHeading: 12,
  phraseInText: 8,
  scope: 4,
}

/** As if the text said it so often. */
const HITS_IN_HEADING = 2
const HITS_IN_TITLE = 1
/** The fifth time says little more than the second, and a long text says everything somewhere. */
const DAMPING = 1.2
const LENGTH_SHARE = 0.5
/** What nothing here has may be the very thing asked for, or two characters that only meet in the question. */
const SHARE_OF_ABSENT = 0.25
/** Only these are looked at closely. Without the second limit, one long document would take all places. */
const CANDIDATES = 60
const CANDIDATES_OF_PAGE = 12
/** What each further passage of a document loses, so that the others are heard. */
const LOSS_OF_NEXT = 0.07
/** The same for a further part of a passage. */
const LOSS_OF_PART = 0.25

/** What is shown of a text: a model reads no more of it. */
const SNIPPET_LENGTH = 260
const SNIPPET_BEFORE = 70
/** How far apart the pieces in one snippet may begin. The rest is for what stands behind them. */
const SNIPPET_REACH = 120
/** Less than this of a longer cell says nothing. */
const MIN_CELL_LENGTH = 30

export interface PassingChunks {
  page: IndexedPage
  chunks: readonly PageChunk[]
}

export interface ScoredChunk {
  page: IndexedPage
  chunk: PageChunk
  score: number
  hasPieces: boolean
  snippet: string
  matchedLabels: string[]
  matchedTags: KnowledgeTags
}

export interface ScoringFilters {
  labels: readonly string[]
  tags: KnowledgeTags
  scope: string
}

interface PagePoints extends Pick<ScoredChunk, 'matchedLabels' | 'matchedTags'> {
  points: number
}

interface Candidate extends PagePoints {
  page: IndexedPage
  chunk: PageChunk
  pieces: number
}

const lower = (text: string): string => text.toLowerCase()

export const containsValue = (values: readonly string[] | undefined, wanted: string): boolean =>
  values?.some(value => lower(value) === lower(wanted)) ?? false

/** How much it says that a text has something, when so many of all have it. */
const rarity = (texts: number, having: number): number => Math.log(1 + (texts - having + 0.5) / (having + 0.5))

/**
 * Two Chinese characters from two words, such as "以卸" in "可以卸载", are rare and say nothing. What is rarer than the
 * pairs that it shares a character with counts no more than these.
 */
function worthOfPieces(pieces: readonly QuestionPiece[], having: Uint32Array, texts: number): Float64Array {
  const rarities = Array.from(having, own => rarity(texts, own))
  const overlaps = (first: number) => {
    const [one, next] = [pieces[first], pieces[first + 1]]
    return one?.endsWord === 'no' && next?.startsWord === false && one.text.at(-1) === next.text[0]
  }
  return Float64Array.from(rarities, (own, piece) => {
    const beside = [overlaps(piece - 1) ? rarities[piece - 1] : 0, overlaps(piece) ? rarities[piece + 1] : 0]
    return Math.min(own, Math.max(...beside.map(other => other ?? 0)) || own)
  })
}

/** The chunks that answer a question best. Each piece of the question counts by how rare it is among these chunks. */
export function findBestChunks(
  question: string,
  passing: readonly PassingChunks[],
  filters: ScoringFilters,
  limit: number,
): ScoredChunk[] {
  const phrase = lower(question)
  const pieces = questionPieces(question).slice(0, MAX_PIECES)
  const finder = new PieceFinder(pieces)
  const { hits, having, total, averageLength } = countHits(finder, pieces.length, passing)
  const worth = worthOfPieces(pieces, having, total)
  const wholeWorth = worth.reduce((sum, own, piece) => sum + own * (having[piece] ? 1 : SHARE_OF_ABSENT), 0)

  const candidates: Candidate[] = []
  let row = 0
  const texts = pieces.map(({ text }) => text)
  for (const { page, chunks } of passing) {
    const own = pointsOfPage(page, phrase, texts, filters)
    const ofPage: Candidate[] = []
    for (const chunk of chunks) {
      const length = 1 - LENGTH_SHARE + (LENGTH_SHARE * chunk.lowerText.length) / averageLength
      const sum = worthOfHits(hits, row, worth, DAMPING * length)
      row += worth.length
      const points = own.points + (POINTS.wholeQuestion * sum) / wholeWorth
      if (points > (candidates[CANDIDATES - 1]?.points ?? 0)) {
        keepBest(ofPage, { ...own, page, chunk, points, pieces: sum }, CANDIDATES_OF_PAGE)
      }
    }
    for (const candidate of ofPage) keepBest(candidates, candidate, CANDIDATES)
  }

  const showPart = (candidate: Candidate, shown: readonly string[]): ScoredChunk => {
    const { page, chunk, points, pieces: found, matchedLabels, matchedTags } = candidate
    const part = bestPart(finder, worth, chunk, shown)
    const score =
      (points + (POINTS.wholeQuestion * part.worth) / wholeWorth) / 2 +
      (lower(chunk.headingPath).includes(phrase) ? POINTS.phraseInHeading : 0) +
      (chunk.lowerText.includes(phrase) ? POINTS.phraseInText : 0)
    return { page, chunk, score, hasPieces: found > 0, snippet: part.snippet, matchedLabels, matchedTags }
  }
  const best = candidates
    .map(candidate => showPart(candidate, []))
    .sort(byScore)
    .filter(isNewAmong())
    .map(lessForNext())
    .sort(byScore)
    .slice(0, limit)
  // A short document is a single chunk, and may answer in another part than the one that has most of the question.
  for (const { chunk, score } of best) {
    const candidate = best.length < 2 * limit && candidates.find(other => other.chunk === chunk)
    if (!candidate) break
    const shown = best.flatMap(other => (other.chunk === chunk ? other.snippet : []))
    const next = showPart(candidate, shown)
    if (next.snippet) best.push({ ...next, score: Math.min(next.score, score) * (1 - LOSS_OF_PART) })
  }
  return best
    .sort(byScore)
    .filter(isNewAmong())
    .slice(0, limit)
    .map(scored => ({ ...scored, score: Math.max(1, Math.round(scored.score)) }))
}

const byScore = (one: ScoredChunk, other: ScoredChunk): number => other.score - one.score

function worthOfHits(hits: Uint8ClampedArray, row: number, worth: Float64Array, damping: number): number {
  let sum = 0
  for (let piece = 0; piece < worth.length; piece++) {
    const count = hits[row + piece] ?? 0
    sum += ((worth[piece] ?? 0) * count) / (count + damping)
  }
  return sum * (1 + DAMPING)
}

/** Of equal ones, the earlier stays before the later. */
function keepBest(best: Candidate[], candidate: Candidate, limit: number): void {
  if (best.length === limit && candidate.points <= (best.at(-1)?.points ?? 0)) return
  best.splice(best.findLastIndex(({ points }) => points >= candidate.points) + 1, 0, candidate)
  best.splice(limit)
}

function lessForNext(): (scored: ScoredChunk) => ScoredChunk {
  const shown = new Map<IndexedPage, number>()
  return scored => {
    const earlier = shown.get(scored.page) ?? 0
    shown.set(scored.page, earlier + 1)
    return { ...scored, score: scored.score * (1 - LOSS_OF_NEXT) ** earlier }
  }
}

/** Neighbours share their edges, and a passage that is shown twice takes the place of another one. */
function isNewAmong(): (scored: { page: IndexedPage; snippet: string }) => boolean {
  const shown = new Map<IndexedPage, string[]>()
  return ({ page, snippet }) => {
    const others = shown.get(page) ?? []
    shown.set(page, [...others, snippet])
    const middle = (text: string) => text.slice(SNIPPET_BEFORE, SNIPPET_BEFORE + 80) || text
    return !others.some(other => other.includes(middle(snippet)) || snippet.includes(middle(other)))
  }
}

/** For each chunk a row with how often it has each piece, and how many chunks have that. */
function countHits(finder: PieceFinder, width: number, passing: readonly PassingChunks[]) {
  const total = passing.reduce((sum, { chunks }) => sum + chunks.length, 0)
  const hits = new Uint8ClampedArray(total * width)
  const having = new Uint32Array(width)
  const ofPage = new Uint8ClampedArray(width)
  const above = new Uint8ClampedArray(width)
  let [row, length] = [0, 0]
  for (const { page, chunks } of passing) {
    finder.count(lower([page.title, ...page.labels, ...page.keywords].join('\n')), ofPage.fill(0), 0)
    let heading: string | undefined
    for (const { headingPath, lowerText } of chunks) {
      if (headingPath !== heading) {
        finder.count(lower(headingPath), above.fill(0), 0)
        for (let piece = 0; piece < width; piece++) {
          above[piece] = (ofPage[piece] ?? 0) * HITS_IN_TITLE + (above[piece] ?? 0) * HITS_IN_HEADING
        }
        heading = headingPath
      }
      hits.set(above, row)
      finder.count(lowerText, hits, row)
      countHaving(having, hits, row)
      row += width
      length += lowerText.length
    }
  }
  return { hits, having, total, averageLength: length / Math.max(1, total) }
}

function countHaving(having: Uint32Array, hits: Uint8ClampedArray, row: number): void {
  for (let piece = 0; piece < having.length; piece++) {
    having[piece] = (having[piece] ?? 0) + Math.min(1, hits[row + piece] ?? 0)
  }
}

function pointsOfPage(
  page: IndexedPage,
  phrase: string,
  pieces: readonly string[],
  filters: ScoringFilters,
): PagePoints {
  const touches = (value: string) => phrase.includes(value) || pieces.some(piece => value.includes(piece))
  /** Those that a filter asks for, then those that the question touches. */
  const matching = (values: readonly string[] = [], required: readonly string[] = []) => [
    ...values.filter(value => containsValue(required, value)),
    ...values.filter(value => touches(lower(value))),
  ]
  const matchedLabels = normalizeStringList(matching(page.labels, filters.labels))
  const hasTags = Object.keys(page.tags).length > 0
  const matchedTags = hasTags
    ? mergeKnowledgeTags(tagsFrom(field => matching(page.tags[field], filters.tags[field])))
    : {}
  const points =
    (matchedLabels.length + flattenTags(matchedTags).length) * POINTS.matchedValue +
    (lower(page.title).includes(phrase) ? POINTS.phraseInTitle : 0) +
    (filters.scope ? POINTS.scope : 0)
  return { points, matchedLabels, matchedTags }
}

/**
 * The part of a text in which the rarest pieces stand together, outside of what is shown already. A heading has nearly
 * always some, and is no answer.
 */
function bestPart(
  finder: PieceFinder,
  worth: Float64Array,
  { text, headingPath }: PageChunk,
  shown: readonly string[],
) {
  const [firstLine = ''] = text.split('\n', 1)
  const body = (headingPath.endsWith(firstLine) && text.slice(firstLine.length).trim()) || text
  const isShown = (place: number) =>
    shown.some(snippet => {
      const start = body.indexOf(snippet)
      return start < 0 || (place >= start && place < start + snippet.length)
    })
  const hits = finder.find(lower(body)).filter(({ place }) => !isShown(place))
  if (shown.length > 0 && hits.length === 0) return { worth: 0, snippet: '' }
  let best = { worth: 0, place: 0, reach: 0, row: '' }
  let rowEnd = 0
  for (const [first, { place }] of hits.entries()) {
    if (place < rowEnd) continue
    const row = longRowAt(body, place)
    rowEnd = row ? body.lastIndexOf('\n', place) + 1 + row.length : 0
    const end = row ? rowEnd : place + SNIPPET_REACH
    const together = new Set<number>()
    let [sum, reach] = [0, 0]
    for (let index = first; index < hits.length; index++) {
      const hit = hits[index]
      if (!hit || hit.place > end) break
      if (together.has(hit.piece)) continue
      together.add(hit.piece)
      sum += worth[hit.piece] ?? 0
      reach = hit.place - place
    }
    if (sum > best.worth || (sum === best.worth && reach < best.reach)) best = { worth: sum, place, reach, row }
  }
  return { worth: best.worth, snippet: best.row ? askedCells(finder, worth, best.row) : snippetAt(body, best.place) }
}

/** The row of a table that is too long to be shown, or nothing. */
function longRowAt(text: string, place: number): string {
  const start = text.lastIndexOf('\n', place) + 1
  if (!text.startsWith('| ', start)) return ''
  const row = text.slice(start, (text.indexOf('\n', place) + 1 || text.length + 1) - 1)
  return row.length > SNIPPET_LENGTH ? row : ''
}

/** Of a row with many columns: what was asked for may stand far from the name that it was asked by. */
function askedCells(finder: PieceFinder, worth: Float64Array, row: string): string {
  const cells = row.slice('| '.length, -' |'.length).split(' | ')
  const left = cells.map((text, column) => ({
    text,
    column,
    pieces: finder.find(lower(text)).map(({ piece }) => piece),
  }))
  const shown: { text: string; column: number }[] = []
  const told = new Set<number>()
  /** What a cell adds to those that are shown. */
  const worthOf = (pieces: readonly number[]) =>
    [...new Set(pieces)].reduce((sum, piece) => sum + (told.has(piece) ? 0 : (worth[piece] ?? 0)), 0)
  let room = SNIPPET_LENGTH
  while (left.length > 0 && room >= MIN_CELL_LENGTH) {
    const values = left.map(({ pieces }) => worthOf(pieces))
    const [cell] = left.splice(values.indexOf(Math.max(...values)), 1)
    if (!cell) break
    const { text, column, pieces } = cell
    for (const piece of pieces) told.add(piece)
    shown.push({ column, text: text.length > room ? cutText(text, room).replace(TORN_END, '') : text })
    room -= text.length + ' | '.length
  }
  const inOrder = shown.sort((one, other) => one.column - other.column).map(({ text }) => text)
  return `| ${inOrder.join(' | ')} |`
}

const TORN_BEGINNING = /^[\w.,:%/-]+/
const TORN_END = /(?<![\w.,:%/-])[\w.,:%/-]+$/

/**
 * With some sentences before the place, or from the beginning of a table's row. Half a number or word at an edge would be
 * quoted as a whole one.
 */
function snippetAt(text: string, place: number): string {
  const earliest = Math.max(0, Math.min(place - SNIPPET_BEFORE, text.length - SNIPPET_LENGTH))
  const before = text.slice(earliest, place)
  const row = before.lastIndexOf('\n| ') + 1
  const sentence = /[\n。！？；]|[.!?]\s/.exec(before)
  const start =
    row ||
    (earliest === 0
      ? 0
      : sentence
        ? sentence.index + sentence[0].length
        : (TORN_BEGINNING.exec(before)?.[0].length ?? 0))
  const piece = text.slice(earliest + start, earliest + start + SNIPPET_LENGTH)
  return TORN_BEGINNING.test(text.slice(earliest + start + SNIPPET_LENGTH)) ? piece.replace(TORN_END, '') : piece
}
