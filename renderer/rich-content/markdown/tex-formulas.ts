import { findCodeRanges, findMarkdownLinkRanges, isInside } from '../links/text-ranges'

// Most models write formulas as TeX does: \(…\) in a sentence and \[…\] on lines of their own. Markdown takes the
// backslashes for escapes, so that `\(a*b*c\)` would read "(abc)". Dollar signs keep formulas as they are.

const SENTENCE_FORMULA = /\\\\|\\\(((?:[^\\\n]|\n(?![ \t]*\n)|\\[^()])*)\\\)|\\\[((?:[^\\\n]|\\[^[\]])*)\\\]/g

/** Writes the formulas in the sentences of a block with dollar signs. The text keeps its length. */
export function writeSentenceFormulas(text: string): string {
  if (!/\\[([]/.test(text)) return text
  const taken = [...findCodeRanges(text), ...findMarkdownLinkRanges(text)]
  return text.replace(
    SENTENCE_FORMULA,
    (written: string, inline: string | undefined, display: string | undefined, place: number) => {
      const source = inline ?? display
      // Square brackets are escaped far more often than they are meant for a formula.
      const isFormula = source && readsAsFormula(source) && (inline || /\\[a-z]|[\^_]/i.test(source))
      return isFormula && !isInside(place, taken) ? `$$${source}$$` : written
    },
  )
}

const WORDS = /\\(?:text|textbf|textit|mathrm|mbox|operatorname)\*?\s*\{[^{}]*\}/g

/** "\(see below\)" is a remark whose brackets were escaped. */
export function readsAsFormula(source: string): boolean {
  const signs = source.replace(WORDS, '\\')
  if (!signs.trim() || signs.includes('$$')) return false
  return /[\\^_=<>+≤≥≈≠±×÷·∑∫√∞∈→]/.test(signs) || !/[a-z]{3}|[^\x20-\x7e\n\u0370-\u03ff]/.test(signs)
}

const OPENING = /^([ \t>]*(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)?)\\\[(?!\()(.*)$/gm
/** Behind a formula stands the mark that ends its sentence. */
const CLOSING = /^\\\][ \t]*([.,;:。，；：]?)[ \t]*(?=\n|$)/
const MOST_LINES = 100

/**
 * Writes formulas that have lines of their own as blocks between dollar signs. While the text grows, the last one may be
 * open.
 */
export function writeFormulaBlocks(text: string, growing: boolean): string {
  if (!text.includes('\\[')) return text
  const code = findCodeRanges(text)
  let result = ''
  let copied = 0
  for (const { index, 0: line, 1: before = '', 2: first = '' } of text.matchAll(OPENING)) {
    if (index < copied || isInside(index + before.length, code)) continue
    const start = index + line.length - first.length
    const rest = text.slice(start).split('\n', MOST_LINES).join('\n')
    const end = rest.search(/(?<!\\)\\[[\]]/)
    const closing = end < 0 ? null : CLOSING.exec(rest.slice(end))
    const isOpen = end < 0 && growing && rest.length === text.length - start
    const source = closing ? rest.slice(0, end) : rest
    if (isOpen ? source.trim() && !readsAsFormula(source) : !closing || !isDisplayFormula(source)) continue
    const margin = before.replace(/[^\s>]/g, ' ')
    const mark = closing?.[1] ?? ''
    result += `${text.slice(copied, index)}${before}$$\n`
    result += isOpen ? margin + source.replace(/^[ \t]*\n/, '') : `${trimLines(margin + source)}${mark}\n${margin}$$`
    copied = isOpen ? text.length : start + source.length + (closing?.[0].length ?? 0)
  }
  return result + text.slice(copied)
}

const isDisplayFormula = (source: string) => /[\\^_=<>+≤≥≈≠±×÷·∑∫√∞∈→]/.test(source) && readsAsFormula(source)

/** Without the empty lines at its ends. */
const trimLines = (source: string) =>
  source
    .replace(/^[ \t>]*\n/, '')
    .replace(/\n[ \t>]*$/, '')
    .trimEnd()
