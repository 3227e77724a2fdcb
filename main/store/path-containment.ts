import { isAbsolute, relative, resolve } from 'node:path'
import { resolveRealPath } from '../../platform/real-path'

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
  // A child may be called "..notes". Between two Windows drives the relative path is absolute.
  return !(/^\.\.(?:[/\\]|$)/.test(path) || isAbsolute(path))
}

function realPathOrSame(path: string): string {
  try {
    return resolveRealPath(path)
  } catch {
    return path
  }
}
