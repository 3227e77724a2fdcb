import { homedir } from 'node:os'
import { isAbsolute, join, normalize, resolve } from 'node:path'

/** The absolute form of a path that may begin with "~" or hold $HOME; a relative one lies below the base. */
export function expandPath(inputPath: string, basePath?: string): string {
  if (!inputPath) return inputPath
  const home = homedir()
  if (inputPath === '~') return home
  const withHome = /^~[/\\]/.test(inputPath) ? join(home, inputPath.slice(2)) : inputPath
  const expanded = withHome.replace(/\$\{HOME\}|\$HOME(?=\/|$)/g, () => home)
  return isAbsolute(expanded) ? normalize(expanded) : resolve(basePath ?? process.cwd(), expanded)
}

/** The path with the user's home folder written as "~", so that it holds on another machine. */
export function toPortablePath(absolutePath: string): string {
  if (!absolutePath) return absolutePath
  const home = homedir()
  const path = normalize(absolutePath)
  if (path === home) return '~'
  const isInside = path.startsWith(`${home}/`) || path.startsWith(`${home}\\`)
  return isInside ? `~/${path.slice(home.length + 1)}` : path
}
