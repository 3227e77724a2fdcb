/*
 * Finds a MIME type by the ending of a path, in a narrow table for the register and a wider one
 * for turns. Case is ignored, and endings outside the table give the general binary type.
 */
import { extname } from 'node:path'

const UNKNOWN_TYPE = 'application/octet-stream'
const OPEN_XML = 'application/vnd.openxmlformats-officedocument'

const ASSET_TYPES: Record<string, string> = {
  '.csv': 'text/csv',
  '.json': 'application/json',
  '.md': 'text/markdown',
  '.pdf': 'application/pdf',
  '.txt': 'text/plain',
}

/**
 * Takes in the narrow table, so shared endings cannot differ. For "Plan.DOCX" the register gets
 * application/octet-stream, a turn the Word type.
 */
const SOURCE_TYPES: Record<string, string> = {
  ...ASSET_TYPES,
  '.doc': 'application/msword',
  '.docx': `${OPEN_XML}.wordprocessingml.document`,
  '.ppt': 'application/vnd.ms-powerpoint',
  '.pptx': `${OPEN_XML}.presentationml.presentation`,
  '.xls': 'application/vnd.ms-excel',
  '.xlsx': `${OPEN_XML}.spreadsheetml.sheet`,
}

/** As the register of managed files has it. */
export const knowledgeAssetMimeType = (path: string): string => ASSET_TYPES[extname(path).toLowerCase()] ?? UNKNOWN_TYPE

/** As a turn is told it. */
export const knowledgeSourceMimeType = (path: string): string =>
  SOURCE_TYPES[extname(path).toLowerCase()] ?? UNKNOWN_TYPE
