import { parse } from 'yaml'
import { isRecord } from '../common/is-record'

export interface FrontMatterText {
  /** The fields between the "---" lines; none when the text doesn't begin with such a line. */
  frontMatter: Record<string, unknown>
  body: string
}

/** Reading YAML takes seconds for some ten thousand keys, and such files are written by strangers. */
const MAX_BYTES = 64 * 1024

const FRONT_MATTER = /^---[ \t]*\r?\n(?:([\s\S]*?)\r?\n)??---[ \t]*(?:\r?\n|$)/

/** The YAML text between the "---" lines, and what follows them. Nothing when the text doesn't begin with such lines. */
export function findFrontMatter(text: string): { yaml: string; body: string } | undefined {
  const plainText = withoutByteOrderMark(text)
  const block = FRONT_MATTER.exec(plainText)
  if (!block) return undefined
  const yaml = block[1] ?? ''
  if (Buffer.byteLength(yaml) > MAX_BYTES) throw new Error('The front matter is larger than 64 KB')
  return { yaml, body: plainText.slice(block[0].length) }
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
