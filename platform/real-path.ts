import { lstatSync, readlinkSync, realpathSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'

/** No system opens a longer path, and each of its folders takes time. */
export const MAX_PATH_LENGTH = 4096

const MAX_LINKS = 40

/**
 * The absolute path behind all links. What does not exist yet keeps its name, and a link to nowhere is followed too:
 * writing through it creates the file that it names. Throws when the file system refuses. Several look-ups can share
 * what they found, as long as nothing changes on the disk. `placeOf` says where a path leads for others than this
 * process.
 */
export function resolveRealPath(
  path: string,
  known = new Map<string, string>(),
  placeOf = (absolute: string) => absolute,
): string {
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
      return follow(placeOf(resolve(dirname(absolute), readlinkSync(absolute))))
    }
    // These systems know a file by several names: in other letters, or as PROGRA~1.
    const hasOtherNames = process.platform === 'win32' || process.platform === 'darwin'
    return stats && hasOtherNames ? realpathSync.native(absolute) : absolute
  }

  if (path.length > MAX_PATH_LENGTH) throw new Error('The path is too long')
  return follow(placeOf(resolve(path)))
}
