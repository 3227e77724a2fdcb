import { extname } from 'node:path'
import { cutToBytes } from '../../common/cut-text'

/** Linux counts the bytes of a name, and a Chinese character takes three. */
export const MAX_FILE_NAME_BYTES = 255

/** The name with `mark` before its extension. Where that is too long for a file, the stem gives way. */
export function fitFileName(name: string, mark = ''): string {
  // What follows a dot in the middle of a long title is no extension.
  const extension = Buffer.byteLength(extname(name)) < MAX_FILE_NAME_BYTES / 2 ? extname(name) : ''
  const stem = name.slice(0, name.length - extension.length)
  return cutToBytes(stem, MAX_FILE_NAME_BYTES - Buffer.byteLength(mark + extension)) + mark + extension
}
