import { closeSync, constants, fstatSync, lstatSync, openSync, readFileSync, readlinkSync, realpathSync } from 'node:fs'
import { copyFile, type FileHandle, lstat, open, readlink, realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { resolveRealPath } from '../../platform/real-path'

/** Whether the path is the folder or lies in it, by name and after following links. */
export const isRealPathWithinDirectory = (targetPath: string, basePath: string): boolean =>
  realPathInside(targetPath, basePath) !== undefined

/** Where such a path really leads. Whoever reads the file later hands this one to `openJudgedFile`. */
export function realPathInside(targetPath: string, basePath: string): string | undefined {
  const target = resolve(targetPath)
  const base = resolve(basePath)
  const realPath = realPathOrSame(target)
  return isLexicallyWithin(base, target) && isLexicallyWithin(realPathOrSame(base), realPath) ? realPath : undefined
}

/** The real path of a file that the program itself wrote. Its folder may lie behind a link, the file is never one. */
export const realPathOfOwnFile = async (path: string): Promise<string> =>
  join(await realpath(dirname(path)), basename(path))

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

/**
 * The one way in which this process reads files where commands write. Whatever the path is by now, only a file is read,
 * and only one that really lies in the folder. No command can exchange the root, but any folder below it by a link.
 */
export async function readFileInside(folder: string, path: string, root = folder): Promise<string> {
  const realFolder = join(await realpath(root), relative(root, folder))
  return withOpenFile(await realpath(resolve(folder, path)), (file, place) => {
    if (place && isLexicallyWithin(realFolder, place)) return file.readFile('utf8')
    throw new Error(`${path} is no file of the folder ${folder}`)
  })
}

/** The same for a file whose real path has been judged before. */
export const openJudgedFile = <Result>(realPath: string, use: (file: FileHandle) => Promise<Result>): Promise<Result> =>
  withOpenFile(realPath, (file, place) => {
    if (place !== realPath) throw exchangedError(realPath)
    return use(file)
  })

const exchangedError = (realPath: string) => new Error(`${realPath} was exchanged before it was read`)

export const readJudgedFile = (realPath: string): Promise<Buffer> => openJudgedFile(realPath, file => file.readFile())

export const copyJudgedFile = (realPath: string, target: string): Promise<void> =>
  openJudgedFile(realPath, file =>
    copyFile(HAS_HANDLE_PATHS ? pathOf(file) : realPath, target, constants.COPYFILE_FICLONE),
  )

/** The same for work that can't be parted. */
export function readJudgedFileSync(realPath: string): Buffer {
  const fd = openSync(realPath, READ_AT_ONCE)
  try {
    const info = fstatSync(fd)
    const place = HAS_HANDLE_PATHS ? readlinkSync(pathOf({ fd })) : realpathSync.native(realPath)
    const isThere = info.isFile() && (HAS_HANDLE_PATHS || lstatSync(place).ino === info.ino)
    if (isThere && place === realPath) return readFileSync(fd)
    throw exchangedError(realPath)
  } finally {
    closeSync(fd)
  }
}

/** Opening a pipe would wait for somebody who writes. */
const READ_AT_ONCE = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)

/** Only Linux tells where an open file lies. */
const HAS_HANDLE_PATHS = process.platform === 'linux'
const pathOf = ({ fd }: Pick<FileHandle, 'fd'>) => `/proc/self/fd/${fd}`

/** The place is where the file really lies; nothing for what is no file, or lies there no longer. */
async function withOpenFile<Result>(
  realPath: string,
  use: (file: FileHandle, place: string | undefined) => Promise<Result>,
): Promise<Result> {
  const file = await open(realPath, READ_AT_ONCE)
  try {
    const info = await file.stat()
    const place = HAS_HANDLE_PATHS ? await readlink(pathOf(file)) : await realpath(realPath)
    const isThere = info.isFile() && (HAS_HANDLE_PATHS || (await lstat(place)).ino === info.ino)
    return await use(file, isThere ? place : undefined)
  } finally {
    await file.close()
  }
}

function isLexicallyWithin(base: string, target: string): boolean {
  const comparable = (path: string) => (process.platform === 'win32' ? path.toLowerCase() : path)
  const path = relative(comparable(base), comparable(target))
  // A child may be called "..notes". Between two Windows drives the relative path is absolute.
  return !(/^\.\.(?:[/\\]|$)/.test(path) || isAbsolute(path))
}

export function realPathOrSame(path: string): string {
  try {
    return resolveRealPath(path)
  } catch {
    return path
  }
}
