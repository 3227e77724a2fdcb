import { readFile } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import type { Workspace } from '../../../common/config/stored-config'
import { fileActions } from '../../../common/ipc/channels/files'
import { desktopShell } from '../../../platform/desktop-shell/main'
import { getAllowedDirs, validateFilePath } from '../../config/files/path-access'
import { handleFamily } from '../../desktop/handle-family'
import { openWebAddress } from '../../desktop/system-actions'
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
  const { system } = desktopShell()
  const openFile = async (_context: unknown, path: string) => {
    const target = toLocalPath(path)
    if (target) await system.openPath(target)
  }
  const read = async (path: string) => {
    if (typeof path !== 'string' || !path) throw new Error('invalid path')
    return readFile(await validateFilePath(path, getAllowedDirs(sessions)))
  }
  handleFamily(fileActions, {
    openFile,
    openFileExternal: openFile,
    async openUrl(_context, url) {
      if (typeof url === 'string') await openWebAddress(url)
    },
    revealInFinder(_context, path) {
      const target = toLocalPath(path)
      if (target) system.showItemInFolder(target)
    },
    readFileUtf8: async (_context, path) => (await read(path)).toString('utf8'),
    readFileDataUrl: async (_context, path) =>
      `data:${mimeFromExt(path)};base64,${(await read(path)).toString('base64')}`,
    readFileBinary: (_context, path) => read(path),
  })
}

/** Links in answers name files as a model wrote them: "~" is the home folder, a relative path leads nowhere. */
function toLocalPath(path: unknown): string | undefined {
  if (typeof path !== 'string') return undefined
  return isAbsolute(path) || /^~[/\\]/.test(path) ? expandPath(path) : undefined
}
