import { AsyncLocalStorage } from 'node:async_hooks'
import { constants, existsSync } from 'node:fs'
import { type FileHandle, mkdir, open, readlink } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { resolveRealPath } from '../real-path'
import { placeForTools } from './room'
import { resolveToolPath } from './tools/file-paths'

const FILE_TOOLS = ['Read', 'Write', 'Edit', 'MultiEdit', 'NotebookEdit', 'Glob', 'Grep']

/** The paths of a file tool's call, each with the place that it led to when the call was checked. */
export type JudgedPaths = ReadonlyMap<string, string | undefined>

export function realPathsOf(toolName: string, input: Record<string, unknown>): JudgedPaths {
  if (!FILE_TOOLS.includes(toolName)) return new Map()
  const paths = [input.file_path, input.notebook_path, input.path].flatMap(path =>
    // The checks write out the home folder in this spelling too.
    typeof path === 'string' && path.trim()
      ? resolveToolPath(path.trim().replace(/^\$(?:HOME\b|\{HOME\})/, '~'), process.cwd())
      : [],
  )
  return new Map(paths.map(path => [path, realPathOrNothing(path)]))
}

const runningCall = new AsyncLocalStorage<JudgedPaths>()

/**
 * File tools have no sandbox, and a command may have made a link between their check and their turn. One in the
 * background can do so at any moment, so what the tool opens through this module is held against the check once more.
 */
export function atJudgedPaths<Result>(judged: JudgedPaths, run: () => Result): Result {
  for (const [path, realPath] of judged) if (realPathOrNothing(path) !== realPath) throw movedError(path)
  return runningCall.run(judged, run)
}

const movedError = (path: string) =>
  new Error(`The call was not run: ${path} leads to another place than when it was checked. Make the call again.`)

export function judgedPlaceOf(path: string): string {
  const judged = runningCall.getStore()
  const place = judged?.get(path)
  if (place) return place
  // What failed at the check mostly fails again, and then tells why.
  const realPath = resolveRealPath(path, undefined, placeForTools)
  if (judged?.has(path)) throw movedError(path)
  return realPath
}

/** Only Linux tells where an open file lies, and reaches into an open folder by a path. */
const HAS_HANDLE_PATHS = process.platform === 'linux'
const pathOf = ({ fd }: FileHandle) => `/proc/self/fd/${fd}`

async function openAt(realPath: string, flags: number): Promise<FileHandle> {
  const handle = await open(realPath, flags)
  if (!HAS_HANDLE_PATHS || (await readlink(pathOf(handle)).catch(() => '')) === realPath) return handle
  await handle.close()
  throw movedError(realPath)
}

/** Leads another program to an open file, whatever has become of its path. */
const pathForOthers = ({ fd }: FileHandle) => `/proc/${process.pid}/fd/${fd}`

/**
 * Keeps files open while somebody reads them by the paths that this gives. Files that lie elsewhere by now, or can't be
 * opened, get none.
 */
export async function withOpenFiles<Result>(
  realPaths: readonly string[],
  read: (paths: readonly (string | undefined)[]) => Promise<Result>,
): Promise<Result> {
  if (!HAS_HANDLE_PATHS) return read(realPaths)
  const handles = await Promise.all(
    realPaths.map(path => openAt(path, constants.O_RDONLY | constants.O_NONBLOCK).catch(() => undefined)),
  )
  try {
    return await read(handles.map(handle => handle && pathForOthers(handle)))
  } finally {
    await Promise.all(handles.map(handle => handle?.close()))
  }
}

export const openJudgedFile = (path: string): Promise<FileHandle> => openAt(judgedPlaceOf(path), constants.O_RDONLY)

export async function readJudgedFile(path: string): Promise<Buffer> {
  const file = await openJudgedFile(path)
  return file.readFile().finally(() => file.close())
}

/** Makes the folder where it is missing. The work gets a path that leads there whatever happens to the folders above. */
export async function inRealFolder(folder: string, work: (path: string) => Promise<unknown>): Promise<void> {
  if (!HAS_HANDLE_PATHS) return void (await mkdir(folder, { recursive: true }).then(() => work(folder)))
  if (!existsSync(folder)) {
    const isMade = (error: NodeJS.ErrnoException) => (error.code === 'EEXIST' ? undefined : Promise.reject(error))
    // With `recursive`, a read-only disk would be told as a missing folder.
    await inRealFolder(dirname(folder), parent => mkdir(join(parent, basename(folder))).catch(isMade))
  }
  const handle = await openAt(folder, constants.O_DIRECTORY)
  try {
    await work(pathOf(handle))
  } catch (error) {
    if (error instanceof Error) {
      const { message, path }: NodeJS.ErrnoException = error
      const named = (text: string) => text.replaceAll(pathOf(handle), () => folder)
      Object.assign(error, { message: named(message), ...(path && { path: named(path) }) })
    }
    throw error
  } finally {
    await handle.close()
  }
}

export function realPathOrNothing(path: string, known?: Map<string, string>): string | undefined {
  try {
    return resolveRealPath(path, known, placeForTools)
  } catch {
    return undefined
  }
}
