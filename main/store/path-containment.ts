import { lstatSync, readlinkSync, realpathSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path'

/** Whether the path is the folder or lies in it, by name and after following links. */
export function isRealPathWithinDirectory(targetPath: string, basePath: string): boolean {
  const target = resolve(targetPath)
  const base = resolve(basePath)
  return isLexicallyWithin(base, target) && isLexicallyWithin(realPathOrSame(base), realPathOrSame(target))
}

/** The same before something is written: what can't be followed lies nowhere. */
export function isPathWithinDirectoryForCreation(targetPath: string, basePath: string): boolean {
  const target = resolve(targetPath)
  const base = resolve(basePath)
  if (!isLexicallyWithin(base, target)) return false
  try {
    return isLexicallyWithin(realPathOrSame(base), resolveRealPath(target))
  } catch {
    return false
  }
}

function isLexicallyWithin(base: string, target: string): boolean {
  const comparable = (path: string) => (process.platform === 'win32' ? path.toLowerCase() : path)
  const path = relative(comparable(base), comparable(target))
  // Between two Windows drives the relative path is absolute.
  return path === '' || !(path.startsWith('..') || isAbsolute(path))
}

function realPathOrSame(path: string): string {
  try {
    return resolveRealPath(path)
  } catch {
    return path
  }
}

/** No system opens a longer path, and each of its folders takes time. */
export const MAX_PATH_LENGTH = 4096

const MAX_LINKS = 40

/**
 * The absolute path behind all links. What does not exist yet keeps its name, and a link to nowhere is followed too:
 * writing through it creates the file that it names. Throws when the file system refuses. Several look-ups can share
 * what they found, as long as nothing changes on the disk.
 */
export function resolveRealPath(path: string, known = new Map<string, string>()): string {
  let linksLeft = MAX_LINKS

  function follow(absolute: string): string {
    const found = known.get(absolute)
    if (found !== undefined) return found
    const parent = dirname(absolute)
    const realPath = parent === absolute ? absolute : followLast(join(follow(parent), basename(absolute)))
    known.set(absolute, realPath)
    return realPath
  }

  function followLast(absolute: string): string {
    const stats = lstatSync(absolute, { throwIfNoEntry: false })
    if (stats?.isSymbolicLink()) {
      if (linksLeft-- === 0) throw new Error(`Too many links: ${path}`)
      return follow(resolve(dirname(absolute), readlinkSync(absolute)))
    }
    // These systems know a file by several names: in other letters, or as PROGRA~1.
    const hasOtherNames = process.platform === 'win32' || process.platform === 'darwin'
    return stats && hasOtherNames ? realpathSync.native(absolute) : absolute
  }

  if (path.length > MAX_PATH_LENGTH) throw new Error('The path is too long')
  return follow(resolve(path))
}
