import { type HereDocumentMark, readHereDocument } from './here-document'
import {
  countPart,
  type FoundInText,
  type LexedShell,
  type RedirectToken,
  ShellSyntaxError,
  type ShellToken,
  type Source,
  type WordToken,
} from './tokens'
import { readArithmeticCommand, readWord } from './word-lexer'

const DESCRIPTOR = /\d+(?=[<>](?!\())/y
const REDIRECT = /&>>?|<<<|<<-?|<(?:[&>]|(?!\())|>(?:[>&|]|(?!\())/y
const CONTROL = /&&?|\|[|&]?|;;&|;[;&]?|[()]/y

/**
 * Cuts a command into the words and operators that Bash sees. What is left open, or could be read in two ways, is a
 * ShellSyntaxError.
 */
export function lexShell(text: string): LexedShell {
  if (text.length < SHORT_LENGTH) return readText(text)
  if (last?.text !== text) last = { text, read: readOnce(text) }
  return last.read()
}

const SHORT_LENGTH = 200

function readText(text: string): LexedShell {
  const found: FoundInText = { parts: 0 }
  const lexed = readCommands({ text, at: 0, depth: 0, found, readCommands }, 'end')
  if (found.hasLiteralDocument && found.namesCommands) {
    throw new ShellSyntaxError('A command of the text itself could read a document')
  }
  return lexed
}

/** Every check of a tool call reads the same command, which can be long. */
let last: { text: string; read: () => LexedShell } | undefined

function readOnce(text: string): () => LexedShell {
  try {
    const lexed = readText(text)
    return () => lexed
  } catch (error) {
    return () => {
      throw error
    }
  }
}

/** Reads up to the end of the text, or behind the parenthesis that closes a substitution. */
function readCommands(source: Source, until: 'end' | ')'): LexedShell {
  const { text } = source
  const tokens: ShellToken[] = []
  const openDocuments: { redirect: RedirectToken; mark: HereDocumentMark }[] = []
  let openParentheses = 0
  let hasSharedRedirect = false

  const finish = (): LexedShell => {
    if (openDocuments.length > 0) throw new ShellSyntaxError('A here-document has no body')
    return { text, tokens }
  }

  for (;;) {
    skipBlanksAndComments(source)
    countPart(source)
    const start = source.at
    const first = text[start]
    if (first === undefined) {
      if (until === 'end') return finish()
      throw new ShellSyntaxError('A substitution is not closed')
    }
    if (first === '\n') {
      source.at++
      hasSharedRedirect = false
      tokens.push({ kind: 'operator', operator: '\n', start, end: source.at })
      for (const { redirect, mark } of openDocuments.splice(0)) redirect.hereDocument = readHereDocument(source, mark)
      continue
    }
    if ('0123456789<>&'.includes(first)) {
      skipMatch(DESCRIPTOR, source)
      const operator = skipMatch(REDIRECT, source)
      if (operator) {
        refuseSplitOperator(source)
        hasSharedRedirect ||= operator.startsWith('&>')
        tokens.push({ kind: 'redirect', operator, start, end: source.at })
        continue
      }
    }
    // An arithmetic command follows other rules: "<<" is no here-document in it.
    if (text.startsWith('((', start)) {
      const before = tokens.at(-1)
      const isLoopHead = before?.kind === 'word' && before.raw === 'for'
      const word = isLoopHead || beginsCommand(before) ? readArithmeticCommand(source, isLoopHead) : undefined
      if (!word || (openDocuments.length > 0 && word.raw.includes('\n'))) {
        throw new ShellSyntaxError('"((" is not supported here')
      }
      // The "do" of a loop may follow without a separator.
      tokens.push(word, { kind: 'operator', operator: ';', start: word.end, end: word.end })
      continue
    }
    if ('&|;()'.includes(first)) {
      const operator = skipMatch(CONTROL, source)
      if (operator === ')' && until === ')' && openParentheses === 0) return finish()
      refuseSplitOperator(source)
      openParentheses += operator === '(' ? 1 : operator === ')' ? -1 : 0
      if (operator === '(' && tokens.at(-1)?.kind === 'word') source.found.namesCommands = true
      hasSharedRedirect = false
      tokens.push({ kind: 'operator', operator, start, end: source.at })
      continue
    }

    const word = readWord(source)
    if (word.text === 'function' || word.text === 'alias') source.found.namesCommands = true
    const previous = tokens.at(-1)
    if (until === ')') refuseUnbalancedConstruct(word.raw, previous)
    if (openDocuments.length > 0 && word.raw.includes('\n')) {
      throw new ShellSyntaxError('A word of several lines stands behind a here-document')
    }
    if (previous?.kind === 'redirect') {
      const mark = readTarget(previous.operator, word)
      if (mark) openDocuments.push({ redirect: previous, mark })
    } else if (hasSharedRedirect) {
      // A plain "sh" takes the "&" for the end of the command, and runs what follows as the next one.
      throw new ShellSyntaxError('A word stands behind "&>"')
    }
    tokens.push(word)
  }
}

/** Checks the word behind a redirect, and gives the end mark when a here-document begins with it. */
function readTarget(operator: string, { text, expansions, quotedFrom }: WordToken): HereDocumentMark | undefined {
  // Bash expands a file name behind ">&" a second time, after its quotes are gone.
  if (operator === '>&' && !/^[\w./:@%+=-]*$/.test(text)) throw new ShellSyntaxError('The target of ">&" is not plain')
  if (operator !== '<<' && operator !== '<<-') return undefined
  if (expansions.length > 0) throw new ShellSyntaxError('The end mark of a here-document is not plain')
  return { text, isQuoted: quotedFrom !== undefined, hasTabs: operator === '<<-' }
}

function skipMatch(pattern: RegExp, source: Source): string {
  pattern.lastIndex = source.at
  const found = pattern.exec(source.text)?.[0] ?? ''
  source.at += found.length
  return found
}

const BLANKS = /(?:[ \t]+|\\\n)*/y
const COMMENT = /#[^\n]*/y

function skipBlanksAndComments(source: Source): void {
  const first = source.text[source.at]
  if (first === ' ' || first === '\t' || first === '\\') skipMatch(BLANKS, source)
  if (source.text[source.at] === '#') skipMatch(COMMENT, source)
}

/** The shell joins lines first: an operator can go on behind an escaped line break. */
function refuseSplitOperator({ text, at }: Source): void {
  if (text[at] !== '\\' || text[at + 1] !== '\n') return
  if (/^(?:\\\n)+[-<>&|;(]/.test(text.slice(at, at + 20))) throw new ShellSyntaxError('An operator spans two lines')
}

const OPENS_COMMAND = new Set(['!', '{', 'if', 'then', 'elif', 'else', 'while', 'until', 'do', ']]'])
const beginsCommand = (previous: ShellToken | undefined): boolean =>
  previous?.kind === 'word' ? OPENS_COMMAND.has(previous.raw) : previous?.kind !== 'redirect'

const UNBALANCED = new Set(['case', 'function', 'coproc', 'time', 'repeat'])

/** The patterns of a "case" close parentheses that nothing has opened, and seem to end the substitution. */
function refuseUnbalancedConstruct(word: string, previous: ShellToken | undefined): void {
  if (!UNBALANCED.has(word)) return
  if (previous?.kind === 'word' && !OPENS_COMMAND.has(previous.raw)) return
  throw new ShellSyntaxError(`"${word}" inside a substitution is not supported`)
}
