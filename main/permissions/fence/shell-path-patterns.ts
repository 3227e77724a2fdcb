import { type Dir, type Dirent, opendirSync } from 'node:fs'
import { join } from 'node:path'
import type { SessionFolders } from './fence-types'
import { isPathWithinFence, resolveRealFencePath } from './paths'
import { getSessionToolFolders, injectedRootOverlap, userCredentialPlaceTest } from './sensitive-paths'

const MAX_GLOB_DIRECTORY_ENTRIES = 8192
const MAX_GLOB_TOTAL_DIRECTORY_ENTRIES = 65_536
const MAX_GLOB_PATH_STATES = 1024
const MAX_COMPONENTS = 64
/** Following a link, or opening a folder, takes about as long as reading this many entries. */
const LOOKUP_COST = 8

export const hasShellPathPattern = (path: string): boolean => /[*?{}[\]]/.test(path)

/**
 * Whether a file name can match one component of a pattern. A bracket expression stands for any character, and one that
 * holds brackets for any text, so this accepts more names than the shell, never fewer.
 */
export function compileShellPathComponentPattern(component: string): (name: string) => boolean {
  const withoutBrackets = component.replace(/\[(?![!^]?\])[^[\]]*\]/g, '?').replace(/\[.*$/s, '*')
  const parts = [...withoutBrackets.toLowerCase()]
  return name => {
    const characters = [...name.toLowerCase()]
    let part = 0
    let lastStar = -1
    let resumeAt = 0
    // On a mismatch the last "*" takes one character more, so the time stays within the product of the lengths.
    for (let at = 0; at < characters.length; ) {
      if (parts[part] === '*') {
        lastStar = part++
        resumeAt = at
      } else if (parts[part] === '?' || (part < parts.length && parts[part] === characters[at])) {
        part++
        at++
      } else if (lastStar !== -1) {
        part = lastStar + 1
        at = ++resumeAt
      } else return false
    }
    while (parts[part] === '*') part++
    return part === parts.length
  }
}

interface SplitPattern {
  /** "/", a drive or a network share. */
  root: string
  components: string[]
}

export function splitAbsoluteShellPattern(path: string): SplitPattern | undefined {
  const slashed = path.replaceAll('\\', '/')
  const root = /^(?:\/\/[^/]+\/[^/]+(?:\/|$)|[A-Za-z]:\/|\/)/.exec(slashed)?.[0]
  if (root === undefined) return undefined
  const components = slashed.slice(root.length).split('/')
  return { root: root.endsWith('/') ? root : `${root}/`, components: components.filter(name => name !== '') }
}

/** How many folder entries the patterns of one command may still read, all together. */
export interface EntryBudget {
  left: number
}

export const createEntryBudget = (left = MAX_GLOB_TOTAL_DIRECTORY_ENTRIES): EntryBudget => ({ left })

export interface PatternProbeOptions {
  budget?: EntryBudget
  /** Then a pattern may not reach ".ssh" or ".env" files either. */
  includeUserCredentials?: boolean
  /** Then a pattern may match a folder around one of the application's, and take long. */
  onlyInside?: boolean
}

type PatternFolders = Partial<
  Pick<SessionFolders, 'workspaceRootPath' | 'plansFolderPath' | 'dataFolderPath' | 'outputsFolderPath'>
>

/**
 * Whether a resolved path with wildcards can reach a folder of the application that is not the session's own. A pattern
 * that takes too long to follow counts as one that can.
 */
export const shellPatternReferencesForbiddenInjectedRoot = (
  path: string,
  folders: PatternFolders,
  options?: PatternProbeOptions,
): boolean => findForbiddenMatch(path, folders, options) !== undefined

/** The same, with what the pattern reaches there, or the pattern itself. */
export function findForbiddenMatch(
  path: string,
  folders: PatternFolders,
  { budget = createEntryBudget(), includeUserCredentials = false, onlyInside = false }: PatternProbeOptions = {},
): string | undefined {
  const patternStart = path.search(/[*?{}[\]]/)
  if (patternStart === -1) return undefined
  const overlaps = injectedRootOverlap({ onlyInside })
  const sessionFolders = getSessionToolFolders(folders).map(folder => resolveRealFencePath(folder) ?? folder)
  const isForbidden = (realPath: string) =>
    overlaps(realPath) && !sessionFolders.some(folder => isPathWithinFence(folder, realPath))

  const fixedStart = path.slice(0, patternStart)
  if (isForbidden(resolveRealFencePath(fixedStart) ?? fixedStart)) return path
  const split = splitAbsoluteShellPattern(path)
  if (!split || split.components.length > MAX_COMPONENTS) return path
  const settings = join(folders.workspaceRootPath ?? '/', '.ai')
  const settingsFolder = resolveRealFencePath(settings) ?? settings
  const isCredentialPlace = includeUserCredentials ? userCredentialPlaceTest() : () => false
  const rules = { isForbidden, isCredentialPlace, includeUserCredentials, settingsFolder }
  try {
    return new PatternWalk(budget, rules).findForbidden(split)
  } catch (error) {
    if (error instanceof PatternTooWide) return onlyInside ? undefined : path
    throw error
  }
}

