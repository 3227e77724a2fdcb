import type { Nodes, Root, RootContent } from 'mdast'
import { fenceWork, MOST_WORK } from '../drawing-budget'
import { capNesting, countFormulaSigns, estimateWork, nestsTooDeep, uncapNesting } from './block-work'

export interface SourceBlock {
  /** Its place among the blocks, which it keeps while the text grows. */
  place: number
  text: string
  /** Its first line in the whole text, counted from 1. */
  line: number
  /** Definitions of link addresses that it needs from elsewhere in the text. */
  definitions: string
  /** Code that stands for itself; everything else is drawn as Markdown. */
  code?: { value: string; language?: string; lines: number }
  /** Asks for too much, so it is shown as it was written. */
  isPlain?: boolean
  /** Far into a long text, neighbours share a number and are laid out together, once they come near the view. */
  stretch?: number
}

interface Part {
  type: RootContent['type']
  start: number
  end: number
  line: number
  definitions: { label: string; source: string }[]
  hasFootnote: boolean
  work: number
  code?: SourceBlock['code']
  /** The mark that can end a fence which is still open. */
  openFence?: string
}

/** The parser's work grows with the square of a text's length, so it gets a long one in pieces. */
const PIECE = 5_000
const PIECE_LINES = 300
/** So much of a long text is drawn at a time. */
const LONG_TEXT_PIECE = 2_000
/** A longer text is read over several calls, so that the window answers in between. */
export const LONG_TEXT = 100_000
const STRETCH = 5_000
/** A list or a table of more characters or lines than this falls into several. */
const LONGEST_PART = 60_000
const MOST_LINES = 2_000
/** Each may be a block, and a thousand of them are no longer drawn at once. */
const LINES_AT_ONCE = 1_000
/** They take as long as a hundred times as many words. */
const FORMULA_SIGNS_AT_ONCE = 2_000

/**
 * Cuts a Markdown text into its top-level blocks, so that only what changed is drawn again. While the text only grows,
 * the parser starts at the second-last block: the last one may still join the one before it.
 */
export class SourceBlocks {
  private text = ''
  private parts: Part[] = []
  private blocks: SourceBlock[] = []
  /** Whether the last call reached the end of the text. Until then, each call reads on. */
  complete = true

  constructor(private readonly parse: (text: string) => Root) {}

  read(text: string): readonly SourceBlock[] {
    if (text === this.text) return this.blocks
    if (!text.startsWith(this.text)) {
      this.text = ''
      this.parts = []
    }
    const isLong =
      text.length > LONG_TEXT || countLineEnds(text) > LINES_AT_ONCE || countFormulaSigns(text) > FORMULA_SIGNS_AT_ONCE
    do this.grow(text.slice(0, findPieceEnd(text, this.text.length, isLong ? LONG_TEXT_PIECE : PIECE)))
    while (!isLong && this.text.length < text.length)
    this.complete = this.text.length === text.length
    this.blocks = this.arrange()
    return this.blocks
  }

  private grow(text: string) {
    if (!this.growOpenCode(text)) this.parseEnd(text)
    this.text = text
  }

  /** Long code arrives in many small pieces, and nothing but its fence can end it. */
  private growOpenCode(text: string): boolean {
    const last = this.parts.at(-1)
    const added = text.slice(this.text.length)
    if (!last?.openFence || !last.code || added.includes(last.openFence)) return false
    const source = text.slice(last.start)
    const value = source.slice(source.indexOf('\n') + 1).replace(/\n$/, '')
    last.code = { ...last.code, value, lines: last.code.lines + countLineEnds(added) }
    last.work = fenceWork(last.code.language, value)
    last.end = text.length
    return true
  }

  private parseEnd(text: string) {
    const { parts } = this
    const before = parts.at(-2)
    const count = (before?.work ?? 0) > MOST_WORK || isTooLong(text.slice(before?.start ?? 0)) ? 1 : 2
    const again = parts.at(-count) ?? parts[0]
    let start = again?.start ?? 0
    let line = again?.line ?? 1
    // Code is read quickly, and the rest of a cut fence would be taken for text.
    const isFull = (parts.at(-1)?.work ?? 0) > MOST_WORK || (!again?.code && isTooLong(text.slice(start)))
    if (isFull && this.text.endsWith('\n')) {
      line += countLineEnds(this.text.slice(start))
      start = this.text.length
    } else {
      parts.splice(-count)
    }
    const source = text.slice(start)
    for (const node of this.parse(capNesting(source)).children) this.parts.push(toPart(node, source, start, line))
  }

