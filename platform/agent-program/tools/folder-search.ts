import { execFile } from 'node:child_process'
import { type Dirent, existsSync, readdir, statSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, resolve, sep } from 'node:path'
import { findProgram } from '../find-program'
import { realPathOrNothing } from '../judged-paths'
import { UNFINISHED_FILES } from './text-files'
import type { ToolContext } from './tool-types'

const LONGEST_SEARCH_MS = 30_000
const MOST_SORTED = 50_000
const ASKED_AT_ONCE = 200
/** The application writes beside a file under its name and a UUID. */
const UNFINISHED_FILES_OF_THE_APPLICATION = '**/*.????????-????-????-????-????????????.tmp'

/** Folders that only get in the way, but for those that the search names. */
export function noiseFor(pattern: string, folder: string): string[] {
  const named = `${folder}/${pattern}`.split(/[\\/]/)
  return ['.git', 'node_modules'].filter(name => !named.includes(name))
}

export interface Surroundings {
  env: NodeJS.ProcessEnv
  signal: AbortSignal
}

/** The folder that a search is to look through. */
export function existingFolder(path: string): string {
  const info = statSync(path, { throwIfNoEntry: false })
  if (!info) throw new Error(`${path} does not exist.`)
  if (!info.isDirectory()) throw new Error(`${path} is a file, not a folder.`)
  return path
}

/** The absolute paths of all files below a folder that match a pattern. */
export async function findFiles(pattern: string, folder: string, { signal }: Surroundings): Promise<string[]> {
  const { root, rest } = splitPattern(pattern, folder)
  if (!existsSync(root)) return []
  const timeout = AbortSignal.timeout(LONGEST_SEARCH_MS)
  const { glob } = await import('tinyglobby')
  const files = await glob(withPlainBrackets(rest), {
    cwd: root,
    absolute: true,
    dot: true,
    expandDirectories: false,
    followSymbolicLinks: false,
    // The walk calls only this one of the function's many forms.
    fs: { readdir: readWithLinkedFiles as typeof readdir },
    ignore: [
      ...noiseFor(rest, root).map(name => `**/${name}/**`),
      `**/${UNFINISHED_FILES}`,
      UNFINISHED_FILES_OF_THE_APPLICATION,
    ],
    signal: AbortSignal.any([signal, timeout]),
  })
  signal.throwIfAborted()
  if (timeout.aborted) throw tooSlow(folder)
  return files.map(file => file.split('/').join(sep))
}

/** Round brackets without a choice between them are part of a name, as in "report (1).pdf". */
const withPlainBrackets = (pattern: string): string => pattern.replace(/(?<![@!\\])\(([^()|\\]*)\)/g, '[(]$1[)]')

/** A link to a file counts as a file. Links to folders are not entered: they may lead anywhere, or in a circle. */
function readWithLinkedFiles(
  folder: string,
  options: { withFileTypes: true },
  done: (error: Error | null, entries: Dirent[]) => void,
): void {
  readdir(folder, options, async (error, entries = []) => {
    for (const entry of entries.filter(entry => entry.isSymbolicLink())) {
      const target = await stat(join(folder, entry.name)).catch(() => undefined)
      if (target?.isFile()) Object.assign(entry, { isFile: () => true, isSymbolicLink: () => false })
    }
    done(error, entries)
  })
}

export function tooSlow(folder: string): Error {
  return new Error(
    `The search in ${folder} was stopped after ${LONGEST_SEARCH_MS / 1000} s. Search a smaller folder, or narrow it with a pattern.`,
  )
}

/** An absolute pattern, or one with "..", starts at the last folder that it names in full. */
function splitPattern(pattern: string, folder: string): { root: string; rest: string } {
  if (!isAbsolute(pattern) && !pattern.startsWith('..')) return { root: folder, rest: pattern }
  const parts = pattern.split(/[\\/]/)
  const firstOpen = parts.findIndex(part => /[*?[\]{}()!]/.test(part))
  const end = firstOpen === -1 ? parts.length - 1 : firstOpen
  return { root: resolve(folder, parts.slice(0, end).join(sep) || sep), rest: parts.slice(end).join('/') }
}

/** What changed last is most likely what the model looks for. */
export async function newestFirst(files: string[]): Promise<string[]> {
  if (files.length > MOST_SORTED) return files.sort()
  const times = new Map<string, number>()
  for (let start = 0; start < files.length; start += 1_000) {
    const some = files.slice(start, start + 1_000)
    await Promise.all(some.map(async file => times.set(file, (await stat(file).catch(() => undefined))?.mtimeMs ?? 0)))
  }
  return files.sort((one, other) => (times.get(other) ?? 0) - (times.get(one) ?? 0) || (one < other ? -1 : 1))
}

export interface ReadableFile {
  path: string
  /** Behind all links. This is what was judged, and what may be read. */
  realPath: string
}

/** The files that `Read` may open, a few at a time: mostly the first ones are enough. */
export async function* readableOnes(
  files: string[],
  context: Pick<ToolContext, 'readableFiles'>,
): AsyncGenerator<ReadableFile> {
  for (let start = 0; start < files.length; start += ASKED_AT_ONCE) {
    const known = new Map<string, string>()
    const some = files.slice(start, start + ASKED_AT_ONCE).flatMap(path => {
      const realPath = realPathOrNothing(path, known)
      return realPath ? [{ path, realPath }] : []
    })
    const readable = new Set(await context.readableFiles(some.map(({ realPath }) => realPath)))
    yield* some.filter(({ realPath }) => readable.has(realPath))
  }
}

/** The files of a folder that its repository does not ignore; nothing for a folder outside of repositories. */
export async function repositoryFiles(folder: string, { env, signal }: Surroundings): Promise<string[] | undefined> {
  // Without a repository in sight git is not started: on a Mac that could open an installer.
  const git = isInRepository(folder) && findProgram('git', env)
  if (!git) return undefined
  return new Promise(done => {
    // A repository's settings can name programs for this and for fetching what is missing. They would run outside the
    // sandbox.
    const args = ['-c', 'core.fsmonitor=false', 'ls-files', '-z', '--cached', '--others', '--exclude-standard']
    const gitEnv = { ...env, GIT_NO_LAZY_FETCH: '1', GIT_ALLOW_PROTOCOL: 'none' }
    execFile(git, args, { cwd: folder, env: gitEnv, signal, maxBuffer: 256 * 1024 * 1024 }, (error, output) => {
      const files = [...new Set(output.split('\0'))].filter(name => name !== '').map(name => join(folder, name))
      // An ignored folder that somebody names has no files for git.
      done(error || files.length === 0 ? undefined : files)
    })
  })
}

function isInRepository(folder: string): boolean {
  for (let place = folder; ; place = dirname(place)) {
    if (existsSync(join(place, '.git'))) return basename(folder) !== '.git'
    if (dirname(place) === place) return false
  }
}
