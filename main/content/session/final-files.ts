import { lstat, realpath, stat } from 'node:fs/promises'
import { isAbsolute, join, relative, resolve, sep } from 'node:path'
import { canBeManaged } from '../../store/file-assets/managed-paths'
import type { FinalFileSourceScope } from '../../tools/workspace-server/workspace-tool-callbacks'
import { safeOutputFileName } from './file-names'

/** A file that the agent names as a result. */
export interface FinalFile {
  /** Its path in the workset. */
  path: string
  /** Its real place on disk. A file without one has to be an output of a run. */
  sourcePath?: string
  delivery: FinalFileSourceScope['delivery']
  /** Named by a relative path, which may mean the user's folder or the output of a run. */
  isRelative: boolean
}

/** Checks all paths before anything is stored. Relative ones mean the user's folder, absolute ones need a scope. */
export async function resolveFinalFiles(
  givenPaths: readonly string[],
  scopes: readonly FinalFileSourceScope[],
  userFolder: string | undefined,
): Promise<FinalFile[]> {
  const paths = new Set(givenPaths.map(path => path.trim()).filter(Boolean))
  if (paths.size === 0) throw new Error('At least one final file is required')
  if (paths.size > 32) throw new Error('At most 32 final files can be presented at once')
  const files = new Map<string, FinalFile>()
  for (const path of paths) {
    const file = await (isAbsoluteFinalFilePath(path) ? fromScope(path, scopes) : fromUserFolder(path, userFolder))
    const earlier = files.get(file.path)
    if (!earlier) files.set(file.path, file)
    else if (earlier.sourcePath !== file.sourcePath) {
      throw new Error(`Final files have the same delivery name: ${file.path}`)
    }
  }
  return [...files.values()]
}

const isAbsoluteFinalFilePath = (path: string) => isAbsolute(path) || /^([A-Za-z]:[\\/]|\\\\)/.test(path)

export function isPathInside(root: string, target: string): boolean {
  const path = relative(root, target)
  return path.split(sep)[0] !== '..' && !isAbsolute(path)
}

/** Nothing for a file that isn't there; other failures pass. */
export const unlessMissing = <T>(lookup: Promise<T>): Promise<T | undefined> =>
  lookup.catch((error: NodeJS.ErrnoException) => (error.code === 'ENOENT' ? undefined : Promise.reject(error)))

function normalizePresentedPath(value: string): string {
  // Agents like to write "./report.md".
  const path = value
    .trim()
    .normalize('NFC')
    .replaceAll('\\', '/')
    .replace(/^(\.\/+)+/, '')
  if (/^[A-Za-z]:/.test(path) || path.split('/').some(segment => segment === '' || segment.startsWith('.'))) {
    throw new Error(`Final file path must be Workspace-relative: ${value}. Hidden files can't be delivered.`)
  }
  return path
}

async function fromScope(value: string, scopes: readonly FinalFileSourceScope[]): Promise<FinalFile> {
  if (scopes.length === 0) throw new Error('Absolute final file paths require an authorized source location')
  if (scopes.length > 64) throw new Error('Too many final file source locations')
  const entry = await unlessMissing(lstat(resolve(value)))
  if (!entry) throw new Error(`Final file does not exist: ${value}`)
  if (!entry.isFile()) throw new Error(`Final path is not a regular file: ${value}`)
  const sourcePath = await realpath(resolve(value))

  let best: { root: string; delivery: FinalFile['delivery'] } | undefined
  for (const { rootPath, delivery } of scopes) {
    const root = isAbsoluteFinalFilePath(rootPath.trim()) && (await unlessMissing(realpath(rootPath.trim())))
    if (!root || !isPathInside(root, sourcePath) || !(await stat(root)).isDirectory()) continue
    // The innermost folder decides, and a private one is never taken for the user's.
    const isBetter = !best || root.length > best.root.length || (root === best.root && delivery === 'default')
    if (isBetter) best = { root, delivery }
  }
  if (!best) throw new Error(`Final file escapes authorized source locations: ${value}`)
  return { path: placeBelow(best.root, sourcePath), sourcePath, delivery: best.delivery, isRelative: false }
}

/**
 * Two folders may each hold an "index.html". By the bare name, the second would pass for a new version of the first:
 * its card would vanish, and its copy in the partner's folder be replaced.
 */
function placeBelow(root: string, sourcePath: string): string {
  const names = relative(root, sourcePath).split(sep)
  const place = names.join('/')
  const isPlain = canBeManaged(place) && !names.some(name => name.startsWith('.'))
  return normalizePresentedPath(isPlain ? place : safeOutputFileName(sourcePath))
}

async function fromUserFolder(value: string, folder: string | undefined): Promise<FinalFile> {
  const path = normalizePresentedPath(value)
  const sourcePath = folder && (await findInFolder(folder, path))
  return { path, sourcePath, delivery: sourcePath ? 'in-place' : 'default', isRelative: true }
}

async function findInFolder(folder: string, path: string): Promise<string | undefined> {
  const failAs = (message: string) => (cause: unknown) => Promise.reject(new Error(message, { cause }))
  const root = await unlessMissing(realpath(folder)).catch(failAs(`Workspace directory is unavailable: ${folder}`))
  if (!root) return undefined
  const place = join(root, path)
  const entry = await unlessMissing(lstat(place)).catch(failAs(`Final Workspace file does not exist: ${path}`))
  if (!entry) return undefined
  if (!entry.isFile()) throw new Error(`Final Workspace path is not a regular file: ${path}`)
  const sourcePath = await realpath(place)
  if (!isPathInside(root, sourcePath)) throw new Error(`Final Workspace file escapes the Workspace: ${path}`)
  return sourcePath
}
