import { readFile, realpath, stat } from 'node:fs/promises'
import { extname, isAbsolute } from 'node:path'
import type { Workspace } from '../../../common/config/stored-config'
import { fileActions } from '../../../common/ipc/channels/files'
import { desktopShell } from '../../../platform/desktop-shell/main'
import { getAllowedDirs, validateFilePath } from '../../config/files/path-access'
import { handleFamily } from '../../desktop/handle-family'
import { openWebAddress } from '../../desktop/system-actions'
import { decodeForReaders } from '../../knowledge/file-resources/text-decoding'
import { expandPath } from '../../store/paths'

const MIME_TYPES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  svg: 'image/svg+xml',
  bmp: 'image/bmp',
  mp4: 'video/mp4',
  m4v: 'video/mp4',
  mov: 'video/quicktime',
  webm: 'video/webm',
  mkv: 'video/x-matroska',
  avi: 'video/x-msvideo',
  mp3: 'audio/mpeg',
  m4a: 'audio/mp4',
  wav: 'audio/wav',
  ogg: 'audio/ogg',
  flac: 'audio/flac',
  pdf: 'application/pdf',
  json: 'application/json',
  txt: 'text/plain',
  md: 'text/plain',
}

/** How a page is told of a file that it shows. */
export function mimeFromExt(path: string): string {
  const extension = path.slice(path.lastIndexOf('.') + 1).toLowerCase()
  return (Object.hasOwn(MIME_TYPES, extension) && MIME_TYPES[extension]) || 'application/octet-stream'
}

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

/** Endings of what the system shows. What it runs has too many to list, and needs none at all. */
const DOCUMENT_ENDINGS = new Set(
  [
    'pdf ofd epub txt md mdx log rtf doc docx odt wps pages xls xlsx ods et numbers csv tsv ppt pptx odp dps key',
    'html htm xml json jsonc json5 jsonl yaml yml toml ini cfg conf sql css eml ics vcf xmind drawio',
    'png jpg jpeg gif webp svg bmp ico avif heic heif tif tiff psd',
    'mp3 m4a wav ogg flac aac mp4 m4v mov webm mkv avi zip tar gz tgz bz2 xz rar 7z',
    'tsx jsx go rs java kt swift c cpp h hpp cs scss less vue svelte',
  ].flatMap(line => line.split(' ').map(ending => `.${ending}`)),
)

/**
 * The one way to the system's opener for a file that a stranger has named or made. An answer may call a program "the
 * report", so all that is no known document or plain folder is shown in its folder. Rejects with a text for the user.
 */
export async function openLocalFile(path: string): Promise<void> {
  const { system } = desktopShell()
  const target = await findRealPath(path)
  const ending = extname(target).toLowerCase()
  const entry = await stat(target)
  // On macOS a folder with an ending may be a program.
  const isHarmless = entry.isDirectory() ? ending === '' : entry.isFile() && DOCUMENT_ENDINGS.has(ending)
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
