import type { Expansion } from './nodes'

/** A text and the tokens that the shell sees in it. */
export interface LexedShell {
  text: string
  tokens: ShellToken[]
}

export interface LexedExpansion extends Expansion {
  /** The commands inside a command or process substitution. */
  inner?: LexedShell
}

interface TokenPlace {
  start: number
  end: number
}

export interface WordToken extends TokenPlace {
  kind: 'word'
  /** As written. */
  raw: string
  /** Without quotes and escapes; expansions stand as written. */
  text: string
  expansions: LexedExpansion[]
  /** Where in `text` the unquoted characters of brace lists and wildcards stand. */
  marks: number[]
  /** Where in `text` the first quoted or expanded part begins; absent for a plain word. */
  quotedFrom?: number
}

export interface HereDocumentBody {
  body: string
  expansions: LexedExpansion[]
}

export interface RedirectToken extends TokenPlace {
  kind: 'redirect'
  /** Without a descriptor number in front. The next token is the target. */
  operator: string
  hereDocument?: HereDocumentBody
}

export interface OperatorToken extends TokenPlace {
  kind: 'operator'
  /** A control operator, a parenthesis or a line break. */
  operator: string
}

export type ShellToken = WordToken | RedirectToken | OperatorToken

/** How a word begins that gives a variable a value. */
export const ASSIGNMENT = /^[A-Za-z_]\w*(?:\[[^\]]*\])?\+?=/

/** The text is no valid shell command, or one whose meaning is not certain. */
export class ShellSyntaxError extends Error {}

export interface FoundInText {
  parts: number
  /** A "$(cat <<'EOF' … EOF)" was taken for its text. */
  hasLiteralDocument?: boolean
  /** The text gives a name to commands of its own, which could be "cat". */
  namesCommands?: boolean
}

/** A place in a text that is being read. */
export interface Source {
  readonly text: string
  at: number
  /** How many expansions enclose the place. */
  depth: number
  /** What has been found in the whole text. */
  readonly found: FoundInText
  /** Words hold commands and commands hold words, so the reader of words is handed the other one. */
  readonly readCommands: (source: Source, until: 'end' | ')') => LexedShell
}

const MAX_DEPTH = 50

/** A dozen checks look at every part, while the application waits. */
const MAX_PARTS = 5000

/** Counts a token, an expansion, or a character of a brace list or wildcard. */
export function countPart(source: Source): void {
  if (++source.found.parts > MAX_PARTS) throw new ShellSyntaxError('The command is too long to be checked')
}

/** Reads what lies inside an expansion, which must not nest without end. */
export function readNested<T>(source: Source, read: () => T): T {
  if (source.depth >= MAX_DEPTH) throw new ShellSyntaxError('Expansions are nested too deeply')
  source.depth++
  const result = read()
  source.depth--
  return result
}
