import {
  getNestedShellText,
  getShellSegmentExecutableIndex,
  invokesNestedShell,
  readsCommandsFromInput,
} from './executables'
import { lexShell } from './lexer'
import { scanPlainWords } from './plain-words'
import type { LexedExpansion, LexedShell, WordToken } from './tokens'
import { expandWordBraces } from './word-braces'

export { getNestedShellText, getShellSegmentExecutableIndex }

/** A simple command, wherever in the text it stands. */
export interface ShellSegment {
  /** As written. */
  source: string
  /** With a leading "{", "then" and the like; without the targets of redirects. */
  words: WordToken[]
  redirects: { operator: string; target: WordToken }[]
  /** The texts of its here-documents. */
  hereDocuments: string[]
  /** The shell runs a command in one of its parts and puts the output there. */
  hasSubstitution: boolean
}

/**
 * Every simple command of a text, also those in groups, pipelines and substitutions. Undefined when the text can't be
 * read with certainty.
 */
export function readShellSegments(command: string): readonly ShellSegment[] | undefined {
  try {
    const lexed = lexShell(command)
    if (last?.lexed === lexed) return last.segments
    const segments: ShellSegment[] = []
    collectSegments(lexed, segments)
    last = { lexed, segments }
    return segments
  } catch {
    return undefined
  }
}

/** Every check of a tool call reads the same command. */
let last: { lexed: LexedShell; segments: readonly ShellSegment[] } | undefined

function collectSegments(lexed: LexedShell, segments: ShellSegment[]): void {
  const inner: LexedExpansion[] = []
  for (let at = 0; at < lexed.tokens.length; at++) {
    const { segment, expansions, end } = readShellSegment(lexed, at)
    if (end > at) segments.push(segment)
    inner.push(...expansions)
    at = end
  }
  for (const expansion of inner) if (expansion.inner) collectSegments(expansion.inner, segments)
}

/** Reads from a token up to the next operator. The expansions are those of all its parts. */
export function readShellSegment(
  { text, tokens }: LexedShell,
  start: number,
): { segment: ShellSegment; expansions: LexedExpansion[]; end: number } {
  const segment: ShellSegment = { source: '', words: [], redirects: [], hereDocuments: [], hasSubstitution: false }
  const expansions: LexedExpansion[] = []
  let at = start
  for (let token = tokens[at]; token && token.kind !== 'operator'; token = tokens[++at]) {
    if (token.kind === 'word') {
      segment.words.push(token)
      expansions.push(...token.expansions)
      continue
    }
    if (token.hereDocument) {
      segment.hereDocuments.push(token.hereDocument.body)
      expansions.push(...token.hereDocument.expansions)
    }
    const target = tokens[at + 1]
    if (target?.kind !== 'word') continue
    at++
    segment.redirects.push({ operator: token.operator, target })
    expansions.push(...target.expansions)
  }
  segment.source = text.slice(tokens[start]?.start, tokens[at - 1]?.end)
  segment.hasSubstitution = expansions.some(({ type }) => type === 'CommandExpansion')
  return { segment, expansions, end: at }
}

/** The words as the program gets them. Variables stand as written. */
export function segmentWords({ words }: ShellSegment): string[] {
  const texts = words.flatMap(wordTexts)
  // In zsh a group can begin without a blank, as in "{ls; }".
  const [, opening, rest] = /^([{!]{1,9})([^{},]+)$/.exec(texts[0] ?? '') ?? []
  return opening && rest ? [...opening, rest, ...texts.slice(1)] : texts
}

function wordTexts(word: WordToken): string[] {
  if (word.marks.length === 0) return [word.text]
  try {
    return expandWordBraces(word)
  } catch {
    return [word.text]
  }
}

/**
 * The simple commands of a text as they are written, with those that a shell in it reads from its input. Of a text
 * that can't be read with certainty every part is given that could be a command.
 */
export function splitShellCommandSegments(command: string): string[] {
  const segments = readShellSegments(command)
  if (!segments) return [...new Set([...splitPlainly(command), ...splitAtEveryOperator(command)])]
  const isShellFed = segments.some(segment => {
    const words = segmentWords(segment)
    return readsCommandsFromInput(words, getShellSegmentExecutableIndex(words))
  })
  const sources = segments.map(segment => segment.source)
  return isShellFed ? [...sources, ...segments.flatMap(inputTexts).flatMap(splitAtEveryOperator)] : sources
}

/** What a shell may read as commands: here-documents, here-strings and what a neighbour prints. */
const inputTexts = ({ words, redirects, hereDocuments }: ShellSegment): string[] => [
  ...hereDocuments,
  ...[...words, ...redirects.map(redirect => redirect.target)].map(word => word.text).filter(text => /\s/.test(text)),
]

/** Splits at operators outside quotes. */
function splitPlainly(command: string): string[] {
  const parts = command.match(/(?:'[^']*'|"(?:[^"\\]|\\[\s\S])*"|\\[\s\S]|[^;|&\n])+/g) ?? []
  return trimmed(parts)
}

/** The braces of groups split too, those of a variable don't. */
const splitAtEveryOperator = (command: string): string[] =>
  trimmed(command.split(/\$\(|[;|&\n()`]|(?<!\$)\{|(?<!\$\{\w{1,64})\}/))

const trimmed = (texts: readonly string[]): string[] => texts.map(text => text.trim()).filter(text => text !== '')

/** The words of one segment, without quotes and without redirects. */
export function tokenizeShellSegment(segment: string): string[] {
  if (/^[\w ./:@%+-]*$/.test(segment)) return trimmed(segment.split(' '))
  const [first] = readShellSegments(segment) ?? []
  return first ? segmentWords(first) : scanPlainWords(segment)
}

/** Whether a command runs text that only the shell can read: a substitution, "eval" or a shell within the shell. */
export function usesNestedShellEvaluation(command: string): boolean {
  const segments = readShellSegments(command)
  if (!segments) return mayHoldNestedShell(command)
  return segments.some(segment => segment.hasSubstitution || invokesNestedShell(segmentWords(segment)))
}

/** For a text that can't be read with certainty. */
function mayHoldNestedShell(command: string): boolean {
  const text = command.replace(/['"\\]/g, '')
  if (/\$\(|`|\beval\b/.test(text)) return true
  return /\b(?:(?:a|ba|c|da|fi|k|tc|z)?sh|su|cmd|powershell|pwsh)\b/i.test(text) && /\s(?:-\w*c|\/[ck]\b)/i.test(text)
}

const GLOB_OPTION = /^(?:dotglob|extglob|failglob|globstar|nocaseglob|nullglob)$/i

/** Whether a command changes what wildcards match in the commands behind it. */
export function changesShellGlobSemantics(command: string): boolean {
  const segments = readShellSegments(command)
  if (!segments) return /shopt|setopt|GLOBIGNORE/.test(command.replace(/['"\\]/g, ''))
  return segments.map(segmentWords).some(words => {
    const name = words[getShellSegmentExecutableIndex(words)]?.toLowerCase()
    if (name === 'shopt') return words.some(word => GLOB_OPTION.test(word))
    // The same in zsh, and a variable that makes wildcards match hidden files in Bash.
    return (
      (name === 'setopt' && words.some(word => /glob/i.test(word))) || words.some(word => /^GLOBIGNORE=/.test(word))
    )
  })
}
