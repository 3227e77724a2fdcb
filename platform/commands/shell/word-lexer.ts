/*
 * Reads one word of a shell command into a token: the text that is left when quotes are resolved,
 * the expansions in it, and the places of unquoted special characters. readWord takes a word of
 * plain characters in one step and otherwise calls readWordPart until the word ends. The readers
 * share a Source, whose position they move forward, and a WordParts, to which they append. Nested
 * commands go back to source.readCommands by way of readNested. Unclosed or unclear forms end in a
 * ShellSyntaxError.
 */
import { decodeAnsiCQuotes } from './ansi-c-quotes'
import { readLiteralDocument } from './literal-document'
import { countPart, type LexedExpansion, readNested, ShellSyntaxError, type Source, type WordToken } from './tokens'

/**
 * Marks and quotedFrom count in the text built so far, not in the source. For "a"* the text is a*,
 * quotedFrom is 0 and the mark is 1, though the star is the fourth character of the source.
 */
type WordParts = Pick<WordToken, 'text' | 'expansions' | 'marks' | 'quotedFrom'>

/** How the place is quoted. A here-document is read like a text between double quotes that may hold such quotes. */
type Quotes = 'none' | 'double' | 'here-document'

/**
 * Sticky, so a test matches at lastIndex or not at all. The object is shared, so lastIndex has to
 * be set before each test; a failed test puts it back to 0.
 */
