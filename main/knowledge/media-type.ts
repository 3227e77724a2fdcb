/*
 * Sorts files by their path into a few media types, and tells which of them count for the cloud
 * fallback and which extensions need the precise parsing.
 */
import { extname } from 'node:path'
import { fileKindOf, isOfficeKind } from '../../common/file-kinds'

export type KnowledgeMediaType = 'html' | 'text' | 'pdf' | 'spreadsheet' | 'office' | 'image' | 'unknown'

export function detectMediaType(path: string): KnowledgeMediaType {
  const kind = fileKindOf(path)
  // Text is checked first, so a kind that is read as text counts as text or html whatever its
  // family is.
  if (kind?.reading === 'text') return kind.type === 'text/html' ? 'html' : 'text'
  if (kind?.family === 'image' || kind?.family === 'pdf') return kind.family
  if (!kind || !isOfficeKind(kind)) return 'unknown'
  return kind.family === 'spreadsheet' ? 'spreadsheet' : 'office'
}

/** The extensions stand in one text, with blanks between them. */
export const hasExtension = (path: string, extensions: string): boolean =>
  extensions.split(' ').includes(extname(path).toLowerCase())

export const supportsCloudExtractionFallback = (mediaType: KnowledgeMediaType): boolean =>
  mediaType === 'pdf' || mediaType === 'office' || mediaType === 'spreadsheet'

/** The old formats of Word and PowerPoint. */
export const isMineruPreciseRequiredFile = (path: string): boolean => hasExtension(path, '.doc .ppt')
