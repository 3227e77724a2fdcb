import { existsSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { ApprovedWrite } from '../../../platform/agent-sdk/types'
import { executableName } from '../shell/executables'
import { getShellSegmentExecutableIndex, readShellSegments, segmentWords } from '../shell/segments'
import { isExistingFolder, resolveRealFencePath } from './paths'

/** A path outside the write roots, and the word of the command that names it. */
export interface NamedPath {
  text: string
  path: string
}

/** What exists is opened alone. The folder around it is opened only to make, remove or rename it. */
export function findOpenedPlaces(command: string, named: readonly NamedPath[]): ApprovedWrite[] {
  const replaced = findReplacedNames(command)
  const places = named.map(({ text, path }): ApprovedWrite => {
    const lookedUpIn = withoutWildcard(path)
    const isPerhapsReplaced = replaced.hasUnknown && !replaced.entered.has(text)
    const isDeletedFile = replaced.searched.has(text) && !isExistingFolder(path)
    const isReplaced = lookedUpIn === path && (isPerhapsReplaced || isDeletedFile || replaced.words.has(text))
    const isMovedInto = replaced.destinations.has(text) && isExistingFolder(path)
    if (existsSync(lookedUpIn) && (!isReplaced || isMovedInto)) return { path: real(lookedUpIn) }
    // Removing a link leaves alone what it leads to.
    const entry = isReplaced ? join(real(dirname(path)), basename(path)) : real(lookedUpIn)
    return { path: entry, folder: existingFolderAround(entry) }
  })
  return [...new Map(places.map(place => [JSON.stringify(place), place])).values()]
}

/** For the user's question: the folders in which the command can do more than change a file that it names. */
export const listOpenedFolders = (places: readonly ApprovedWrite[]): string[] => [
  ...new Set(places.flatMap(({ path, folder }) => folder ?? (isExistingFolder(path) ? path : []))),
]

const real = (path: string): string => resolveRealFencePath(path) ?? path

/** The folder in which the names are looked up. */
const withoutWildcard = (path: string): string => path.replace(/(?<=.)[/\\][^/\\]*[*?[].*$/s, '')

function existingFolderAround(path: string): string {
  const folder = dirname(path)
  return folder === path || isExistingFolder(folder) ? folder : existingFolderAround(folder)
}

/** They remove what they are given, or put a new file in its place. */
const REPLACING_PROGRAM =
  /^(?:rm|rmdir|unlink|shred|trash|mv|rename|ln|install|rsync|patch|zip|g(?:un)?zip|b(?:un)?zip2|(?:un)?(?:xz|zstd))$/
const REPLACING_OPTION: Readonly<Record<string, RegExp>> = {
  sed: /^(?:-[A-Za-z]*i|--in-place)/,
  perl: /^-\w*i/,
}

function replacesNames(program: string, words: readonly string[]): boolean {
  if (REPLACING_PROGRAM.test(program)) return true
  // After a condition it leaves alone the folder in which the search starts.
  if (program === 'find') return words.find(word => word.startsWith('-')) === '-delete'
  const option = Object.hasOwn(REPLACING_OPTION, program) ? REPLACING_OPTION[program] : undefined
  return words.some(word => option?.test(word))
}

function findReplacedNames(command: string) {
  const replaced = {
    words: new Set<string>(),
    destinations: new Set<string>(),
    /** Where `find` begins to delete. */
    searched: new Set<string>(),
    /** The folders of `cd`. */
    entered: new Set<string>(),
    hasUnknown: false,
  }
  for (const segment of readShellSegments(command) ?? []) {
    const words = segmentWords(segment)
    const name = executableName(words[getShellSegmentExecutableIndex(words)] ?? '')
    if (name === 'cd') replaced.entered.add(words.at(-1) ?? '')
    if (name === 'find' && words.includes('-delete')) for (const { text } of segment.words) replaced.searched.add(text)
    if (!replacesNames(name, words)) continue
    for (const { text, expansions } of segment.words) {
      replaced.words.add(text)
      replaced.hasUnknown ||= expansions.length > 0
    }
    if (/^(?:mv|ln|install|rsync)$/.test(name)) replaced.destinations.add(words.at(-1) ?? '')
  }
  return replaced
}
