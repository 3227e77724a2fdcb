/*
 * Cuts a Markdown page into chunks for search, each with its heading path and its place in the
 * page. Every section is taken apart into tables, rows or text, and parts that are too long are
 * split further. Small neighbours are then packed together up to the target size, later chunks get
 * the end of the one before, and a short rest joins its predecessor. Offsets refer to the page, so
 * they needn't match the length of a chunk's text.
 */
import { type MarkdownSection, splitMarkdownSections } from './markdown-sections'
import { nameCells, type PagePart, readSeparatedRows, splitTables } from './tables'
import type { TextForm } from './text-form'

export const DEFAULT_CHUNKING_OPTIONS = { targetChars: 1000, maxChars: 1500, minChars: 160, overlapChars: 160 }

const { targetChars, maxChars, minChars, overlapChars } = DEFAULT_CHUNKING_OPTIONS

/**
 * The 24 characters before a line break must lie in one line and end in a Han character for the
 * break to go. After a line of 23 it stays.
 */
const WRAPPED_LENGTH = 24

interface ChunkPart extends PagePart {
  isRow?: boolean
}

export interface MarkdownChunk extends PagePart {
  headingPath: string
  oversized: boolean
}

/** No chunk and no overlap reaches from one section into the next. */
export const chunkMarkdownForSearch = (page: string, form?: TextForm): MarkdownChunk[] =>
  splitMarkdownSections(page, form).flatMap(section => chunkSection(section, form))

function chunkSection({ text, charStart, headingPath }: MarkdownSection, form?: TextForm): MarkdownChunk[] {
  const section = { text, charStart, charEnd: charStart + text.length }
  const pieces: ChunkPart[] = form === 'separated-cells' ? splitTitleAndRows(section) : splitTables(section)
  // A row is never split, however long it is; the next step marks it as oversized instead.
  const parts = pieces.flatMap(part => (part.isRow ? part : splitOversizedPart(part)))
  // Measured before overlaps are added, so a chunk of 1,500 characters that grows to 1,505 is not
  // oversized.
  const chunks = mergeChunkParts(parts).map(part => ({ ...part, oversized: part.text.length > maxChars }))
  addOverlaps(chunks)
  return mergeSmallChunks(
    chunks.map(({ isRow: _, text, ...chunk }) => ({ headingPath, text: joinWrappedLines(text), ...chunk })),
  )
}

/** Lines of one length part Chinese words in the middle, and nobody would find them. Those of a list are short. */
const joinWrappedLines = (text: string): string =>
  text.replace(/\n[ \t]*(?=\p{Script=Han})/gu, (lineEnd, place: number) =>
    /^[^\n]{23}\p{Script=Han}$/u.test(text.slice(Math.max(0, place - WRAPPED_LENGTH), place)) ? '' : lineEnd,
  )

function splitTitleAndRows({ text, charStart, charEnd }: PagePart): ChunkPart[] {
  // Skips up to two heading lines, so that they aren't read as cells. For `# a`, a blank line and
  // then rows, the rows start 5 characters later.
  const titleLength = /^(?:#\s.*\n+){0,2}/.exec(text)?.[0].length ?? 0
  const rows = { text: text.slice(titleLength), charStart: charStart + titleLength, charEnd }
  return nameCells(readSeparatedRows(rows)).map(row => ({ ...row, isRow: true }))
}

const isFilled = ({ text }: ChunkPart): boolean => text.trim() !== ''

const splitAt =
  (separator: string) =>
  ({ text, charStart, charEnd }: ChunkPart): ChunkPart[] => {
    let next = charStart
    return text.split(separator).map((piece, index, pieces) => {
      const start = next
      next += piece.length + separator.length
      // The last piece takes the end of the whole part, because the text may be shorter than the
      // range it stands for. `ab\n\ncd` at 10 to 16 gives 10 to 12 and 14 to 16.
      return { text: piece, charStart: start, charEnd: index === pieces.length - 1 ? charEnd : start + piece.length }
    })
  }

function splitSentences({ text, charStart }: ChunkPart): ChunkPart[] {
  // A point within "3.5" or "example.com" ends nothing, and the number would be quoted with a gap.
  const ends = Array.from(text.matchAll(/[。！？；]\s*|[.!?;]\s+/g), found => found.index + found[0].length)
  return [...ends, text.length].map((end, index) => {
    const start = ends[index - 1] ?? 0
    return { text: text.slice(start, end).trimEnd(), charStart: charStart + start, charEnd: charStart + end }
  })
}

const SPLITTERS = [splitAt('\n\n'), splitAt('\n'), splitSentences, splitAt(' '), splitAt('\t')]

function splitOversizedPart(part: ChunkPart): ChunkPart[] {
  if (part.text.length <= maxChars) return [part]
  // Goes from the coarsest separator to the finest and takes the first that gives at least two
  // filled pieces. Each of these is shorter than the part, so the recursion ends.
  for (const split of SPLITTERS) {
    const pieces = split(part).filter(isFilled)
    if (pieces.length > 1) return pieces.flatMap(splitOversizedPart)
  }
  return Array.from({ length: Math.ceil(part.text.length / maxChars) }, (_, index) => {
    const text = part.text.slice(index * maxChars, (index + 1) * maxChars)
    const charStart = part.charStart + index * maxChars
    return { text, charStart, charEnd: charStart + text.length }
  }).filter(isFilled)
}

function mergeChunkParts(parts: readonly ChunkPart[]): ChunkPart[] {
  const chunks: ChunkPart[] = []
  for (const part of parts) {
    const text = part.text.trim()
    const open = chunks.at(-1)
    // The 2 stands for the blank line between parts. With 807 characters open, another 400 would
    // make 1,209, so a new chunk begins.
    if (open && open.text.length + 2 + text.length <= targetChars) append(open, { ...part, text })
    else if (text) chunks.push({ ...part, text })
  }
  return chunks
}

function append(chunk: ChunkPart, next: ChunkPart): void {
  chunk.text += (next.isRow ? '\n' : '\n\n') + next.text
  chunk.charEnd = next.charEnd
}

/** A row needs no other one to be understood, and half of one says something wrong. */
function addOverlaps(chunks: readonly ChunkPart[]): void {
  for (const [index, chunk] of chunks.entries()) {
    const previous = chunks[index - 1]
    const overlap = previous?.text.slice(-overlapChars).trim()
    if (!previous || !overlap || chunk.isRow || chunk.text.startsWith(overlap)) continue
    chunk.text = `${overlap}\n\n${chunk.text}`
    // Moves the start back by the overlap, but never before the start of the previous chunk: 1,504
    // - 160 = 1,344.
    chunk.charStart = Math.max(previous.charStart, chunk.charStart - overlap.length)
  }
}

function mergeSmallChunks(chunks: readonly MarkdownChunk[]): MarkdownChunk[] {
  const kept: MarkdownChunk[] = []
  // Runs from the end, so a chunk that has just taken in a rest is judged by its new length. A
  // rest of 100 after 900 gives 1,002 and is merged, while one of 160 stays alone.
  for (const chunk of chunks.toReversed()) {
    const next = kept.at(-1)
    if (next && next.text.length < minChars && chunk.text.length + 2 + next.text.length <= maxChars) {
      append(chunk, next)
      kept.pop()
    }
    kept.push(chunk)
  }
  return kept.reverse()
}
