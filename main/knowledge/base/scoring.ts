import type { KnowledgeTags } from '../../../common/knowledge/records'
import type { IndexedPage, PageChunk } from './index-file'
import { flattenTags, mergeKnowledgeTags, normalizeStringList, tagsFrom } from './metadata'

const POINTS = {
  tokenInTitle: 5,
  tokenInHeading: 3,
  tokenInPath: 2,
  tokenInLabels: 5,
  tokenInKeywords: 4,
  matchedValue: 6,
  phraseInTitle: 20,
  phraseInHeading: 12,
  phraseInText: 8,
  scope: 4,
}
const MAX_COUNTED_PHRASES = 5
const TABLE_SIZE = 1 << 14

/** The whole question, its words, and all pieces of two to four characters of its Chinese, which has no blanks. */
export function queryTokens(question: string): string[] {
  const phrase = question.toLowerCase()
  const tokens = new Set([phrase, ...phrase.split(/[^\p{L}\p{N}]+/u)])
  for (const [run] of phrase.matchAll(/\p{Script=Han}{2,}/gu)) {
    const characters = [...run]
    for (const size of [2, 3, 4]) {
      for (let start = 0; start + size <= characters.length; start++) {
        tokens.add(characters.slice(start, start + size).join(''))
      }
    }
  }
  return [...tokens].filter(token => token.length >= 2)
}

const slotOf = (first: number, second: number): number => (first * 733 + second) & (TABLE_SIZE - 1)

/** The slot of a longer beginning, from that of the one before. */
const nextSlot = (slot: number, unit = 0): number => (slot * 31 + unit) & (TABLE_SIZE - 1)

/** Two code units as one number. */
const pairOf = (first = 0, second = 0): number => first | (second << 16)

interface CountedToken {
  text: string
  /** Its first four code units; the mask says how many of the last two it has. Most tokens have no more. */
  head: number
  tail: number
  tailMask: number
  length: number
  isFirst: boolean
  lastEnd: number
  /** Another one in the same slot. */
  next: CountedToken | undefined
}

/** Counts all tokens in one pass over a text. The hits of one token don't overlap; those of two may. */
class TokenCounter {
  /** How often the first token stood in the last text. */
  firstTokenHits = 0
  /** By their first two characters. The flags are apart, so that the pass reads nothing but a few kilobytes. */
  private readonly isUsed = new Uint8Array(TABLE_SIZE)
  private readonly slots = new Array<CountedToken | undefined>(TABLE_SIZE).fill(undefined)
  /** What the tokens of two, three and more units are worth in a chunk's text, by the slot of up to four units. */
  private readonly worthOfTwo = new Uint32Array(TABLE_SIZE)
  private readonly worthOfThree = new Uint32Array(TABLE_SIZE)
  private readonly worthOfMore = new Uint32Array(TABLE_SIZE)
  /** Places count on from text to text, so that nothing has to be reset. */
  private offset = 0
  private units = new Uint16Array(0)
  private bytes = Buffer.alloc(0)
  private candidates = new Int32Array(0)

  constructor(tokens: readonly string[]) {
    for (const [index, text] of tokens.entries()) {
      const [a = 0, b = 0, c, d] = text.split('', 4).map(unit => unit.charCodeAt(0))
      const slot = slotOf(a, b)
      const { length } = text
      const tailMask = pairOf(length > 2 ? 0xffff : 0, length > 3 ? 0xffff : 0)
      const [head, tail, next] = [pairOf(a, b), pairOf(c, d), this.slots[slot]]
      this.isUsed[slot] = 1
      this.slots[slot] = { text, head, tail, tailMask, length, isFirst: index === 0, lastEnd: 0, next }
      const [table, place] =
        length === 2
          ? [this.worthOfTwo, slot]
          : length === 3
            ? [this.worthOfThree, nextSlot(slot, c)]
            : [this.worthOfMore, nextSlot(nextSlot(slot, c), d)]
      table[place] = (table[place] ?? 0) + 1 + (index === 0 ? POINTS.phraseInText : 0)
    }
  }

  /** Never less than the points of a chunk's text, and seldom much more. It compares nothing, so it is far quicker. */
  mostPoints(text: string): number {
    const found = this.findCandidates(text)
    const { units, candidates, worthOfTwo, worthOfThree, worthOfMore } = this
    let points = 0
    for (let number = 0; number < found; number++) {
      const place = candidates[number] ?? 0
      const two = slotOf(units[place] ?? 0, units[place + 1] ?? 0)
      const three = nextSlot(two, units[place + 2])
      points +=
        (worthOfTwo[two] ?? 0) + (worthOfThree[three] ?? 0) + (worthOfMore[nextSlot(three, units[place + 3])] ?? 0)
    }
    return points
  }

