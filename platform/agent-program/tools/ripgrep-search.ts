import { spawn } from 'node:child_process'
import { statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { z } from 'zod'
import { noiseFor, type Surroundings, tooSlow } from './folder-search'
import type { FileMatches, TextQuery, TextSearch } from './text-search'

const LONGEST_SEARCH_MS = 30_000
const MOST_OUTPUT_BYTES = 64 * 1024 * 1024

const textSchema = z.union([
  z.object({ text: z.string() }).transform(({ text }) => text),
  z.object({ bytes: z.string() }).transform(({ bytes }) => Buffer.from(bytes, 'base64').toString('latin1')),
])
const lineSchema = z.object({
  type: z.enum(['match', 'context']),
  data: z.object({ path: textSchema, lines: textSchema, line_number: z.number() }),
})

export class RipgrepSearch implements TextSearch {
  constructor(
    private readonly program: string,
    private readonly surroundings: Surroundings,
  ) {}

  async findFiles(query: TextQuery, place: string): Promise<string[]> {
    if (statSync(place).isFile()) {
      return (await this.run(['--files-with-matches', ...queryArguments(query)], dirname(place), [place]))
        ? [place]
        : []
    }
    // The last pattern that fits decides.
    const left = noiseFor(query.glob ?? '', place).flatMap(name => ['--glob', `!**/${name}`])
    const choice = ['--hidden', ...(query.glob ? ['--glob', query.glob] : []), ...left]
    // Patterns for files count from the folder where the search runs.
    const output = await this.run(['--files-with-matches', '--null', ...choice, ...queryArguments(query)], place, ['.'])
    return output.split('\0').flatMap(name => (name ? [join(place, name)] : []))
  }

  async readMatches(query: TextQuery, files: string[]): Promise<FileMatches[]> {
    const options = ['--json', '--context', String(query.context), ...queryArguments(query)]
    const output = await this.run(options, undefined, files)
    const found = new Map<string, FileMatches>(files.map(path => [path, { path, matchCount: 0, lines: [] }]))
    for (const json of output.split('\n')) {
      // The other lines tell where a file begins and how long the search took.
      if (!json.startsWith('{"type":"match"') && !json.startsWith('{"type":"context"')) continue
      const { type, data } = lineSchema.parse(JSON.parse(json))
      const matches = found.get(data.path)
      if (!matches) continue
      if (type === 'match') matches.matchCount++
      const texts = data.lines.replace(/\r?\n$/, '').split(/\r?\n/)
      texts.forEach((text, index) => {
        matches.lines.push({ number: data.line_number + index, text, isMatch: type === 'match' })
      })
    }
    return [...found.values()].filter(matches => matches.matchCount > 0)
  }

  private run(options: string[], cwd: string | undefined, places: string[]): Promise<string> {
    const { env, signal } = this.surroundings
    return new Promise((resolve, reject) => {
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
        if (size > MOST_OUTPUT_BYTES) child.kill()
      })
      child.stderr.setEncoding('utf8').on('data', (chunk: string) => {
        errors += chunk
      })
      child.once('error', reject)
      child.once('close', code => {
        clearTimeout(timer)
        const text = Buffer.concat(output).toString('utf8')
        if (isTooSlow) reject(tooSlow(cwd ?? 'these files'))
        // 2 also stands for a file that could not be read; the others were searched all the same.
        else if (code === 2 && text === '' && errors.trim()) reject(new Error(errors.trim()))
        // A killed search may end in the middle of a line.
        else resolve(size > MOST_OUTPUT_BYTES ? text.slice(0, text.lastIndexOf('\n') + 1) : text)
      })
    })
  }
}

function queryArguments({ pattern, ignoreCase, multiline }: TextQuery): string[] {
  const options = ['--engine', 'auto', '--crlf', '--regexp', pattern]
  if (ignoreCase) options.push('--ignore-case')
  if (multiline) options.push('--multiline', '--multiline-dotall')
  return options
}
