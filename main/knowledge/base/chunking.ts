import { type MarkdownSection, splitMarkdownSections } from './markdown-sections'

export const DEFAULT_CHUNKING_OPTIONS = { targetChars: 1000, maxChars: 1500, minChars: 160, overlapChars: 160 }

const { targetChars, maxChars, minChars, overlapChars } = DEFAULT_CHUNKING_OPTIONS

interface ChunkPart {
  text: string
  charStart: number
  charEnd: number
}

export interface MarkdownChunk extends ChunkPart {
  headingPath: string
  oversized: boolean
}

/** No chunk and no overlap reaches from one section into the next. */
export const chunkMarkdownForSearch = (page: string): MarkdownChunk[] =>
  splitMarkdownSections(page).flatMap(chunkSection)

function chunkSection({ text, charStart, headingPath }: MarkdownSection): MarkdownChunk[] {
  const parts = splitOversizedPart({ text, charStart, charEnd: charStart + text.length })
  const chunks = mergeChunkParts(parts).map(part => ({ headingPath, ...part, oversized: part.text.length > maxChars }))
  addOverlaps(chunks)
  return mergeSmallChunks(chunks)
}

const isFilled = ({ text }: ChunkPart): boolean => text.trim() !== ''

const splitAt =
  (separator: string) =>
  ({ text, charStart, charEnd }: ChunkPart): ChunkPart[] => {
    let next = charStart
    return text.split(separator).map((piece, index, pieces) => {
      const start = next
      next += piece.length + separator.length
      return { text: piece, charStart: start, charEnd: index === pieces.length - 1 ? charEnd : start + piece.length }
    })
  }

function splitSentences({ text, charStart }: ChunkPart): ChunkPart[] {
  const ends = Array.from(text.matchAll(/[。！？.!?；;]\s*/g), found => found.index + found[0].length)
  return [...ends, text.length].map((end, index) => {
    const start = ends[index - 1] ?? 0
    return { text: text.slice(start, end).trimEnd(), charStart: charStart + start, charEnd: charStart + end }
  })
}

const SPLITTERS = [splitAt('\n\n'), splitAt('\n'), splitSentences, splitAt(' '), splitAt('\t')]

function splitOversizedPart(part: ChunkPart): ChunkPart[] {
  if (part.text.length <= maxChars) return [part]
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
    if (open && open.text.length + 2 + text.length <= targetChars) append(open, { ...part, text })
    else chunks.push({ ...part, text })
  }
  return chunks
}

function append(chunk: ChunkPart, next: ChunkPart): void {
  chunk.text += `\n\n${next.text}`
  chunk.charEnd = next.charEnd
}

function addOverlaps(chunks: readonly ChunkPart[]): void {
  for (const [index, chunk] of chunks.entries()) {
    const previous = chunks[index - 1]
    const overlap = previous?.text.slice(-overlapChars).trim()
    if (!previous || !overlap || chunk.text.startsWith(overlap)) continue
    chunk.text = `${overlap}\n\n${chunk.text}`
    chunk.charStart = Math.max(previous.charStart, chunk.charStart - overlap.length)
  }
}

function mergeSmallChunks(chunks: readonly MarkdownChunk[]): MarkdownChunk[] {
  const kept: MarkdownChunk[] = []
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
