import { readHereDocument } from './here-document'
import { type LexedShell, type RedirectToken, ShellSyntaxError, type ShellToken, type Source } from './tokens'
import { isLineContinuation, readWord } from './word-lexer'

const DESCRIPTOR = /\d+(?=[<>](?!\())/y
const REDIRECT = /&>>?|<<<|<<-?|<[&>]?|>[>&|]?/y
const CONTROL = /&&?|\|[|&]?|;;&|;[;&]?|[()]/y

/**
 * Cuts a command into the words and operators that Bash sees. What is left open or could be read in two ways is a
 * ShellSyntaxError.
 */
export const lexShell = (text: string): LexedShell => readCommands({ text, at: 0, depth: 0 }, 'end')

/** Reads up to the end of the text, or to the parenthesis that closes a substitution. */
export function readCommands(source: Source, until: 'end' | ')'): LexedShell {
  const { text } = source
  const tokens: ShellToken[] = []
  const waitingDocuments: { redirect: RedirectToken; delimiter: string; isQuoted: boolean }[] = []
  let openParentheses = 0

  const finish = (): LexedShell => {
    if (waitingDocuments.length > 0) throw new ShellSyntaxError('A here-document has no body')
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
      for (const { redirect, delimiter, isQuoted } of waitingDocuments.splice(0)) {
        redirect.hereDocument = readHereDocument(source, {
          delimiter,
          isQuoted,
          stripsTabs: redirect.operator === '<<-',
        })
      }
      continue
    }
    const descriptor = match(DESCRIPTOR, source)
    const redirectOperator = isProcessSubstitution(source) ? '' : match(REDIRECT, source)
    if (redirectOperator) {
      source.at += descriptor.length + redirectOperator.length
      tokens.push({ kind: 'redirect', operator: redirectOperator, start, end: source.at })
      refuseSplitOperator(source)
      continue
    }
    const control = match(CONTROL, source)
    if (control) {
      source.at += control.length
      if (control === ')' && openParentheses === 0 && until === ')') return finish()
      openParentheses += control === '(' ? 1 : control === ')' ? -1 : 0
      tokens.push({ kind: 'operator', operator: control, start, end: source.at })
      refuseSplitOperator(source)
      continue
    }
    const previous = tokens.at(-1)
    const word = readWord(source)
    if (waitingDocuments.length > 0 && word.raw.includes('\n')) {
      throw new ShellSyntaxError('A word of several lines stands behind a here-document')
    }
    if (until === ')' && word.quotedFrom === undefined && startsUnbalancedConstruct(word.text, previous)) {
      throw new ShellSyntaxError(`"${word.text}" inside a substitution is not supported`)
    }
    if (previous?.kind === 'redirect' && /^<<-?$/.test(previous.operator)) {
      if (word.expansions.length > 0 || word.text.includes('\n')) {
        throw new ShellSyntaxError('The end mark of a here-document is not a plain word')
      }
      waitingDocuments.push({ redirect: previous, delimiter: word.text, isQuoted: word.quotedFrom !== undefined })
    }
    tokens.push(word)
  }
}

function match(pattern: RegExp, source: Source): string {
  pattern.lastIndex = source.at
  return pattern.exec(source.text)?.[0] ?? ''
}

const isProcessSubstitution = ({ text, at }: Source): boolean =>
  (text[at] === '<' || text[at] === '>') && text[at + 1] === '('
