import { isAbsolute, resolve } from 'node:path'
import { host } from '../../../platform/commands/host'
import { MAX_PATH_LENGTH } from '../../../platform/real-path'
import { escapeRegexLiteral } from '../../config/regex-safety'
import { debug } from '../../logging/debug-logger'
import { isPathWithinDirectoryForCreation } from '../../store/path-containment'

/** Only the user's own home folder: "~name" names another one. */
export const expandHome = (path: string): string =>
  path === '~' || path.startsWith('~/') ? host.homeDir() + path.slice(1) : path

export function normalizeForComparison(path: string): string {
  const absolute = resolve(path).replaceAll('\\', '/')
  return host.platform === 'win32' ? absolute.toLowerCase() : absolute
}

/** "**" stands for any text, "*" for any text without a slash, "?" for one character. */
export function globToRegex(pattern: string): RegExp {
  const source = escapeRegexLiteral(expandHome(pattern))
    .replaceAll('\\?', '.')
    .replace(/(?:\\\*)+/g, stars => (stars.length > 2 ? '.*' : '[^/]*'))
  return new RegExp(`^${source}$`, host.platform === 'win32' ? 'is' : 's')
}

/** Relative patterns start at the base folder, which is the session's run folder; without one they match nothing. */
export function matchesAllowedWritePath(
  filePath: string,
  allowedPaths: readonly string[],
  baseFolder?: string,
): boolean {
  const path = normalizeForComparison(expandHome(filePath))
  // A pattern with several "**" takes its time on long paths.
  if (path.length > MAX_PATH_LENGTH) return false
  return allowedPaths.some(pattern => {
    const expanded = expandHome(pattern.replaceAll('\\', '/'))
    const isRelative = !isAbsolute(expanded) && !/^([A-Za-z]:)?\//.test(expanded)
    if (isRelative && !baseFolder) return false
    const glob = isRelative ? `${baseFolder?.replaceAll('\\', '/').replace(/\/+$/, '')}/${expanded}` : expanded
    const matches = globToRegex(glob).test(path)
    if (matches) debug(`[Mode] Path "${path}" matches allowed pattern "${pattern}"`)
    return matches
  })
}

/** Whether the path is the folder or lies in it, also after following links. The path need not exist yet. */
export const isPathWithinDirectory = (targetPath: string, baseDir: string): boolean =>
  isPathWithinDirectoryForCreation(expandHome(targetPath), expandHome(baseDir))
