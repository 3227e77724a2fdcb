import type { Nodes } from 'mdast'
import { fenceWork, fitsTable, formulaWork, MOST_WORK, sentenceFormulaWork } from '../drawing-budget'
import { ELEMENTS, UNCLOSED_ELEMENTS } from './allowed-html'

// The parsers recurse for each level, and their work grows with the square of the marks in a paragraph. A block that
// asks for too much is shown as plain text.

/** So few marks cost nothing worth counting. */
const FREE_MARKS = 120
const DEEPEST = 40
const MOST_OPEN_ELEMENTS = 100
const ANY_TAG = 60
const LONGEST_PARAGRAPH = 40_000

/** What drawing a block would take, judged by its outline. */
export function estimateWork(node: Nodes, source: string, depth = 0): number {
  if (depth > DEEPEST) return Infinity
  if (node.type === 'table') {
    const columns = node.align?.length ?? 0
    if (!fitsTable(node.children.length * columns, columns)) return Infinity
  }
  if (node.type === 'code') return fenceWork(node.lang, node.value)
  if (node.type === 'math') return formulaWork(node.value)
  if (node.type === 'html') return (node.value.match(/<[a-z]/gi)?.length ?? 0) * ANY_TAG
  if (node.type === 'paragraph' || node.type === 'heading' || node.type === 'tableCell')
    return estimateInline(source.slice(node.position?.start.offset, node.position?.end.offset))
  if (!('children' in node)) return 0
  return node.children.reduce((work, child) => work + estimateWork(child, source, depth + 1), 0)
}

function estimateInline(source: string): number {
  if (source.length <= FREE_MARKS) return 0
  const text = source.replace(/;base64,[a-z\d+/]+/gi, '')
  if (text.length > LONGEST_PARAGRAPH) return Infinity
  const written = text.match(/\*\*?|~~|(?<![a-z\d])__?|__?(?![a-z\d])|[[\]]|`+|\$\$|<[!?/a-z]/gi)?.length ?? 0
  // An address or a file's name gets a pair of brackets before the parser sees it.
  const marks = written + 2 * (text.match(/(?:[a-z\d]\.[a-z]|:\/\/)[\w./@:?=&%#-]*/gi)?.length ?? 0)
  // Each sign in a word may begin an address, for which the rest of the word is read.
  const wordWork = (text.match(/[!-~]{500,}/g) ?? []).reduce((work, word) => work + word.length ** 2 / 50, 0)
  return (marks > FREE_MARKS ? marks ** 2 : 0) + wordWork + estimateFormulas(text)
}

const FORMULA = /\$\$((?:(?!\$\$)[\s\S])*)\$\$|\\\(((?:[^\\]|\\[^()])*)\\\)|```(?:latex|math)\n((?:(?!```)[\s\S])*)```/g

const findFormulas = (text: string) =>
  Array.from(text.matchAll(FORMULA), ([, display, inline, fenced]) => display ?? inline ?? fenced ?? '')

const estimateFormulas = (text: string) =>
  findFormulas(text).reduce((work, formula) => work + sentenceFormulaWork(formula), 0)

/** Of the formulas that will be typeset. */
export const countFormulaSigns = (text: string) =>
  findFormulas(text).reduce((count, formula) => count + (formulaWork(formula) > MOST_WORK ? 0 : formula.length), 0)

const NESTING = new Set(ELEMENTS.filter(name => !UNCLOSED_ELEMENTS.includes(name)))

/** Whether more HTML elements are open at once than any document needs. */
export function nestsTooDeep(text: string): boolean {
  const open = new Map<string, number>()
  let depth = 0
  for (const [, closes, written = ''] of text.matchAll(/<(\/?)([a-z][\w-]*)/gi)) {
    const name = written.toLowerCase()
    const count = open.get(name) ?? 0
    if (!NESTING.has(name) || (closes && count === 0)) continue
    const step = closes ? -1 : 1
    open.set(name, count + step)
    depth += step
    if (depth > MOST_OPEN_ELEMENTS) return true
  }
  return false
}

const CONTAINER = String.raw`[ \t]*(?:>|(?:[-*+]|\d{1,9}[.)])(?=[ \t])|\[\^[^\]\s]{1,999}\]:)`
const TOO_DEEP = new RegExp(String.raw`^((?:${CONTAINER}){${DEEPEST + 1}}[ \t]*|[ \t>]{100,})([-*+>\d[])`, 'gm')
const MARKS = '-*+>[0123456789'
/** Unicode keeps the code points from here on for a program's own use. */
const STAND_IN = 0xfdd0

/** Ends the quotes and lists of a line where they are too deep already. The text keeps its length. */
export const capNesting = (text: string): string =>
  text.replace(TOO_DEEP, (_all, start, mark) => start + String.fromCharCode(STAND_IN + MARKS.indexOf(mark)))

/** For code, in which such a line nests nothing. */
export const uncapNesting = (text: string): string =>
  text.replace(/[\ufdd0-\ufdde]/g, standIn => MARKS.charAt(standIn.charCodeAt(0) - STAND_IN))
