/*
 * Unpacks the wanted entries of a ZIP archive into memory, under a bound for each entry and one
 * for their sum. A size overrun becomes the shared error for documents that are too large, and
 * other ZIP faults become plain errors with a readable message.
 */
import { inflateEntry, walkZipDirectory, ZipError } from '../../digital-humans/zip/zip-directory'
import { KnowledgeExtractionTooLargeError } from './extraction-limits'

const DAMAGE = {
  'end-record': 'Invalid zip file.',
  'central-directory': 'Invalid zip central directory.',
  'local-header': 'Invalid zip local file header.',
  damaged: 'Damaged zip entry.',
}

export interface ZipReadOptions {
  /** Gets the normalised name. What it leaves out is not unpacked. */
  include?: (name: string) => boolean
  maxEntryBytes?: number
  maxTotalBytes?: number
}

/** The contents of an archive by their normalised names. */
export function readZipEntries(archive: Buffer, options: ZipReadOptions = {}): Map<string, Buffer> {
  const { include, maxEntryBytes = Infinity, maxTotalBytes = Infinity } = options
  const entries = new Map<string, Buffer>()
  let room = maxTotalBytes
  try {
    for (const entry of walkZipDirectory(archive)) {
      const name = normalizeEntryName(entry.name)
      if (include && !include(name)) continue
      // An entry gets no more than what the total has left: of 40 MiB with 30 used, the next may
      // fill 10, even if maxEntryBytes is 16.
      const content = inflateEntry(archive, entry, Math.min(maxEntryBytes, room))
      if (!content) continue
      room -= content.length
      entries.set(name, content)
    }
  } catch (error) {
    if (!(error instanceof ZipError)) throw error
    throw error.fault === 'too-large' ? new KnowledgeExtractionTooLargeError() : new Error(DAMAGE[error.fault])
  }
  return entries
}

export function normalizeEntryName(name: string): string {
  const segments: string[] = []
  for (const segment of name.split(/[/\\]/)) {
    // At the top there is nothing to pop, so "../../a" ends as "a".
    if (segment === '..') segments.pop()
    else if (segment !== '' && segment !== '.') segments.push(segment)
  }
  return segments.join('/')
}
