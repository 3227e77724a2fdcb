// What a stranger's text asks of the window, counted before any of it is drawn. Every kind of block asks here: Markdown,
// HTML, tables, formulas, diagrams, data and the user's own messages. What asks for too much shows as plain text or
// code, and says so. The limits follow from what an ordinary machine draws without a standstill that one feels.

/** The work that the blocks of one text may ask for together: 700 marks in a single paragraph. */
export const MOST_WORK = 700 ** 2

/** In a table of a text, with those that its cells reach over. */
const MOST_CELLS = 8_000
const MOST_COLUMNS = 400
/** In a table of data. It draws only those near the view, but looks through all for their widths and kinds. */
const MOST_DATA_CELLS = 1_000_000
/** More references can't be told apart by anyone. */
export const MOST_MENTIONS = 300

const FORMULA_SIGN = 50
const LONGEST_FORMULA = 3_000
const DEEPEST_FORMULA = 60
/** What a formula's own abbreviations may unfold to. */
const MOST_UNFOLDED = 6_000

const DIAGRAM_PART = 1_000
const LONGEST_DIAGRAM = 20_000
const TALLEST_DIAGRAM = 10_000

const ANY_RICH_BLOCK = 1_500
const DATA_FIELD = 30
const MOST_DRAWN_FIELDS = 2_000

export const fitsTable = (cells: number, columns: number) => cells <= MOST_CELLS && columns <= MOST_COLUMNS

export const fitsDataTable = (rows: number, columns: number) => rows * columns <= MOST_DATA_CELLS

/** Infinite for what is never typeset. */
export function formulaWork(source: string): number {
  if (source.length > LONGEST_FORMULA || nestsDeeper(source, DEEPEST_FORMULA)) return Infinity
  // Abbreviations that double what they are given grow without an end, and so do those that unfold at once.
  if (DEFINES.test(source) && /#|\\[ex]def/.test(source)) return Infinity
  return source.length * FORMULA_SIGN
}

/** The signs of one that stands in a sentence are laid out anew for each of its lines. */
export const sentenceFormulaWork = (source: string) => formulaWork(source) + source.length ** 2 / 2

const DEFINES = /\\(?:[gex]?def|(?:re)?newcommand|providecommand)(?![a-z])/i

/** How often the typesetter may replace an abbreviation by what it stands for. */
export const mostExpansions = (source: string) =>
  DEFINES.test(source) ? Math.floor(MOST_UNFOLDED / source.length) : 1_000

function nestsDeeper(source: string, most: number): boolean {
  let depth = 0
  for (const [mark] of source.matchAll(/\\[\\{}]|[{}]|\\(?:left|right|begin|end)(?![a-z])/gi)) {
    if (mark === '{' || mark === '\\left' || mark === '\\begin') depth += 1
    else if (mark === '}' || mark === '\\right' || mark === '\\end') depth -= 1
    if (depth > most) return true
  }
  return false
}

/** These draw as many parts as a number says. */
const COUNTING_DIAGRAM = /^\s*(?:packet|block|radar)\b/m

export function diagramWork(text: string): number {
  if (text.length > LONGEST_DIAGRAM || (COUNTING_DIAGRAM.test(text) && /\d{4}/.test(text))) return Infinity
  return (text.match(/[\n;,&]/g)?.length ?? 0) * DIAGRAM_PART
}

export const fitsDiagramSize = ({ height }: { height: number }) => height <= TALLEST_DIAGRAM

/** What a fenced block takes beside its code. One that asks too much by itself shows as that. */
export function fenceWork(language: string | null | undefined, code: string): number {
  const work = RICH_WORK.get(language ?? '')?.(code)
  return work === undefined || work > MOST_WORK ? 0 : Math.min(ANY_RICH_BLOCK + work, MOST_WORK)
}

const dataWork = (code: string) => Math.min(code.match(/[:,]/g)?.length ?? 0, MOST_DRAWN_FIELDS) * DATA_FIELD

const RICH_WORK = new Map([
  ['latex', formulaWork],
  ['math', formulaWork],
  ['mermaid', diagramWork],
  ['json', dataWork],
  ['datatable', dataWork],
  ['spreadsheet', dataWork],
])

/** What the lengths in the HTML of one text may come to, in pixels. */
const MOST_STYLED_LENGTH = 20_000
const LONGEST_LENGTH = 2_000
/** Each line, sign or word takes it again. */
const LONGEST_TEXT_LENGTH = 64
const PIXELS: Record<string, number> = { px: 1, pt: 1.34, pc: 16, in: 96, cm: 38, mm: 3.8, q: 1 }
const TEXT_PROPERTY = /^(?:font-size|line-height|letter-spacing|word-spacing|text-indent)$/
/** These make nothing longer. */
const FLAT_PROPERTY = /^(?:background|color|opacity|font-weight|(?:min-|max-)?width)/

/** Adds up the lengths that the HTML of a text asks for, and refuses those that would make it endless. */
export class StyledLengths {
  private left = MOST_STYLED_LENGTH

  allows(property: string, value: string): boolean {
    // Products, quotients and nested percentages have no bound that one could see in them.
    if (/[*]|\/\s*[.0]/.test(value)) return false
    const counts = Array.from(value.matchAll(/repeat\(\s*(\d+)/gi), ([, count]) => Number(count))
    let length = 0
    for (const [, digits, unit = ''] of value.matchAll(/(?<![\w#.])([\d.]+(?:e[+-]?\d+)?)(%|[a-z]*)/gi)) {
      if (unit === '%' && Number(digits) > 100) return false
      if (unit !== '%') length += Number(digits) * (PIXELS[unit.toLowerCase()] ?? (unit ? 16 : 1))
    }
    length *= Math.max(1, ...counts)
    if (!(length <= (TEXT_PROPERTY.test(property) ? LONGEST_TEXT_LENGTH : LONGEST_LENGTH))) return false
    if (!FLAT_PROPERTY.test(property)) this.left -= length
    return this.left >= 0
  }
}
