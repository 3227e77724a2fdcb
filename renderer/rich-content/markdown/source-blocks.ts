import type { Nodes, Root, RootContent } from 'mdast'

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
}

interface Part {
  type: RootContent['type']
  start: number
  end: number
  line: number
  definitions: { label: string; source: string }[]
  hasFootnote: boolean
  code?: SourceBlock['code']
  /** The mark that can end a fence which is still open. */
  openFence?: string
}

/** The parser's work grows with the square of a text's length, so it gets a long one in pieces. */
const PIECE = 10_000
/** A longer text is read over several calls, so that the window answers in between. */
export const LONG_TEXT = 100_000
/** A list or a table of more characters than this falls into several. */
const LONGEST_PART = 60_000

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
    const goal = text.length > LONG_TEXT ? this.text.length + PIECE : text.length
    while (this.text.length < Math.min(goal, text.length)) {
      const lineEnd = text.indexOf('\n', this.text.length + PIECE)
      this.grow(lineEnd < 0 ? text : text.slice(0, lineEnd + 1))
    }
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
    last.end = text.length
    return true
  }

  private parseEnd(text: string) {
    const again = this.parts.at(-2) ?? this.parts[0]
    let start = again?.start ?? 0
    let line = again?.line ?? 1
    if (text.length - start > LONGEST_PART && this.text.endsWith('\n')) {
      line += countLineEnds(this.text.slice(start))
      start = this.text.length
    } else {
      this.parts.splice(-2)
    }
    const source = text.slice(start)
    for (const node of this.parse(source).children) this.parts.push(toPart(node, source, start, line))
  }

  private arrange(): SourceBlock[] {
    const { text, parts } = this
    const isShort = text.length <= LONGEST_PART
    // Notes are numbered and listed for the whole text.
    if (isShort && parts.some(part => part.hasFootnote)) return [{ place: 0, text, line: 1, definitions: '' }]
    const definitions = parts.flatMap(part => part.definitions)
    const blocks: SourceBlock[] = []
    for (const [place, part] of parts.entries()) {
      if (part.type === 'definition' || part.type === 'yaml') continue
      // An element may stay open over several blocks.
      const isRest = part.type === 'html' && isShort
      const source = text.slice(part.start, isRest ? undefined : part.end)
      const needed = part.code ? [] : definitions.filter(({ label }) => mentions(source, label))
      blocks.push({
        place,
        text: source,
        line: part.line,
        definitions: needed.map(definition => `${definition.source}\n\n`).join(''),
        code: part.code,
      })
      if (isRest) break
    }
    return blocks
  }
}

const countLineEnds = (text: string) => text.split('\n').length - 1

const mentions = (source: string, label: string) =>
  source.includes('[') && source.toLowerCase().includes(`[${label.toLowerCase()}]`)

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
  }
  if (node.type === 'code') {
    part.code = { value: node.value, language: node.lang ?? undefined, lines: end.line - start.line + 1 }
    if (end.offset === source.length) part.openFence = OPEN_FENCE.exec(source.slice(from))?.[1]
  } else collect(node, source, part)
  return part
}

function collect(node: Nodes, source: string, part: Part) {
  if (node.type === 'footnoteDefinition' || node.type === 'footnoteReference') part.hasFootnote = true
  if (node.type === 'definition') {
    const { start, end } = node.position ?? {}
    part.definitions.push({
      label: node.label ?? node.identifier,
      source: source.slice(start?.offset, end?.offset).replace(/\n[ \t>]*/g, ' '),
    })
  }
  if ('children' in node) for (const child of node.children) collect(child, source, part)
}
