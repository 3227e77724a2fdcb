/*
 * Runs ripgrep as a child process and turns its output into matches. Files with a hit are listed
 * by findFiles; readMatches takes files and counts or reads their matching lines. GB18030 has to
 * be named to ripgrep, so a search may run twice, and files are split by isChinese before they are
 * read. Everything goes through run, which limits time and output and gives the output back as one
 * string.
 */
import { spawn } from 'node:child_process'
import { statSync } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { z } from 'zod'
import { decodeText } from '../text-decoding'
import { noiseFor, type Surroundings, tooSlow } from './folder-search'
import { startsAsUtf8 } from './line-range'
import type { FileMatches, TextQuery, TextSearch } from './text-search'

const LONGEST_SEARCH_MS = 30_000
const MOST_OUTPUT_BYTES = 64 * 1024 * 1024
/** Of a larger file only the beginning tells its encoding. */
const WHOLE_FILE_BYTES = 16 * 1024 * 1024
const AS_CHINESE = ['--encoding', 'gb18030']
/** Letters beyond ASCII, as they are or by their class or number. */
const DEPENDS_ON_ENCODING = /[^\p{ASCII}]|\\[pux]/u

/**
 * The JSON of ripgrep holds valid UTF-8 as text and anything else as base64 bytes.
 */
const textSchema = z.union([
  z.object({ text: z.string() }).transform(({ text }) => text),
  z.object({ bytes: z.string() }).transform(({ bytes }) => Buffer.from(bytes, 'base64').toString()),
])
const lineSchema = z.object({
  type: z.enum(['match', 'context']),
  data: z.object({
    path: textSchema,
    lines: textSchema,
    line_number: z.number(),
    submatches: z.array(z.object({ start: z.number() })),
  }),
})

export class RipgrepSearch implements TextSearch {
  constructor(
    private readonly program: string,
    private readonly surroundings: Surroundings,
  ) {}

  async findFiles(query: TextQuery, place: string): Promise<string[]> {
    // The pattern foo is searched once, 世界 a second time as GB18030.
    const encodings = DEPENDS_ON_ENCODING.test(query.pattern) ? [[], AS_CHINESE] : [[]]
    const [files = [], others = []] = await Promise.all(encodings.map(encoding => this.findAs(encoding, query, place)))
    const found = new Set(files)
    // UTF-8 bytes read as GB18030 can fit by chance, so a hit of the second search counts only if
    // the file has that encoding.
    for (const file of others) if (!found.has(file) && (await isChinese(file))) found.add(file)
    return [...found]
  }

  async readMatches(query: TextQuery, files: string[]): Promise<FileMatches[]> {
    // Filling the map first keeps the results in the order of the given files. Its keys must equal
    // the paths that ripgrep prints, or the matches are dropped.
    const found = new Map<string, FileMatches>(files.map(path => [path, { path, matchCount: 0, lines: [] }]))
    const areChinese = await Promise.all(files.map(isChinese))
    for (const wanted of [false, true]) {
      const some = files.filter((_, index) => areChinese[index] === wanted)
      if (some.length === 0) continue
      const options = [...(wanted ? AS_CHINESE : []), ...queryArguments(query)]
      if (query.mostLines === 0) await this.count(options, some, found)
      else
        await this.readLines(
          ['--context', `${query.context}`, '--max-count', `${query.mostLines}`, ...options],
          some,
          found,
        )
    }
    return [...found.values()].filter(matches => matches.matchCount > 0)
  }

  private async findAs(encoding: string[], query: TextQuery, place: string): Promise<string[]> {
    const options = ['--files-with-matches', '--null', ...encoding, ...queryArguments(query)]
    // For a single file the output is its name or nothing, so its being empty is the answer. The
    // glob and the noise names do not apply here.
    if (statSync(place).isFile()) return (await this.run(options, dirname(place), [place])) ? [place] : []
    // The last pattern that fits decides.
    const left = noiseFor(query.glob ?? '', place).flatMap(name => ['--glob', `!**/${name}`])
    const choice = ['--hidden', ...(query.glob ? ['--glob', query.glob] : []), ...left]
    // Patterns for files count from the folder where the search runs.
    const output = await this.run([...choice, ...options], place, ['.'])
    // Names end with a null character, because they may hold a line end themselves. The empty
    // piece behind the last one falls away.
    return output.split('\0').flatMap(name => (name ? [join(place, name)] : []))
  }

