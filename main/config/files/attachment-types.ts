import { existsSync, statSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import { endingsOf, fileEnding, isOfficeKind, isTextKind, typeAmong } from '../../../common/file-kinds'

export type AttachmentType = 'image' | 'pdf' | 'office' | 'video' | 'text'

export interface UploadFile {
  type: AttachmentType
  sourcePath: string
  name: string
  mimeType: string
  size: number
}

/** Without their dots. */
export const ATTACHMENT_ENDINGS: Readonly<Record<AttachmentType, string[]>> = {
  image: endingsOf(({ family }) => family === 'image', 'avif apng psd'),
  pdf: ['pdf'],
  office: endingsOf(isOfficeKind, 'odt odp ods'),
  video: endingsOf(({ family }) => family === 'video', 'mpeg mpg wmv flv'),
  text: endingsOf(isTextKind),
}

const typeByEnding = new Map(
  Object.entries(ATTACHMENT_ENDINGS).flatMap(([type, endings]) =>
    endings.map(ending => [ending, type as AttachmentType] as const),
  ),
)

/** By the file's extension; whatever is unknown counts as text. */
export const getFileType = (path: string): AttachmentType => typeByEnding.get(fileEnding(path)) ?? 'text'
export const getMimeType = typeAmong([...typeByEnding.keys()].join(' '))

/** A known extension with a line and column behind it, as in "main.py:40:7". */
const PATH_WITH_POSITION = new RegExp(`^(.*\\.(?:${[...typeByEnding.keys()].join('|')}))\\d*(?::\\d+){1,4}$`, 'is')

/** The absolute path of what a user typed or pasted, without the position that editors and compilers append. */
export function normalizeAttachmentPathCandidate(text: string): string {
  const path = resolvePath(text.trim())
  if (existsSync(path)) return path
  const filePath = PATH_WITH_POSITION.exec(path)?.[1]
  return filePath && existsSync(filePath) ? filePath : path
}

/** Nothing when there is no regular file. */
export function inspectUploadFile(path: string): UploadFile | null {
  const sourcePath = resolvePath(path)
  try {
    const stats = statSync(sourcePath)
    if (!stats.isFile()) return null
    return {
      type: getFileType(sourcePath),
      sourcePath,
      name: basename(sourcePath),
      mimeType: getMimeType(sourcePath),
      size: stats.size,
    }
  } catch {
    return null
  }
}

function resolvePath(path: string): string {
  if (!path.startsWith('~/')) return resolve(path)
  return resolve(join(process.env.HOME || process.env.USERPROFILE || '', path.slice(2)))
}
