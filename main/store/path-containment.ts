import { lstatSync, realpathSync } from 'node:fs'
import { dirname, isAbsolute, relative, resolve } from 'node:path'

/** Whether the path is the folder or lies in it, by name and after following links. */
export function isRealPathWithinDirectory(targetPath: string, basePath: string): boolean {
  const target = resolve(targetPath)
  const base = resolve(basePath)
  return isLexicallyWithin(base, target) && isLexicallyWithin(realPathIfExists(base), realPathIfExists(target))
}

/** The same for a path that may not exist yet: its nearest existing ancestor decides. */
export function isPathWithinDirectoryForCreation(targetPath: string, basePath: string): boolean {
  const target = resolve(targetPath)
  const base = resolve(basePath)
  if (!isLexicallyWithin(base, target)) return false
  try {
    return isLexicallyWithin(realPathIfExists(base), realpathSync.native(nearestExisting(target)))
  } catch {
    // A link to nowhere is refused too: writing through it would create a file at an unknown place.
    return false
  }
}

function isLexicallyWithin(base: string, target: string): boolean {
  const comparable = (path: string) => (process.platform === 'win32' ? path.toLowerCase() : path)
  const path = relative(comparable(base), comparable(target))
  // Between two Windows drives the relative path is absolute.
  return path === '' || !(path.startsWith('..') || isAbsolute(path))
}

function realPathIfExists(path: string): string {
  try {
    return realpathSync.native(path)
  } catch {
    return path
  }
}

function nearestExisting(path: string): string {
  if (lstatSync(path, { throwIfNoEntry: false })) return path
  const parent = dirname(path)
  return parent === path ? path : nearestExisting(parent)
}