  count(text: string): number {
    const found = this.findCandidates(text)
    const { units, candidates, slots, offset } = this
    this.firstTokenHits = 0
    this.offset += text.length
    let hits = 0
    for (let number = 0; number < found; number++) {
      const place = candidates[number] ?? 0
      const head = pairOf(units[place], units[place + 1])
      const tail = pairOf(units[place + 2], units[place + 3])
      for (let token = slots[slotOf(head & 0xffff, head >>> 16)]; token; token = token.next) {
        const end = place + token.length
        if (((head ^ token.head) | ((tail & token.tailMask) ^ token.tail)) !== 0 || end > text.length) continue
        if (offset + place < token.lastEnd || (token.length > 4 && !text.startsWith(token.text, place))) continue
        token.lastEnd = offset + end
        if (token.isFirst) this.firstTokenHits++
        hits++
      }
    }
    return hits
  }

  /** Notes where a token may begin. There is no `if` in the loop: common words make it too hard to predict. */
  private findCandidates(text: string): number {
    const { length } = text
    if (length + 2 > this.units.length) {
      this.units = new Uint16Array(2 * length + 2)
      this.bytes = Buffer.from(this.units.buffer)
      this.candidates = new Int32Array(this.units.length)
    }
    this.bytes.write(text, 'utf16le')
    const { isUsed, units, candidates } = this
    let found = 0
    let unit = units[0] ?? 0
    for (let place = 1; place < length; place++) {
      const next = units[place] ?? 0
      candidates[found] = place - 1
      found += isUsed[slotOf(unit, next)] ?? 0
      unit = next
    }
    return found
  }
}

export interface ScoredChunk {
  page: IndexedPage
  chunk: PageChunk
  score: number
  tokenPoints: number
  matchedLabels: string[]
  matchedTags: KnowledgeTags
}

const lower = (text: string): string => text.toLowerCase()

export const containsValue = (values: readonly string[] | undefined, wanted: string): boolean =>
  values?.some(value => lower(value) === lower(wanted)) ?? false

/** Gives the points of one question. */
export class Scorer {
  readonly phrase: string
  readonly tokens: readonly string[]
  private readonly counter: TokenCounter

  constructor(
    question: string,
    private readonly filters: { labels: readonly string[]; tags: KnowledgeTags; scope: string },
  ) {
    this.phrase = lower(question)
    this.tokens = queryTokens(question)
    this.counter = new TokenCounter(this.tokens)
  }

  /**
   * The chunks have passed the filters; those that can't get more points than `toBeat` may be left out. What is the
   * same for a whole page or section is counted once.
   */
  score(page: IndexedPage, chunks: readonly PageChunk[], toBeat: number): ScoredChunk[] {
    const { counter, phrase, filters } = this
    const matchedLabels = normalizeStringList(this.matching(page.labels, filters.labels))
    const matchedTags = mergeKnowledgeTags(tagsFrom(field => this.matching(page.tags[field], filters.tags[field])))
    const pageTokenPoints =
      counter.count(lower(page.title)) * POINTS.tokenInTitle +
      counter.count(lower(page.path)) * POINTS.tokenInPath +
      counter.count(lower(page.labels.join(' '))) * POINTS.tokenInLabels +
      counter.count(lower(page.keywords.join(' '))) * POINTS.tokenInKeywords
    const pagePoints =
      (matchedLabels.length + flattenTags(matchedTags).length) * POINTS.matchedValue +
      (lower(page.title).includes(phrase) ? POINTS.phraseInTitle : 0) +
      (filters.scope ? POINTS.scope : 0)

    let section = { headingPath: '', tokenPoints: 0, points: 0 }
    const scored: ScoredChunk[] = []
    for (const chunk of chunks) {
      const { headingPath, lowerText } = chunk
      if (headingPath !== section.headingPath) {
        const heading = lower(headingPath)
        const points = heading.includes(phrase) ? POINTS.phraseInHeading : 0
        section = { headingPath, tokenPoints: counter.count(heading) * POINTS.tokenInHeading, points }
      }
      const shared = pageTokenPoints + section.tokenPoints + pagePoints + section.points
      if (phrase.length > 1 && shared + counter.mostPoints(lowerText) <= toBeat) continue
      const tokenPoints = pageTokenPoints + section.tokenPoints + counter.count(lowerText)
      // A question of one character is a phrase, but no token.
      const phrases =
        phrase.length > 1 ? counter.firstTokenHits : lowerText.split(phrase, MAX_COUNTED_PHRASES + 1).length - 1
      const phrasePoints = Math.min(phrases, MAX_COUNTED_PHRASES) * POINTS.phraseInText
      const score = tokenPoints + pagePoints + section.points + phrasePoints
      scored.push({ page, chunk, score, tokenPoints, matchedLabels, matchedTags })
    }
    return scored
  }

  /** Those that a filter asks for, then those that the question touches. */
  private matching(values: readonly string[] = [], required: readonly string[] = []): string[] {
    const touches = (value: string) => (word: string) => value.includes(word) || word.includes(value)
    return [
      ...values.filter(value => containsValue(required, value)),
      ...values.filter(value => [this.phrase, ...this.tokens].some(touches(lower(value)))),
    ]
  }
}
