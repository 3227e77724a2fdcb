import { readFile, realpath, stat } from 'node:fs/promises'
import { extname, isAbsolute } from 'node:path'
import type { Workspace } from '../../../common/config/stored-config'
import { fileEnding, fileKindOf, typeAmong } from '../../../common/file-kinds'
import { fileActions } from '../../../common/ipc/channels/files'
import { desktopShell } from '../../../platform/desktop-shell/main'
import { getAllowedDirs, validateFilePath } from '../../config/files/path-access'
import { handleFamily } from '../../desktop/handle-family'
import { openWebAddress } from '../../desktop/system-actions'
import { decodeForReaders } from '../../knowledge/file-resources/text-decoding'
import { expandPath } from '../../store/paths'

const typeForPages = typeAmong(
  'png jpg jpeg gif webp svg bmp mp4 mov webm mkv avi mp3 m4a wav ogg flac pdf json txt md',
)

/** How a page is told of a file that it shows. An M4V film is one in MP4, and players know it by that type. */
export const mimeFromExt = (path: string): string => (fileEnding(path) === 'm4v' ? 'video/mp4' : typeForPages(path))

export function registerAiPlatformIpc(sessions: { getWorkspaces(): Workspace[] }): void {
  const openFile = (_context: unknown, path: string) => openLocalFile(path)
  const read = async (path: string) => {
    if (typeof path !== 'string' || !path) throw new Error('invalid path')
    return readFile(await validateFilePath(path, getAllowedDirs(sessions))).catch(tellMissing(path))
  }
  handleFamily(fileActions, {
    openFile,
    openFileExternal: openFile,
    async openUrl(_context, url) {
      if (typeof url === 'string') await openWebAddress(url)
    },
    revealInFinder: (_context, path) => revealLocalFile(path),
    readFileUtf8: async (_context, path) => decodeForReaders(await read(path)),
    async readFileDataUrl(_context, path) {
      const bytes = await read(path)
      return `data:${mimeFromExt(path)};base64,${bytes.toString('base64')}`
    },
    readFileBinary: (_context, path) => read(path),
  })
}

/**
 * The one way to the system's opener for a file that a stranger has named or made. An answer may call a program "the
 * report", so all that is no known document or plain folder is shown in its folder. Rejects with a text for the user.
 */
export async function openLocalFile(path: string): Promise<void> {
  const { system } = desktopShell()
  const target = await findRealPath(path)
  const entry = await stat(target)
  // On macOS a folder with an ending may be a program.
  const isHarmless = entry.isDirectory() ? extname(target) === '' : entry.isFile() && fileKindOf(target)?.opens
  if (!isHarmless) return system.showItemInFolder(target)
  const failure = await system.openPath(target)
  if (failure) throw new Error(failure)
}

/** Shows the file in the system's file manager. Rejects with a text for the user. */
export async function revealLocalFile(path: string): Promise<void> {
  desktopShell().system.showItemInFolder(await findRealPath(path))
}

/** Links in answers name files as a model wrote them: "~" is the home folder, a relative path leads nowhere. */
async function findRealPath(path: unknown): Promise<string> {
  if (typeof path !== 'string' || !(isAbsolute(path) || /^~[/\\]/.test(path))) throw missingFile(String(path))
  return realpath(expandPath(path)).catch(tellMissing(path))
}

const missingFile = (path: string) => new Error(`找不到文件：${path}`)

const tellMissing = (path: string) => (error: NodeJS.ErrnoException) => {
  throw error.code === 'ENOENT' || error.code === 'ENOTDIR' ? missingFile(path) : error
}
