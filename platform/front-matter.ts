import { Lexer, Parser, parse } from 'yaml'
import { isRecord } from '../common/is-record'

export interface FrontMatterText {
  /** The fields between the "---" lines; none when the text doesn't begin with such a line. */
  frontMatter: Record<string, unknown>
  body: string
}

/**
 * Strangers write such files. Reading YAML takes seconds for some ten thousand words and brackets, and the program can
 * end where a thousand of them lie in each other.
 */
const MAX_BYTES = 64 * 1024
const MAX_TOKENS = 10_000
const MAX_DEPTH = 100

const FRONT_MATTER = /^---[ \t]*\r?\n(?:([\s\S]*?)\r?\n)??---[ \t]*(?:\r?\n|$)/

/** The YAML text between the "---" lines, and what follows them. Nothing when the text doesn't begin with such lines. */
export function findFrontMatter(text: string): { yaml: string; body: string } | undefined {
  const plainText = withoutByteOrderMark(text)
  const block = FRONT_MATTER.exec(plainText)
  if (!block) return undefined
  const yaml = block[1] ?? ''
  if (Buffer.byteLength(yaml) > MAX_BYTES) throw new Error('The front matter is larger than 64 KB')
  assertModest(yaml)
  return { yaml, body: plainText.slice(block[0].length) }
}

function assertModest(yaml: string): void {
  const parser = new Parser()
  let tokens = 0
  for (const token of new Lexer().lex(yaml)) {
    // It reads as it is asked for its results, of which there are none before the end.
    Array.from(parser.next(token))
    if (parser.stack.length > MAX_DEPTH) throw new Error('The front matter is nested too deeply')
    if (++tokens > MAX_TOKENS) throw new Error('The front matter has too many fields')
  }
}

/** Splits a Markdown file into its YAML fields and its body. Fails when the fields cannot be read. */
export function splitFrontMatter(text: string): FrontMatterText {
  const block = findFrontMatter(text)
  if (!block) return { frontMatter: {}, body: withoutByteOrderMark(text) }
  // Behind an empty line for the "---", errors name the lines as they are counted in the file.
  const frontMatter: unknown = parse(`\n${block.yaml}`, { logLevel: 'error' }) ?? {}
  if (!isRecord(frontMatter)) throw new Error('The front matter must consist of named fields')
  return { frontMatter, body: block.body }
}

const withoutByteOrderMark = (text: string): string => text.replace(/^\uFEFF/, '')
