/*
 * Searches file contents inside this process with JavaScript regular expressions. Both public
 * methods build one expression from the query, read files through readText and leave it to
 * matchedLines to tell which lines fit. The expression has the g flag and remembers its position
 * between tests, so matchedLines resets it. Line indexes count from 0 inside and from 1 in the
 * results.
 */
import { statSync } from 'node:fs'
import { open, readFile } from 'node:fs/promises'
import { sep } from 'node:path'
import { errorText } from '../../../common/error-text'
import { decodeText, looksBinary } from '../text-decoding'
import { findFiles, noiseFor, repositoryFiles, type Surroundings, tooSlow } from './folder-search'
import type { FileMatches, TextQuery, TextSearch } from './text-search'

const LARGEST_FILE_BYTES = 16 * 1024 * 1024
const LONGEST_SEARCH_MS = 30_000
const READ_AT_ONCE = 32

/** The search for computers without ripgrep. */
export class PlainSearch implements TextSearch {
  constructor(private readonly surroundings: Surroundings) {}

  async findFiles(query: TextQuery, place: string): Promise<string[]> {
    const expression = expressionOf(query)
    const files = statSync(place).isFile() ? [place] : await this.searchedFiles(query, place)
    const deadline = Date.now() + LONGEST_SEARCH_MS
    const found: string[] = []
    // The signal and the deadline are checked between batches, so a batch that has begun runs to
    // its end.
    for (let start = 0; start < files.length; start += READ_AT_ONCE) {
      this.surroundings.signal.throwIfAborted()
      if (Date.now() > deadline) throw tooSlow(place)
      const some = files.slice(start, start + READ_AT_ONCE)
      // Promise.all keeps the order, so hits and files share their indexes. The tasks can share
      // one expression because matchedLines runs without a pause.
      const hits = await Promise.all(some.map(async file => matchedLines(await readText(file), expression, query)))
      found.push(...some.filter((_, index) => (hits[index]?.lines.size ?? 0) > 0))
    }
    return found
  }

  async readMatches(query: TextQuery, files: string[]): Promise<FileMatches[]> {
    const expression = expressionOf(query)
    const all = await Promise.all(files.map(async path => ({ path, text: await readText(path) })))
    return all.flatMap(({ path, text }) => {
      const { lines: matched, count } = matchedLines(text, expression, query)
      if (matched.size === 0) return []
      // The set merges contexts that overlap: hits at 4 and 6 with context 1 give 3 to 7, with 5
      // once. The filter below drops indexes before the first line or behind the last.
      const shown = new Set<number>()
      for (const line of [...matched].slice(0, query.mostLines))
        for (let i = -query.context; i <= query.context; i++) shown.add(line + i)
      const texts = text.split('\n')
      const lines = [...shown]
        .sort((one, other) => one - other)
        .filter(index => index in texts)
        .map(index => {
          const text = texts[index] ?? ''
          return { number: index + 1, text, isMatch: matched.has(index), column: text.search(expression) }
        })
      return [{ path, matchCount: count, lines }]
    })
  }

  /**
   * Without a glob the list of the repository is enough, less the noise names below the folder.
   * With one, a file must be in both the walk and that list.
   */
  private async searchedFiles(query: TextQuery, folder: string): Promise<string[]> {
    const known = await repositoryFiles(folder, this.surroundings)
    if (known && !query.glob) {
      const left = noiseFor('', folder)
      return known.filter(
        file =>
          !file
            .slice(folder.length)
            .split(sep)
            .some(name => left.includes(name)),
      )
    }
    const pattern = !query.glob ? '**' : query.glob.includes('/') ? query.glob.replace(/^\//, '') : `**/${query.glob}`
    const chosen = await findFiles(pattern, folder, this.surroundings)
    if (!known) return chosen
    const wanted = new Set(known)
    return chosen.filter(file => wanted.has(file))
  }
}

function expressionOf({ pattern, ignoreCase, multiline }: TextQuery): RegExp {
  // Other engines write the switch for letter case into the pattern.
  const [inline = ''] = /^\(\?i\)/.exec(pattern) ?? []
  const flags = `gm${ignoreCase || inline ? 'i' : ''}${multiline ? 's' : ''}`
  try {
    return new RegExp(pattern.slice(inline.length), flags)
  } catch (error) {
    throw new Error(`The pattern is no valid regular expression: ${errorText(error)}`)
  }
}

function matchedLines(text: string, expression: RegExp, { multiline }: TextQuery) {
  const lines = new Set<number>()
  expression.lastIndex = 0
  if (text === '' || !expression.test(text)) return { lines, count: 0 }
  if (!multiline) {
    // Testing line by line keeps out a match that runs over a line end.
    text.split('\n').forEach((line, index) => {
      expression.lastIndex = 0
      if (expression.test(line)) lines.add(index)
    })
    return { lines, count: lines.size }
  }
  expression.lastIndex = 0
  let count = 0
  let line = 0
  let counted = 0
  const lineAt = (position: number) => {
    for (let end = text.indexOf('\n', counted); end !== -1 && end < position; end = text.indexOf('\n', counted)) {
      line++
      counted = end + 1
    }
    return line
  }
  for (const match of text.matchAll(expression)) {
    count++
    const first = lineAt(match.index)
    // An empty match would otherwise end before it starts.
    const last = lineAt(Math.max(match.index, match.index + match[0].length - 1))
    for (let number = first; number <= last; number++) lines.add(number)
  }
  return { lines, count }
}

/** Nothing for files that hold no text, or that cannot be read. */
async function readText(path: string): Promise<string> {
  try {
    const file = await open(path)
    try {
      const { size } = await file.stat()
      const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(1024), position: 0 })
      if (size > LARGEST_FILE_BYTES || looksBinary(buffer.subarray(0, bytesRead))) return ''
    } finally {
      await file.close()
    }
    // Without its last line end "a\n" is one line, not one and an empty one that a pattern like ^$
    // would fit.
    return decodeText(await readFile(path))
      .text.replaceAll('\r\n', '\n')
      .replace(/\n$/, '')
  } catch {
    return ''
  }
}
