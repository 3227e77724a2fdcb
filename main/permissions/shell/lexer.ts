import { type HereDocumentMark, readHereDocument } from './here-document'
import { type LexedShell, type RedirectToken, ShellSyntaxError, type ShellToken, type Source } from './tokens'
import { readWord } from './word-lexer'

const DESCRIPTOR = /\d+(?=[<>](?!\())/y
const REDIRECT = /&>>?|<<<|<<-?|<(?:[&>]|(?!\())|>(?:[>&|]|(?!\())/y
const CONTROL = /&&?|\|[|&]?|;;&|;[;&]?|[()]/y

/**
 * Cuts a command into the words and operators that Bash sees. What is left open, or could be read in two ways, is a
 * ShellSyntaxError.
 */
export const lexShell = (text: string): LexedShell => readCommands({ text, at: 0, depth: 0, readCommands }, 'end')

/** Reads up to the end of the text, or behind the parenthesis that closes a substitution. */
function readCommands(source: Source, until: 'end' | ')'): LexedShell {
  const { text } = source
  const tokens: ShellToken[] = []
  const openDocuments: { redirect: RedirectToken; mark: HereDocumentMark }[] = []
  let openParentheses = 0

  const finish = (): LexedShell => {
    if (openDocuments.length > 0) throw new ShellSyntaxError('A here-document has no body')
    return { text, tokens }
  }

  for (;;) {
    skipBlanksAndComments(source)
    const start = source.at
    if (start >= text.length) {
      if (until === 'end') return finish()
      throw new ShellSyntaxError('A substitution is not closed')
    }

    if (text[start] === '\n') {
      source.at++
      tokens.push({ kind: 'operator', operator: '\n', start, end: source.at })
      for (const { redirect, mark } of openDocuments.splice(0)) redirect.hereDocument = readHereDocument(source, mark)
      continue
    }

    skipMatch(DESCRIPTOR, source)
    const redirect = skipMatch(REDIRECT, source)
    if (redirect) {
      refuseSplitOperator(source)
      tokens.push({ kind: 'redirect', operator: redirect, start, end: source.at })
      continue
    }

    const control = skipMatch(CONTROL, source)
    if (control) {
      if (control === ')' && until === ')' && openParentheses === 0) return finish()
      refuseSplitOperator(source)
      // An arithmetic command follows other rules: "<<" is no here-document in it.
      if (control === '(' && text[source.at] === '(') throw new ShellSyntaxError('"((" is not supported')
      openParentheses += control === '(' ? 1 : control === ')' ? -1 : 0
      tokens.push({ kind: 'operator', operator: control, start, end: source.at })
      continue
    }

    const word = readWord(source)
    const previous = tokens.at(-1)
    if (until === ')') refuseUnbalancedConstruct(word.raw, previous)
    if (openDocuments.length > 0 && word.raw.includes('\n')) {
      throw new ShellSyntaxError('A word of several lines stands behind a here-document')
    }
    if (previous?.kind === 'redirect' && /^<<-?$/.test(previous.operator)) {
      if (word.expansions.length > 0) throw new ShellSyntaxError('The end mark of a here-document is not plain')
      const mark = { text: word.text, isQuoted: word.quotedFrom !== undefined, hasTabs: previous.operator === '<<-' }
      openDocuments.push({ redirect: previous, mark })
    }
    tokens.push(word)
  }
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
  skipMatch(BLANKS, source)
  skipMatch(COMMENT, source)
}

/** The shell joins lines first: an operator can go on behind an escaped line break. */
function refuseSplitOperator({ text, at }: Source): void {
  if (text[at] !== '\\' || text[at + 1] !== '\n') return
  if (/^(?:\\\n)+[-<>&|;(]/.test(text.slice(at, at + 20))) throw new ShellSyntaxError('An operator spans two lines')
}

const OPENS_COMMAND = new Set(['!', '{', 'if', 'then', 'elif', 'else', 'while', 'until', 'do', ']]'])
const UNBALANCED = new Set(['case', 'function', 'coproc', 'time', 'repeat'])

/** The patterns of a "case" close parentheses that nothing has opened, and seem to end the substitution. */
function refuseUnbalancedConstruct(word: string, previous: ShellToken | undefined): void {
  if (!UNBALANCED.has(word)) return
  if (previous?.kind === 'word' && !OPENS_COMMAND.has(previous.raw)) return
  throw new ShellSyntaxError(`"${word}" inside a substitution is not supported`)
}