  private async count(options: string[], files: string[], found: Map<string, FileMatches>): Promise<void> {
    // Given one file, ripgrep leaves out the name unless told otherwise, and the expression below
    // needs it.
    const output = await this.run(['--count', '--with-filename', '--null', ...options], undefined, files)
    for (const [, path = '', count] of output.matchAll(/([^\0]+)\0(\d+)\r?\n/gy)) {
      const matches = found.get(path)
      if (matches) matches.matchCount = Number(count)
    }
  }

  private async readLines(options: string[], files: string[], found: Map<string, FileMatches>): Promise<void> {
    for (const json of (await this.run(['--json', ...options], undefined, files)).split('\n')) {
      // The other lines tell where a file begins and how long the search took.
      if (!json.startsWith('{"type":"match"') && !json.startsWith('{"type":"context"')) continue
      const { type, data } = lineSchema.parse(JSON.parse(json))
      const matches = found.get(data.path)
      if (!matches) continue
      if (type === 'match') matches.matchCount++
      // ripgrep counts bytes, a column counts UTF-16 units: in "世界x" the x starts at byte 6 and
      // gets column 2.
      const column = Buffer.from(data.lines).toString('utf8', 0, data.submatches[0]?.start ?? 0).length
      const texts = data.lines.replace(/\r?\n$/, '').split(/\r?\n/)
      // A match over several lines comes as one message. It raises the count by one but adds its
      // lines singly, and the column belongs to the first.
      texts.forEach((text, index) => {
        const number = data.line_number + index
        matches.lines.push({ number, text, isMatch: type === 'match', column: index === 0 ? column : 0 })
      })
    }
  }

  private run(options: string[], cwd: string | undefined, places: string[]): Promise<string> {
    const { env, signal } = this.surroundings
    return new Promise((resolve, reject) => {
      // A configuration file of the user could change the output, so it is left out. Behind the
      // two dashes a path that starts with a dash is no option.
      const args = ['--no-config', '--no-messages', ...options, '--', ...places]
      const child = spawn(this.program, args, {
        cwd,
        env,
        signal,
        stdio: ['ignore', 'pipe', 'pipe'],
        windowsHide: true,
      })
      const output: Buffer[] = []
      let size = 0
      let errors = ''
      let isTooSlow = false
      const timer = setTimeout(() => {
        isTooSlow = true
        child.kill()
      }, LONGEST_SEARCH_MS)
      child.stdout.on('data', (chunk: Buffer) => {
        output.push(chunk)
        size += chunk.length
        // Killing leads to the close handler, which turns the size into an error, so a cut output
        // is not taken for a whole one.
        if (size > MOST_OUTPUT_BYTES) child.kill()
      })
      child.stderr.setEncoding('utf8').on('data', (chunk: string) => {
        errors += chunk
      })
      child.once('error', reject)
      // Close comes after the pipes have ended, so the output is complete. Exit code 1 means no
      // match and resolves with an empty string. After an abort the error handler has already
      // rejected, and what happens here changes nothing.
      child.once('close', code => {
        clearTimeout(timer)
        const text = Buffer.concat(output).toString('utf8')
        if (isTooSlow) reject(tooSlow(cwd ?? 'these files'))
        // 2 also stands for a file that could not be read; the others were searched all the same.
        else if (code === 2 && text === '' && errors.trim()) reject(new Error(errors.trim()))
        else if (size > MOST_OUTPUT_BYTES) reject(new Error('The search found too much to read. Narrow it.'))
        else resolve(text)
      })
    })
  }
}

/** Whether `Read` would take the file for GB18030. */
async function isChinese(path: string): Promise<boolean> {
  try {
    if ((await stat(path)).size <= WHOLE_FILE_BYTES) return decodeText(await readFile(path)).encoding === 'gb18030'
    // In a large file whatever does not start as UTF-8 counts as GB18030.
    return !(await startsAsUtf8(path))
  } catch {
    // An unreadable file goes with the files that are searched without a named encoding.
    return false
  }
}

function queryArguments({ pattern, ignoreCase, multiline }: TextQuery): string[] {
  // The engine changes when a pattern needs more, such as lookaround. With crlf a dollar sign also
  // fits before \r\n, and the regexp option lets a pattern start with a dash.
  const options = ['--engine', 'auto', '--crlf', '--regexp', pattern]
  if (ignoreCase) options.push('--ignore-case')
  if (multiline) options.push('--multiline', '--multiline-dotall')
  return options
}