  private arrange(): SourceBlock[] {
    const { text, parts } = this
    const isShort = !isTooLong(text)
    const plain = findPlainParts(parts)
    const needsWhole = parts.some(part => part.hasFootnote || part.type === 'html')
    const canJoin = isShort && needsWhole && plain.size === 0 && !nestsTooDeep(text)
    // Notes are numbered and listed for the whole text.
    if (canJoin && parts.some(part => part.hasFootnote)) return [{ place: 0, text, line: 1, definitions: '' }]
    const definitions = parts.flatMap(part => part.definitions)
    const blocks: SourceBlock[] = []
    for (const [place, part] of parts.entries()) {
      if (part.type === 'definition' || part.type === 'yaml') continue
      // An element may stay open over several blocks.
      const isRest = part.type === 'html' && canJoin
      const source = text.slice(part.start, isRest ? undefined : part.end)
      const needed = part.code ? [] : findMentioned(definitions, source)
      blocks.push({
        place,
        text: source,
        line: part.line,
        definitions: needed.map(definition => `${definition.source}\n\n`).join(''),
        code: part.code,
        isPlain: plain.has(part),
        stretch: part.start < LONG_TEXT ? undefined : Math.floor(part.start / STRETCH),
      })
      if (isRest) break
    }
    return blocks
  }
}

const countLineEnds = (text: string) => text.split('\n').length - 1

const isTooLong = (source: string) => source.length > LONGEST_PART || countLineEnds(source) > MOST_LINES

function findPieceEnd(text: string, start: number, size: number): number {
  let end = start
  for (let lines = 0; lines < PIECE_LINES && end < start + size; lines++)
    end = text.indexOf('\n', end) + 1 || text.length
  return end
}

/** Those for which nothing is left of the work that a text may ask for. A long text has that for each stretch. */
function findPlainParts(parts: readonly Part[]): Set<Part> {
  const plain = new Set<Part>()
  let stretch = 0
  let left = MOST_WORK
  for (const part of parts) {
    if (part.start >= stretch + LONG_TEXT) [stretch, left] = [part.start, MOST_WORK]
    if (part.work > left) plain.add(part)
    else left -= part.work
  }
  return plain
}

/** Labels are the same whatever their case, blanks and line breaks, also those inside a quote. */
const toLabel = (text: string) =>
  text
    .replace(/[\s>]+/g, ' ')
    .trim()
    .toLowerCase()
    .toUpperCase()

function findMentioned(definitions: Part['definitions'], source: string): Part['definitions'] {
  if (definitions.length === 0 || !source.includes('[')) return []
  const labels = new Set(
    Array.from(source.matchAll(/\[((?:\\.|[^[\]\\]){1,999})\]/gs), ([, label = '']) => toLabel(label)),
  )
  return definitions.filter(({ label }) => labels.has(label))
}

// The last line must not be one that might close it.
const OPEN_FENCE = /^([`~])\1\1[^\n]*\n(?:[\s\S]*\n)?(?! *\1)[^\n]*$/

function toPart(node: RootContent, source: string, offset: number, line: number): Part {
  const { start, end } = node.position ?? { start: { offset: 0, line: 1, column: 1 }, end: { offset: 0, line: 1 } }
  // The blanks in front of a list or of code belong to its form.
  const from = (start.offset ?? 0) - (start.column - 1)
  const part: Part = {
    type: node.type,
    start: offset + from,
    end: offset + (end.offset ?? 0),
    line: line + start.line - 1,
    definitions: [],
    hasFootnote: false,
    work: 0,
  }
  if (node.type === 'code') {
    part.code = { value: uncapNesting(node.value), language: node.lang ?? undefined, lines: end.line - start.line + 1 }
    part.work = fenceWork(node.lang, part.code.value)
    if (end.offset === source.length) part.openFence = OPEN_FENCE.exec(source.slice(from))?.[1]
  } else {
    const written = source.slice(from, end.offset)
    part.work = nestsTooDeep(written) || capNesting(written) !== written ? Infinity : estimateWork(node, source)
    if (part.work <= MOST_WORK) collect(node, source, part)
  }
  return part
}

function collect(node: Nodes, source: string, part: Part) {
  if (node.type === 'footnoteDefinition') part.hasFootnote = true
  if (node.type === 'definition') {
    const { start, end } = node.position ?? {}
    part.definitions.push({
      label: toLabel(node.identifier),
      source: source.slice(start?.offset, end?.offset).replace(/\n[ \t>]*/g, '\n    '),
    })
  }
  if ('children' in node) for (const child of node.children) collect(child, source, part)
}
