import { existsSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { ApprovedWrite } from '../../../platform/agent-sdk/types'
import { programOf } from '../../../platform/commands/shell/executables'
import {
  getShellSegmentExecutableIndex,
  readShellSegments,
  segmentWords,
} from '../../../platform/commands/shell/segments'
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
    const isReplaced = lookedUpIn === path && isNameReplaced({ text, path }, replaced)
    const isMovedInto = replaced.destinations.has(text) && isExistingFolder(path)
    if (existsSync(lookedUpIn) && (!isReplaced || isMovedInto)) return { path: real(lookedUpIn) }
    const entry = isReplaced ? entryOf(path) : real(lookedUpIn)
    return { path: entry, folder: existingFolderAround(entry) }
  })
  return [...new Map(places.map(place => [JSON.stringify(place), place])).values()]
}

/** Where a command would write by these names. */
export function findWrittenPaths(command: string, named: readonly NamedPath[]): string[] {
  const replaced = findReplacedNames(command)
  return named.map(({ text, path }) => {
    const isEntry = isNameReplaced({ text, path }, replaced) && !replaced.destinations.has(text)
    return isEntry ? entryOf(path) : real(path)
  })
}

function isNameReplaced({ text, path }: NamedPath, replaced: ReturnType<typeof findReplacedNames>): boolean {
  const isPerhapsReplaced = replaced.hasUnknown && !replaced.entered.has(text)
  const isDeletedFile = replaced.searched.has(text) && !isExistingFolder(path)
  return isPerhapsReplaced || isDeletedFile || replaced.words.has(text)
}

/** Removing a link leaves alone what it leads to. */
const entryOf = (path: string): string => join(real(dirname(path)), basename(path))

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

function findReplacedNames(command: string) {
  const replaced = {
    words: new Set<string>(),
    destinations: new Set<string>(),
    /** Where a search begins that deletes what it finds. */
    searched: new Set<string>(),
    /** The folders of `cd`. */
    entered: new Set<string>(),
    hasUnknown: false,
  }
  for (const segment of readShellSegments(command) ?? []) {
    const words = segmentWords(segment)
    const index = getShellSegmentExecutableIndex(words)
    const args = words.slice(index + 1)
    const { searchesBelow, ruins, replaces, fillsFolder } = programOf(words[index])
    if (words[index] === 'cd') replaced.entered.add(words.at(-1) ?? '')
    if (searchesBelow) for (const start of ruins?.(args) ?? []) replaced.searched.add(start)
    if (!replaces?.(args)) continue
    for (const { text, expansions } of segment.words) {
      replaced.words.add(text)
      replaced.hasUnknown ||= expansions.length > 0
    }
    if (fillsFolder) replaced.destinations.add(words.at(-1) ?? '')
  }
  return replaced
}
