/*
 * Makes the ids and file names of the knowledge base. An id is a prefix and 16 characters of a
 * hash, so equal input gives an equal id on every run, while blank input gives a random one. Paths
 * are trimmed and get forward slashes before they are hashed.
 */
import { randomUUID } from 'node:crypto'
import { cutText, cutToBytes } from '../../../common/cut-text'
import { sha256 } from '../../../platform/sha256'

const MAX_SLUG_LENGTH = 80

export const contentHash = sha256

/**
 * The NUL keeps the parts apart: 'a', 'bc' and 'ab', 'c' have different hashes.
 */
export const stableHash = (...parts: (string | number)[]): string => sha256(parts.join('\0')).slice(0, 16)

export const stableId = (prefix: string, value: string): string =>
  `${prefix}_${value.trim() ? stableHash(value.trim()) : randomUUID()}`

/** A text as a part of a row's id. */
export const stableKey = (text: string): string =>
  text
    .replace(/[^\w.-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, 160) || 'item'

const normalizePath = (path: string): string => path.trim().replace(/[\\/]+/g, '/')

export const createPageId = (pagePath: string): string => stableId('page', normalizePath(pagePath))

export function createSourceId(sourceType: 'file' | 'ref', sourcePath: string, originalSourcePath?: string): string {
  const identity = originalSourcePath || sourcePath
  // The type is hashed too, so one path has different ids as a file and as a reference.
  return stableId('src', [sourceType, normalizePath(identity), normalizePath(sourcePath)].join('\0'))
}

export const createChunkId = (pageId: string, headingPath: string, start: number, end: number, textHash: string) =>
  stableId('chunk', [pageId, headingPath, start, end, textHash].join('\0'))

/** A file name has 255 bytes, and a Chinese character takes three: `maxBytes` is what the rest of the name leaves. */
export function slugOf(text: string, fallback: string, maxBytes: number): string {
  // NFKD splits an accent from its letter, and the accent then becomes a hyphen: 'naïve Café' ends
  // as 'nai-ve-cafe'.
  const words = text
    .normalize('NFKD')
    .replace(/[^\p{L}\p{N}]+/gu, '-')
    .replace(/^-|-$/g, '')
  // Lower case comes before the byte cut, because it can lengthen a text: 'İ' grows from two bytes
  // to three.
  return cutToBytes(cutText(words, MAX_SLUG_LENGTH).toLowerCase(), maxBytes) || fallback
}
