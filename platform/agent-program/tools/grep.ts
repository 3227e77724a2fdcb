/*
 * Searches file contents in two passes: one finds the files that match, the other reads the
 * matching lines or counts. Between them the files are sorted by their last change and narrowed to
 * those that may be read, so the limit is spent on the newest ones. For `files` the second pass is
 * left out. Results come through async generators, so later batches are neither asked about nor
 * read once the answer is full.
 */
import { statSync } from 'node:fs'
import { z } from 'zod'
import { cutText } from '../../../common/cut-text'
import { findProgram } from '../find-program'
import { withOpenFiles } from '../judged-paths'
import { defineTool } from './define-tool'
import { resolveToolPath } from './file-paths'
import { newestFirst, type ReadableFile, readableOnes } from './folder-search'
import { cutLine } from './line-range'
import { PlainSearch } from './plain-search'
import { RipgrepSearch } from './ripgrep-search'
import type { FileMatches, TextQuery, TextSearch } from './text-search'
import type { ToolContext } from './tool-types'

const DEFAULT_LIMIT = 100
const LONGEST_LINE = 500
const MOST_CHARACTERS = 50_000
const FILES_AT_ONCE = 20
/** Said with every answer: to say it only after a hit would tell what is in those files. */
const LEFT_OUT =
  '[Without full file access, files named like credentials (such as .env, auth.*, token.*, *.key) are left out.]'

const input = z.object({
  pattern: z.string().min(1).describe('A regular expression, such as `function \\w+Session` or `TODO|FIXME`'),
  path: z.string().optional().describe('The folder or file to search; the working folder when left out'),
  glob: z.string().optional().describe('Search only files that match, such as `*.ts` or `src/**/*.{js,jsx}`'),
  output_mode: z
    .enum(['files', 'lines', 'count'])
    .optional()
    .describe(
      '`files`: paths only (when left out); `lines`: the matching lines; `count`: the number of matches a file',
    ),
  context: z.number().int().min(0).max(50).optional().describe('Lines to show before and after each match'),
  ignore_case: z.boolean().optional().describe('Take capital and small letters for the same'),
  multiline: z.boolean().optional().describe('Let the pattern reach over line ends; `.` then matches them too'),
  limit: z
    .number()
    .int()
    .positive()
    .max(1_000)
    .optional()
    .describe(`Files or lines to return; ${DEFAULT_LIMIT} when left out`),
})

export const grepTool = defineTool({
  name: 'Grep',
  description: `Searches the text of files with a regular expression.

- Returns the paths of matching files, the latest changes first. With \`output_mode\` \`lines\` it shows the lines with their numbers, with \`context\` also those around them.
- Special characters that stand for themselves need a backslash: \`foo\\(\\)\`, \`interface\\{\\}\`.
- Files that the repository ignores are not searched, unless \`path\` names them.
- Use this tool and not \`grep\` or \`rg\` in Bash.`,
  input,
  isReadOnly: true,
  async run(call, context) {
    const place = resolveToolPath(call.path || '.', context.cwd)
    if (!statSync(place, { throwIfNoEntry: false })) throw new Error(`${place} does not exist.`)
    const ripgrep = findProgram('rg', context.env)
    // Both searches take the same query and serve both passes, so nothing below depends on which
    // one was chosen.
    const search = ripgrep ? new RipgrepSearch(ripgrep, context) : new PlainSearch(context)
    // What the limit counts depends on the mode: files for `files` and `count`, lines for `lines`,
    // where the lines around a match use it up too.
    const limit = call.limit ?? DEFAULT_LIMIT
    const query: TextQuery = {
      pattern: call.pattern,
      ignoreCase: call.ignore_case ?? false,
      multiline: call.multiline ?? false,
      glob: call.glob,
      context: call.output_mode === 'lines' ? (call.context ?? 0) : 0,
      // One more tells that there are more.
      mostLines: call.output_mode === 'count' ? 0 : limit + 1,
    }
    const files = await newestFirst(await search.findFiles(query, place))
    const shown =
      (call.output_mode ?? 'files') === 'files'
        ? await listFiles(files, limit, context)
        : await listMatches(search, query, files, limit, call.output_mode === 'count', context)
    const found = shown || `Nothing in ${place} matches ${call.pattern}.`
    return { content: context.options.readableFiles ? `${found}\n${LEFT_OUT}` : found }
  },
})

