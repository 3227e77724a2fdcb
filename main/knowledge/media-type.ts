import { extname } from 'node:path'

const MEDIA_TYPES = [
  ['html', '.html .htm'],
  ['text', '.conf .csv .css .env .ini .json .log .md .markdown .rtf .text .toml .tsv .txt .xml .yaml .yml'],
  ['pdf', '.pdf'],
  ['spreadsheet', '.xls .xlsx .ods'],
  ['office', '.doc .docx .ppt .pptx .odt .odp'],
  ['image', '.avif .bmp .gif .heic .heif .ico .jpeg .jpg .png .svg .tif .tiff .webp'],
] as const

export type KnowledgeMediaType = (typeof MEDIA_TYPES)[number][0] | 'unknown'

/** The extensions stand in one text, with blanks between them. */
export const hasExtension = (path: string, extensions: string): boolean =>
  extensions.split(' ').includes(extname(path).toLowerCase())

export const detectMediaType = (path: string): KnowledgeMediaType =>
  MEDIA_TYPES.find(([, extensions]) => hasExtension(path, extensions))?.[0] ?? 'unknown'

export const supportsCloudExtractionFallback = (mediaType: KnowledgeMediaType): boolean =>
  mediaType === 'pdf' || mediaType === 'office' || mediaType === 'spreadsheet'

/** The old formats of Word and PowerPoint. */
export const isMineruPreciseRequiredFile = (path: string): boolean => hasExtension(path, '.doc .ppt')
