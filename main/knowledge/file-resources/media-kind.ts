import { fileKindOf } from '../../../common/file-kinds'
import type { FileCapability } from '../../../common/knowledge/file-resources'
import { FILE_CAPABILITIES } from './file-resource'
import { readBoundedFileSample } from './file-sample'

export type FileMediaKind =
  'image' | 'pdf' | 'spreadsheet' | 'document' | 'presentation' | 'parquet' | 'database' | 'text' | 'archive' | 'binary'

/** The first bytes, as Latin-1. */
const SIGNATURES: readonly [string, FileMediaKind][] = [
  ['%PDF-', 'pdf'],
  ['\x89PNG\r\n\x1a\n', 'image'],
  ['\xff\xd8\xff', 'image'],
  ['GIF87a', 'image'],
  ['GIF89a', 'image'],
  ['PAR1', 'parquet'],
  ['SQLite format 3\0', 'database'],
  ['PK\x03\x04', 'archive'],
]

const MIME_MEDIA_KIND: readonly [RegExp, FileMediaKind][] = [
  [/^image\//i, 'image'],
  [/^application\/pdf$/i, 'pdf'],
  [/spreadsheet|excel|csv/i, 'spreadsheet'],
  [/wordprocessingml|msword/i, 'document'],
  [/presentationml|ms-powerpoint/i, 'presentation'],
  [/parquet/i, 'parquet'],
  [/sqlite/i, 'database'],
  [/^(?:text\/|application\/json|application\/xml)/i, 'text'],
]

const kindOfType = (mimeType: string) => MIME_MEDIA_KIND.find(([pattern]) => pattern.test(mimeType))?.[1]

/** The content counts before what a file says about itself. Only an archive may be anything, as Office files are. */
export async function detectFileMediaKind(path: string, displayName: string, mimeType: string): Promise<FileMediaKind> {
  const signature = await detectSignature(path)
  if (signature && signature !== 'archive') return signature
  const kind = fileKindOf(displayName || path)
  if (kind?.family === 'spreadsheet' && kind.reading === 'text') return 'spreadsheet'
  return kindOfType(mimeType) ?? kindOfType(kind?.type ?? '') ?? signature ?? 'binary'
}

async function detectSignature(path: string): Promise<FileMediaKind | undefined> {
  const start = (await readBoundedFileSample(path, 16).catch(() => undefined))?.toString('latin1')
  return SIGNATURES.find(([signature]) => start?.startsWith(signature))?.[1]
}

/** What a file supports. What a session may do with it is decided when a tool runs. */
export const computeFileResourceCapabilities = (mediaKind: FileMediaKind): FileCapability[] =>
  FILE_CAPABILITIES.filter(name => name !== 'query' || mediaKind === 'text')
