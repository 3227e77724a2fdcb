import { endsEarly } from './literal-document'
import { type HereDocumentBody, ShellSyntaxError, type Source } from './tokens'
import { readQuotedText } from './word-lexer'

/** The word behind "<<", which also ends the text. */
export interface HereDocumentMark {
  text: string
  /** The shell then takes the text as it stands. */
  isQuoted: boolean
  /** With "<<-" the lines may begin with tabs. */
  hasTabs: boolean
}

/** Reads the lines up to the end mark. They begin behind the line that names the mark. */
export function readHereDocument(source: Source, mark: HereDocumentMark): HereDocumentBody {
  const { text } = source
  const start = source.at
  // Unless the mark is quoted, a backslash joins a line with the next one before the mark is looked for.
  let joined = ''
  while (source.at < text.length) {
    const lineStart = source.at
    const lineBreak = text.indexOf('\n', lineStart)
    const lineEnd = lineBreak === -1 ? text.length : lineBreak
    const line = text.slice(lineStart, lineEnd)
    source.at = Math.min(lineEnd + 1, text.length)
    if (!mark.isQuoted && endsInEscape(line)) {
      joined += line.slice(0, -1)
      continue
    }
    const whole = joined + line
    const content = mark.hasTabs ? whole.replace(/^\t+/, '') : whole
    if (content === mark.text) {
      const body = text.slice(start, lineStart)
      return { body, expansions: mark.isQuoted ? [] : readQuotedText({ ...source, text: body, at: 0 }).expansions }
    }
    if (source.depth > 0 && endsEarly(content, mark.text)) {
      throw new ShellSyntaxError('A line begins like the end of its here-document')
    }
    joined = ''
  }
  throw new ShellSyntaxError('A here-document has no end mark')
}

function endsInEscape(line: string): boolean {
  let plainEnd = line.length
  while (line[plainEnd - 1] === '\\') plainEnd--
  return (line.length - plainEnd) % 2 === 1
}