const PLAIN = /[^ \t\n'"\\$`|&;()<>{},*?[\]]+/y
const PLAIN_IN_QUOTES = /[^"\\$`]+/y

export function readWord(source: Source): WordToken {
  const { text } = source
  const start = source.at
  PLAIN.lastIndex = start
  // A word such as ls has no quotes or special characters, so raw and text are the same. For
  // a{b,c} the match stops at the brace, which ends no word; source.at has not moved yet, and the
  // loop below reads the word from its start.
  if (PLAIN.test(text) && isWordEnd(text[PLAIN.lastIndex])) {
    source.at = PLAIN.lastIndex
    const raw = text.slice(start, source.at)
    refuseFollowingParenthesis(raw, text, source.at)
    return { kind: 'word', start, end: source.at, raw, text: raw, expansions: [], marks: [] }
  }
  const word: WordParts = { text: '', expansions: [], marks: [] }
  while (readWordPart(source, word)) {
    // Each turn has read one more part.
  }
  refuseFollowingParenthesis(word.text, text, source.at)
  refuseUnclearBrackets(word, source.at < text.length)
  return { kind: 'word', start, end: source.at, raw: text.slice(start, source.at), ...word }
}

/**
 * The signs < and > are missing here because <( and >( can go on a word. For a>b the quick way in
 * readWord therefore fails, and readWordPart ends the word at the sign.
 */
const isWordEnd = (character: string | undefined): boolean =>
  character === undefined || ' \t\n|&;()'.includes(character)

/** False at the end of the word. */
function readWordPart(source: Source, word: WordParts): boolean {
  const { text } = source
  copyMatch(PLAIN, source, word)
  const character = text[source.at]
  if (character === undefined || isWordEnd(character)) return false
  switch (character) {
    case '<':
    case '>':
      if (text[source.at + 1] !== '(') return false
      readSubstitution(source, word, 'ProcessSubstitution')
      return true
    case '\\':
      readEscape(source, word)
      return true
    case "'": {
      const end = text.indexOf("'", source.at + 1)
      if (end === -1) throw new ShellSyntaxError('A single quote is not closed')
      // Marked before the text is added, so that quotedFrom is the offset of the first quoted
      // character. An empty pair of quotes adds no text but still counts as quoted.
      markQuoted(word)
      word.text += text.slice(source.at + 1, end)
      source.at = end + 1
      return true
    }
    case '"':
      readDoubleQuotes(source, word)
      return true
    case '$':
      readDollar(source, word, 'none')
      return true
    case '`':
      readBackticks(source, word, 'none')
      return true
    default:
      countPart(source)
      // Braces, commas, brackets, stars and question marks arrive here. a{b,c} gets the marks 1, 3
      // and 5, by which expandWordBraces tells them from quoted ones.
      word.marks.push(word.text.length)
      word.text += character
      source.at++
      return true
  }
}

function copyMatch(pattern: RegExp, source: Source, word: WordParts): void {
  pattern.lastIndex = source.at
  if (!pattern.test(source.text)) return
  word.text += source.text.slice(source.at, pattern.lastIndex)
  source.at = pattern.lastIndex
}

function markQuoted(word: WordParts): void {
  word.quotedFrom ??= word.text.length
}

function readEscape(source: Source, word: WordParts): void {
  const next = source.text[source.at + 1]
  // Bash keeps a backslash at the very end, zsh drops it.
  if (next === undefined) throw new ShellSyntaxError('The command ends in a backslash')
  source.at += 2
  // An escaped line break joins two lines: it adds nothing and, unlike the other escapes, does not
  // make the word quoted.
  if (next === '\n') return
  markQuoted(word)
  word.text += next
}

function readDoubleQuotes(source: Source, word: WordParts): void {
  markQuoted(word)
  source.at++
  readQuotedParts(source, word, 'double')
  if (source.text[source.at] !== '"') throw new ShellSyntaxError(UNCLOSED_DOUBLE_QUOTE)
  source.at++
}

export const UNCLOSED_DOUBLE_QUOTE = 'A double quote is not closed'

/** Reads the text of a here-document. */
export function readQuotedText(source: Source): WordParts {
  const word: WordParts = { text: '', expansions: [], marks: [] }
  readQuotedParts(source, word, 'here-document')
  return word
}

function readQuotedParts(source: Source, word: WordParts, quotes: Quotes): void {
  const { text } = source
  for (;;) {
    copyMatch(PLAIN_IN_QUOTES, source, word)
    const character = text[source.at]
    if (character === undefined || (character === '"' && quotes === 'double')) return
    const document = character === '$' && quotes === 'double' ? readLiteralDocument(text, source.at) : undefined
    if (document) {
      countPart(source)
      source.found.hasLiteralDocument = true
      word.text += document.value
      source.at = document.end
    } else if (character === '$') readDollar(source, word, quotes)
    else if (character === '`') readBackticks(source, word, quotes)
    else if (character === '\\') {
      // Between double quotes \$ gives $, but \d keeps its backslash. At the end of the text next
      // is empty: one backslash is added and the position moves by one, not past the end.
      const next = text[source.at + 1] ?? ''
      const isEscape = next !== '' && '$`"\\\n'.includes(next)
      word.text += next === '\n' ? '' : isEscape ? next : `\\${next}`
      source.at += 1 + next.length
    } else {
      word.text += character
      source.at++
    }
  }
}

function readDollar(source: Source, word: WordParts, quotes: Quotes): void {
  countPart(source)
  const { text, at } = source
  const next = text[at + 1] ?? ''
  if (next === '(') {
    if (text[at + 2] === '(') readArithmetic(source, word, '$((')
    else readSubstitution(source, word, 'CommandExpansion')
  } else if (next === '{') readParameter(source, word, quotes)
  else if (/[A-Za-z_]/.test(next)) {
    NAME.lastIndex = at + 1
    NAME.test(text)
    addExpansion(word, { type: 'ParameterExpansion' }, text.slice(at, NAME.lastIndex))
    source.at = NAME.lastIndex
  } else if (/[0-9*@#?$!-]/.test(next)) {
    // These names have one character: $10 is $1 with a 0 behind it.
    addExpansion(word, { type: 'ParameterExpansion' }, text.slice(at, at + 2))
    source.at += 2
  } else if (next === "'" && quotes === 'none') {
    markQuoted(word)
    const { value, end } = decodeAnsiCQuotes(text, at + 2)
    word.text += value
    source.at = end
  } else if (
    next === '[' ||
    (next === '"' && quotes === 'none') ||
    /^(?:\\\n|[~=^+]+[\w{(])/.test(text.slice(at + 1, at + 9))
  ) {
    // Old arithmetic, a text for translation, an expansion behind an escaped line break, and variables of zsh.
    throw new ShellSyntaxError(`"$${next}" is not supported`)
  } else {
    // A dollar sign that begins nothing is text, like the one in "5$".
    word.text += '$'
    source.at++
  }
}

const NAME = /\w+/y

/**
 * Keeps the expansion in the text as it was written and adds no marks for it, so the braces of
 * ${a} are not taken for a brace list. quotedFrom is set even when no quotes stand around the
 * expansion.
 */
function addExpansion(word: WordParts, expansion: LexedExpansion, raw: string): void {
  markQuoted(word)
  word.expansions.push(expansion)
  word.text += raw
}

function readSubstitution(source: Source, word: WordParts, type: 'CommandExpansion' | 'ProcessSubstitution'): void {
  const start = source.at
  source.at += 2
  const inner = readNested(source, () => source.readCommands(source, ')'))
  addExpansion(word, { type, inner }, source.text.slice(start, source.at))
}

/** Between backticks a backslash escapes a backtick, a dollar sign and itself; other quotes don't hide a backtick. */
function readBackticks(source: Source, word: WordParts, quotes: Quotes): void {
  const { text, at: start } = source
  let end = start + 1
  // An escape takes two characters, so an escaped backtick doesn't end the loop. A backslash as
  // the last character carries end past the length, hence the >= below.
  while (end < text.length && text[end] !== '`') end += text[end] === '\\' ? 2 : 1
  if (end >= text.length) throw new ShellSyntaxError('A backtick is not closed')
  const escaped = quotes === 'double' ? /\\([$`\\"])/g : /\\([$`\\])/g
  const commands = text.slice(start + 1, end).replace(escaped, '$1')
  // Unescaping shifts the offsets, so the commands get a copy of the source with a position of its
  // own. The copy is shallow: what is noted in its found object reaches the outer source too.
  const inner = readNested(source, () => source.readCommands({ ...source, text: commands, at: 0 }, 'end'))
  source.at = end + 1
  addExpansion(word, { type: 'CommandExpansion', inner }, text.slice(start, source.at))
}

/** Reads "((…))" as one word, whose text is "((". */
export function readArithmeticCommand(source: Source, isLoopHead: boolean): WordToken {
  const start = source.at
  const word: WordParts = { text: '', expansions: [], marks: [] }
  readArithmetic(source, word, '((')
  const { text: raw, expansions } = word
  if (!isLoopHead) {
    // A plain "sh" sees two subshells here, and runs what stands in them.
    const inner = readNested(source, () => source.readCommands({ ...source, text: raw.slice(2, -2), at: 0 }, 'end'))
    expansions.push({ type: 'ArithmeticExpansion', inner })
  }
  return { kind: 'word', start, end: source.at, raw, text: '((', expansions, marks: [] }
}

/** A subscript runs the commands in it, so arithmetic with a bracket counts as a command substitution. */
function readArithmetic(source: Source, word: WordParts, opening: '$((' | '(('): void {
  const { text, at: start } = source
  const inner: WordParts = { text: '', expansions: [], marks: [] }
  let openParentheses = 0
  source.at += opening.length
  readNested(source, () => {
    for (;;) {
      const character = text[source.at]
      // Gathered in inner, not in word, because the whole raw text goes into word at the end; from
      // inner just the expansions are handed over.
      if (character === '$') readDollar(source, inner, 'double')
      else if (character === '`') readBackticks(source, inner, 'double')
      else if (character === ')' && openParentheses === 0) return
      else if (character === undefined || '\'"\\'.includes(character)) {
        throw new ShellSyntaxError('An arithmetic expansion is not plain')
      } else {
        // In $(((1+2)*3)) the inner pair takes the count to 1 and back to 0, so the next closing
        // parenthesis is the first of the last two.
        openParentheses += character === '(' ? 1 : character === ')' ? -1 : 0
        source.at++
      }
    }
  })
  // With a single parenthesis here the text would be a command substitution that begins with a subshell.
  if (text[source.at + 1] !== ')') throw new ShellSyntaxError(`"${opening}" is not closed by "))"`)
  source.at += 2
  const raw = text.slice(start, source.at)
  // $((a[$(id)])) thus lists two command substitutions: the whole and, behind it, the inner one.
  addExpansion(word, { type: raw.includes('[') ? 'CommandExpansion' : 'ArithmeticExpansion' }, raw)
  word.expansions.push(...inner.expansions)
}

function readParameter(source: Source, word: WordParts, quotes: Quotes): void {
  const { text, at: start } = source
  const inner: WordParts = { text: '', expansions: [], marks: [] }
  source.at += 2
  // "${ command; }" runs a command in newer shells.
  if (!/[\w*@#?$!-]/.test(text[source.at] ?? '')) throw new ShellSyntaxError('An expansion begins with no name')
  // The first character is taken as it is, so that the second dollar sign of ${$} begins no
  // expansion.
  source.at++
  readNested(source, () => {
    while (text[source.at] !== '}') readParameterPart(source, inner, quotes)
  })
  source.at++
  // ${a:-$b} goes into the text whole and gives two expansions, the outer one first.
  addExpansion(word, { type: 'ParameterExpansion' }, text.slice(start, source.at))
  word.expansions.push(...inner.expansions)
}

/**
 * Moves the source forward or throws, also at the end of the text; the loop in readParameter
 * relies on this to end.
 */
function readParameterPart(source: Source, inner: WordParts, quotes: Quotes): void {
  const character = source.text[source.at]
  if (character === '$') readDollar(source, inner, quotes)
  else if (character === '`') readBackticks(source, inner, quotes)
  else if (character === '"') readDoubleQuotes(source, inner)
  else if (character === '\\') readEscape(source, inner)
  // Quotes and braces inside, and where they end, differ between shells.
  else if (
    character === undefined ||
    "'{".includes(character) ||
    /^[<>]\(/.test(source.text.slice(source.at, source.at + 2))
  )
    throw new ShellSyntaxError('An expansion with "${" is not plain')
  else source.at++
}

/** Patterns with parentheses follow rules of their own. Only functions and lists of values are plain. */
function refuseFollowingParenthesis(word: string, text: string, end: number): void {
  // f() and a=(1 2) pass; a+(b) is refused.
  if (text[end] !== '(' || text[end + 1] === ')' || word.endsWith('=')) return
  throw new ShellSyntaxError('A parenthesis stands in a word')
}

function refuseUnclearBrackets(word: WordParts, isFollowed: boolean): void {
  if (word.marks.length === 0) return
  const brackets = word.marks.map(mark => word.text[mark])
  const countOf = (bracket: string): number => brackets.filter(mark => mark === bracket).length
  // In zsh such a brace closes the group around the command.
  const endsInBrace = word.marks.at(-1) === word.text.length - 1 && brackets.at(-1) === '}'
  // a} is refused, while } alone and a{b} pass.
  if (endsInBrace && word.text !== '}' && countOf('}') > countOf('{')) {
    throw new ShellSyntaxError('A closing brace ends a word')
  }
  // The shell goes on reading an open subscript behind blanks and operators.
  if (isFollowed && /^[A-Za-z_]\w*\[/.test(word.text) && countOf('[') > countOf(']')) {
    throw new ShellSyntaxError('A subscript is not closed')
  }
}
