import { existsSync, statSync } from 'node:fs'
import { basename, extname, join, resolve } from 'node:path'
import { escapeRegexLiteral } from '../regex-safety'

export type AttachmentType = 'image' | 'pdf' | 'office' | 'video' | 'text'

export interface UploadFile {
  type: AttachmentType
  sourcePath: string
  name: string
  mimeType: string
  size: number
}

const MIME_TYPES: Readonly<Record<AttachmentType, Readonly<Record<string, string>>>> = {
  image: {
    '.png': 'image/png',
    '.jpg': 'image/jpeg',
    '.jpeg': 'image/jpeg',
    '.gif': 'image/gif',
    '.webp': 'image/webp',
    '.bmp': 'image/bmp',
    '.tiff': 'image/tiff',
    '.tif': 'image/tiff',
    '.ico': 'image/x-icon',
    '.icns': 'image/x-icns',
    '.heic': 'image/heic',
    '.heif': 'image/heif',
    '.svg': 'image/svg+xml',
  },
  pdf: { '.pdf': 'application/pdf' },
  office: {
    '.docx': 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
    '.xlsx': 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
    '.pptx': 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
    '.doc': 'application/msword',
    '.xls': 'application/vnd.ms-excel',
    '.ppt': 'application/vnd.ms-powerpoint',
  },
  video: {
    '.mp4': 'video/mp4',
    '.mov': 'video/quicktime',
    '.webm': 'video/webm',
    '.mkv': 'video/x-matroska',
    '.avi': 'video/x-msvideo',
    '.m4v': 'video/x-m4v',
  },
  text: {
    ...Object.fromEntries(
      (
        '.txt .md .json .js .ts .tsx .jsx .py .rb .go .rs .java .c .cpp .h .css .scss .html .xml .yaml .yml .toml ' +
        '.sh .bash .zsh .fish .sql .graphql .env .gitignore .dockerfile .makefile .log .conf .ini .cfg'
      )
        .split(' ')
        .map(extension => [extension, 'text/plain']),
    ),
    '.csv': 'text/csv',
    '.tsv': 'text/tab-separated-values',
  },
}

const FILE_KINDS = new Map(
  Object.entries(MIME_TYPES).flatMap(([type, mimeTypes]) =>
    Object.entries(mimeTypes).map(([extension, mimeType]) => [extension, { type: type as AttachmentType, mimeType }]),
  ),
)

const fileKind = (path: string) => FILE_KINDS.get(extname(path).toLowerCase())

/** By the file's extension; whatever is unknown counts as text. */
export const getFileType = (path: string): AttachmentType => fileKind(path)?.type ?? 'text'
export const getMimeType = (path: string): string => fileKind(path)?.mimeType ?? 'application/octet-stream'

/** A known extension with a line and column behind it, as in "main.py:40:7". */
const PATH_WITH_POSITION = new RegExp(
  `^(.*(?:${[...FILE_KINDS.keys()].map(escapeRegexLiteral).join('|')}))\\d*(?::\\d+){1,4}$`,
  'is',
)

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
