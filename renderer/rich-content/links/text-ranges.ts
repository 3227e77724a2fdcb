/** A part of a text; `end` is the first position behind it. */
export interface TextRange {
  start: number
  end: number
}

export const isInside = (position: number, ranges: readonly TextRange[]) =>
  ranges.some(({ start, end }) => start <= position && position < end)

export const rangesOverlap = (a: TextRange, b: TextRange) => a.start < b.end && b.start < a.end

/** A 1 for each position of the text that lies in one of the ranges. */
export function markRanges(text: string, ranges: readonly TextRange[]): Uint8Array {
  const marks = new Uint8Array(text.length)
  for (const { start, end } of ranges) marks.fill(1, start, end)
  return marks
}

const FENCE = /^[ \t>]*(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)*(`{3,}|~{3,})(.*)$/s

/** Fenced blocks, an open one up to the end of the text, then the inline code beside them. */
export function findCodeRanges(text: string): TextRange[] {
  if (!/[`~]/.test(text)) return []
  const fences = findFences(text)
  const spans: TextRange[] = []
  let from = 0
  for (const fence of [...fences, { start: text.length, end: text.length }]) {
    for (const span of findInlineCode(text.slice(from, fence.start)))
      spans.push({ start: from + span.start, end: from + span.end })
    from = fence.end
  }
  return [...fences, ...spans]
}

/** Inline code ends with as many backticks as it began with, and never reaches into the next paragraph. */
function findInlineCode(text: string): TextRange[] {
  const runs: (TextRange & { closer?: TextRange })[] = []
  const lastOfLength = new Map<number, (typeof runs)[number]>()
  for (const { index: start, 0: mark } of text.matchAll(/`+|\n[ \t]*\n/g)) {
    if (mark.startsWith('\n')) {
      lastOfLength.clear()
      continue
    }
    const run = { start, end: start + mark.length }
    const before = lastOfLength.get(mark.length)
    if (before) before.closer = run
    lastOfLength.set(mark.length, run)
    runs.push(run)
  }
  const spans: TextRange[] = []
  for (const { start, closer } of runs)
    if (closer && start >= (spans.at(-1)?.end ?? 0)) spans.push({ start, end: closer.end })
  return spans
}

function findFences(text: string): TextRange[] {
  const fences: TextRange[] = []
  let open: { start: number; mark: string } | undefined
  let start = 0
  for (const line of text.split('\n')) {
    const [, mark = '', info = ''] = FENCE.exec(line) ?? []
    if (open) {
      if (mark.startsWith(open.mark) && !info.trim()) {
        fences.push({ start: open.start, end: start + line.length })
        open = undefined
      }
    } else if (mark && !(mark.startsWith('`') && info.includes('`'))) {
      open = { start: start + line.indexOf(mark), mark }
    }
    start += line.length + 1
  }
  if (open) fences.push({ start: open.start, end: text.length })
  return fences
}

// A link's text may hold a picture or one more pair of brackets: badges are written that way.
const LINK_TEXT = '\\[(?:\\\\.|[^\\[\\]\\\\]|\\[[^\\[\\]]*\\](?:\\([^()\\s]*\\))?)*\\]'
const INLINE_LINK = new RegExp(`${LINK_TEXT}\\([^)]*\\)`, 'g')
const REFERENCE_LINK = new RegExp(`${LINK_TEXT}\\[[^\\]]*\\]`, 'g')

/** Links and pictures that are already written as such. */
export function findMarkdownLinkRanges(text: string): TextRange[] {
  if (!text.includes('](') && !text.includes('][')) return []
  const ranges = findAll(text, INLINE_LINK)
  for (const range of findAll(text, REFERENCE_LINK))
    if (!ranges.some(other => rangesOverlap(range, other))) ranges.push(range)
  return ranges
}

const MARKUP =
  /<a\b[^<>]*>(?:(?!<a\b)[\s\S])*?<\/a>|<!--[\s\S]*?(?:-->|$)|<\/?[a-z][\w-]*(?=[\s/>])[^<>]*>|\$\$[\s\S]*?\$\$|^ {0,3}\[(?!\^)[^\]\n]+\]:.*$/gim

/** HTML tags, formulas and the lines that define a link's address: a link written into them would break them. */
export const findMarkupRanges = (text: string): TextRange[] => (/<|\$\$|\]:/.test(text) ? findAll(text, MARKUP) : [])

const findAll = (text: string, pattern: RegExp): TextRange[] =>
  Array.from(text.matchAll(pattern), ({ index, 0: match }) => ({ start: index, end: index + match.length }))
