import { isUtf8 } from 'node:buffer'
import { lstat, readdir, realpath, stat } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import type { FinalFileSourceScope } from '../../tools/workspace-server/workspace-tool-callbacks'

const GBK = new TextDecoder('gb18030')

/** A file that the agent names as a result. */
export interface FinalFile {
  /** Its path in the workset. */
  path: string
  /** Its real place on disk. A file without one has to be an output of a run. */
  sourcePath?: string
  delivery: FinalFileSourceScope['delivery']
  /** Named by a relative path, which may mean the user's folder or the output of a run. */
  isRelative: boolean
  /** What lies under that name in the user's folder and can't be delivered. It refuses a file that no run has made. */
  refusal?: string
}

/** Checks all paths before anything is stored. Relative ones mean the user's folder, absolute ones need a scope. */
export async function resolveFinalFiles(
  givenPaths: readonly string[],
  scopes: readonly FinalFileSourceScope[],
  userFolder: string,
): Promise<FinalFile[]> {
  const paths = new Set(givenPaths.filter(path => path.trim()))
  if (paths.size === 0) throw new Error('At least one final file is required')
  if (paths.size > 32) throw new Error('At most 32 final files can be presented at once')
  const files = new Map<string, FinalFile>()
  for (const path of paths) {
    const isAbsolutePath = isAbsoluteFinalFilePath(path.trim())
    const file = await (isAbsolutePath ? fromScope(path, scopes) : fromUserFolder(path, userFolder))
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

/**
 * The first of the paths that exists. A name is looked up as it was given, since some end with a blank; but models also
 * add blanks, and write accents in one piece that a Mac has stored in two.
 */
async function findEntry(value: string, placeOf: (path: string) => string, plain = value.trim()) {
  for (const path of new Set([value, value.trim(), plain.normalize('NFC'), plain.normalize('NFD')])) {
    const entry = await unlessMissing(lstat(placeOf(path)))
    if (entry) return { path, place: placeOf(path), entry }
  }
  return undefined
}

/** Linux keeps names as bytes, and those out of a Chinese archive may be GBK. No path of ours leads to such a file. */
async function refuseForeignName(place: string): Promise<undefined> {
  const names = await readdir(dirname(place), { encoding: 'buffer' }).catch(() => [])
  const isMeant = (name: Buffer) => [String(name), GBK.decode(name)].includes(basename(place))
  if (names.every(name => isUtf8(name) || !isMeant(name))) return undefined
  throw new Error(
    `The name of this file is not written in UTF-8: ${basename(place)}. Rename it to a readable name (\`mv\` with a pattern that fits it), and present it by that.`,
  )
}

/** A file's path in the workset. */
function logicalPath(value: string): string {
  const path = value
    .normalize('NFC')
    .replaceAll('\\', '/')
    .replace(/[\x00-\x1f\x7f]/g, '_')
    // Agents like to write "./report.md".
    .replace(/^(\.\/+)+/, '')
  if (path.split('/').some(segment => segment.trim() === '' || segment.startsWith('.'))) throw notRelative(value)
  return path
}

const notRelative = (value: string) =>
  new Error(`Final file path must be Workspace-relative: ${value}. Hidden files can't be delivered.`)

async function fromScope(value: string, scopes: readonly FinalFileSourceScope[]): Promise<FinalFile> {
  if (scopes.length === 0) throw new Error('Absolute final file paths require an authorized source location')
  if (scopes.length > 64) throw new Error('Too many final file source locations')
  const found = await findEntry(value, path => resolve(path))
  if (!found) {
    await refuseForeignName(resolve(value.trim()))
    throw new Error(`Final file does not exist: ${value}`)
  }
  if (!found.entry.isFile()) throw new Error(`Final path is not a regular file: ${value}`)
  const sourcePath = await realpath(found.place)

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
  // Nobody but the agent knows its hidden folders.
  const isHidden = names.slice(0, -1).some(name => name.startsWith('.'))
  return logicalPath(isHidden ? basename(sourcePath) : names.join('/'))
}

async function fromUserFolder(value: string, folder: string): Promise<FinalFile> {
  const path = logicalPath(value.trim())
  const found = await findInFolder(folder, value, path)
  if (found?.refusal) return { path, delivery: 'default', isRelative: true, refusal: found.refusal }
  if (found) return { ...found, path: logicalPath(found.path), delivery: 'in-place', isRelative: true }
  if (/^[A-Za-z]:/.test(path)) throw notRelative(value)
  return { path, delivery: 'default', isRelative: true }
}

async function findInFolder(folder: string, value: string, plain: string) {
  const failAs = (message: string) => (cause: unknown) => Promise.reject(new Error(message, { cause }))
  const root = await unlessMissing(realpath(folder)).catch(failAs(`Workspace directory is unavailable: ${folder}`))
  if (!root) return undefined
  const found = await findEntry(value, path => join(root, path), plain).catch(
    failAs(`Final Workspace file does not exist: ${plain}`),
  )
  if (!found) return refuseForeignName(join(root, plain))
  if (!found.entry.isFile()) return { path: plain, refusal: `Final Workspace path is not a regular file: ${plain}` }
  const sourcePath = await realpath(found.place)
  if (!isPathInside(root, sourcePath)) throw new Error(`Final Workspace file escapes the Workspace: ${plain}`)
  return { path: found.path, sourcePath }
}