async function listFiles(files: string[], limit: number, context: ToolContext): Promise<string> {
  const shown: string[] = []
  for await (const { path: file } of readableOnes(files, context)) {
    // A further readable file must turn up before the notice is added, so a list that just reaches
    // the limit does not claim that there are more.
    if (shown.length === limit) return `${shown.join('\n')}\n${moreText('files', limit)}`
    shown.push(file)
  }
  return shown.join('\n')
}

async function listMatches(
  search: TextSearch,
  query: TextQuery,
  files: string[],
  limit: number,
  countOnly: boolean,
  context: ToolContext,
): Promise<string> {
  const parts: string[] = []
  let left = limit
  let length = 0
  for await (const matches of matchesOf(search, query, files, context)) {
    // Checked when another file with matches has arrived, so the notice is true. The length is
    // compared between files and not within one, so the last part may go past MOST_CHARACTERS.
    if (left <= 0 || length > MOST_CHARACTERS) {
      // The character limit can end the list early: with a limit of 100 and 30 left, the notice
      // says that 70 are shown.
      parts.push(moreText(countOnly ? 'files' : 'lines', limit - Math.max(0, left)))
      break
    }
    const lines = matches.lines.slice(0, left)
    const part = countOnly ? `${matches.path}: ${matches.matchCount}` : `${matches.path}\n${describeLines(lines)}\n`
    parts.push(part)
    length += part.length
    left -= countOnly ? 1 : lines.length
    // This file alone had more lines than were left, so the slice used up the limit. It works for
    // a single file too because the query asks for limit + 1 lines: at 100, a 101st line shows
    // that something was cut.
    if (!countOnly && lines.length < matches.lines.length) {
      parts.push(moreText('lines', limit))
      break
    }
  }
  // Each part with lines ends in a line break of its own, which leaves an empty line between
  // files; the last one is trimmed.
  return parts.join('\n').trimEnd()
}

async function* matchesOf(
  search: TextSearch,
  query: TextQuery,
  files: string[],
  context: ToolContext,
): AsyncGenerator<FileMatches> {
  // Files are gathered into batches of FILES_AT_ONCE, so 45 files are read as 20, 20 and 5. The
  // check after the loop reads the incomplete last batch.
  let some: ReadableFile[] = []
  for await (const file of readableOnes(files, context)) {
    some.push(file)
    if (some.length < FILES_AT_ONCE) continue
    yield* await readMatches(search, query, some)
    some = []
  }
  if (some.length > 0) yield* await readMatches(search, query, some)
}

/** A command in the background may put a link in the place of a file that was judged. */
const readMatches = (search: TextSearch, query: TextQuery, files: ReadableFile[]): Promise<FileMatches[]> =>
  withOpenFiles(
    files.map(({ realPath }) => realPath),
    async opened => {
      // The search gets the opened names, not the paths, so this map leads each result back to the
      // path that the model knows. Files that could not be opened are dropped here.
      const names = new Map(files.flatMap(({ path }, index) => (opened[index] ? [[opened[index], path]] : [])))
      const found = await search.readMatches(query, [...names.keys()])
      return found.map(matches => ({ ...matches, path: names.get(matches.path) ?? matches.path }))
    },
  )

/** Matches have a colon after the number, lines around them a dash; "--" stands for lines left out. */
function describeLines(lines: FileMatches['lines']): string {
  return lines
    .map(({ number, text, isMatch, column }, index) => {
      const before = lines[index - 1]
      const gap = before && !before.isMatch && number > before.number + 1 ? '--\n' : ''
      const shown = aroundMatch(text, column)
      return `${gap}${number}${isMatch ? ':' : '-'}${shown}`
    })
    .join('\n')
}

/** Of a long line the part with the match. */
function aroundMatch(line: string, column = 0): string {
  // With a match at column 1200 of a long line, cutText is asked for the first 1100 characters and
  // the rest is shown, which keeps about 100 before the match. Up to column 250 the line is shown
  // from its start.
  const start =
    line.length > LONGEST_LINE && column > LONGEST_LINE / 2 ? cutText(line, column - LONGEST_LINE / 5).length : 0
  return `${start > 0 ? '[line cut] …' : ''}${cutLine(line.slice(start), LONGEST_LINE)}`
}

function moreText(what: 'files' | 'lines', shown: number): string {
  return `[There are more. ${shown} ${what} are shown: narrow the search, or raise the limit.]`
}