class PatternTooWide extends Error {}

interface PatternRules {
  isForbidden(realPath: string): boolean
  isCredentialPlace(realPath: string): boolean
  includeUserCredentials: boolean
  /** The application's folder in the workspace. */
  settingsFolder: string
}

class PatternWalk {
  constructor(
    private readonly budget: EntryBudget,
    private readonly rules: PatternRules,
  ) {}

  findForbidden({ root, components }: SplitPattern): string | undefined {
    let states = [root]
    let hasWildcard = false
    for (const [index, component] of components.entries()) {
      const isLast = index === components.length - 1
      if (hasShellPathPattern(component)) {
        if (!hasWildcard) states = states.map(state => this.follow(state))
        hasWildcard = true
        const { forbidden, next } = this.matchEntries(states, component, isLast)
        if (forbidden !== undefined) return forbidden
        states = next
      } else if (hasWildcard) {
        states = states.map(state => this.follow(join(state, component)))
        const { isForbidden, isCredentialPlace, settingsFolder } = this.rules
        const forbidden = states.find(
          state => isForbidden(state) || state === settingsFolder || isCredentialPlace(state),
        )
        if (forbidden !== undefined) return forbidden
      } else states = states.map(state => join(state, component))
      if (states.length === 0) return undefined
    }
    return undefined
  }

  /** The folders behind the matching entries, as real paths. */
  private matchEntries(
    states: readonly string[],
    component: string,
    isLast: boolean,
  ): { next: string[]; forbidden?: string } {
    const matches = compileShellPathComponentPattern(component)
    const next: string[] = []
    for (const state of states) {
      for (const entry of this.readFolder(state)) {
        if (!matches(entry.name)) continue
        const isLink = entry.isSymbolicLink()
        const realPath = isLink ? this.follow(join(state, entry.name)) : join(state, entry.name)
        // Hidden names match only a pattern that begins with a dot.
        const isMatch = component.startsWith('.') || !entry.name.startsWith('.')
        if (this.rules.isForbidden(realPath) || (isMatch && this.isClosed(entry.name, realPath, isLast))) {
          return { next, forbidden: realPath }
        }
        if (!isLast && (isLink || entry.isDirectory())) next.push(realPath)
        if (next.length > MAX_GLOB_PATH_STATES) throw new PatternTooWide()
      }
    }
    return { next }
  }

  private isClosed(name: string, realPath: string, isLast: boolean): boolean {
    const { isCredentialPlace, includeUserCredentials, settingsFolder } = this.rules
    if ((!isLast && realPath === settingsFolder) || isCredentialPlace(realPath)) return true
    return includeUserCredentials && CREDENTIAL_NAME.test(name)
  }

  private *readFolder(path: string): Generator<Dirent> {
    this.spend(LOOKUP_COST)
    let folder: Dir
    try {
      folder = opendirSync(path, { bufferSize: 256 })
    } catch {
      return
    }
    // A folder can vanish while it is read, above all in /proc.
    const read = () => {
      try {
        return folder.readSync()
      } catch {
        return null
      }
    }
    try {
      for (let count = 1, entry = read(); entry; count++, entry = read()) {
        if (count > MAX_GLOB_DIRECTORY_ENTRIES) throw new PatternTooWide()
        this.spend(1)
        yield entry
      }
    } finally {
      folder.closeSync()
    }
  }

  private follow(path: string): string {
    this.spend(LOOKUP_COST)
    return resolveRealFencePath(path) ?? path
  }

  private spend(entries: number): void {
    this.budget.left -= entries
    if (this.budget.left < 0) throw new PatternTooWide()
  }
}

/** Key files are not among them: one of them would close every "*" in the folder where it lies. */
const CREDENTIAL_NAME = /^\.(?:ssh|env|env\..*)$/is
