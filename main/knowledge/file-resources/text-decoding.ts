import { isTextKind, kindOfEnding } from '../../../common/file-kinds'
import type { TextEncodingName } from '../../../common/knowledge/file-resources'
import { BYTE_ORDER_MARKS, decodeBytes, textEncodingOf } from '../../../platform/text-encoding'

const TEXT_APPLICATION_MIME_TYPES = new Set([
  'application/json',
  'application/ld+json',
  'application/javascript',
  'application/sql',
  'application/xml',
  'application/yaml',
  'application/x-httpd-php',
  'application/x-javascript',
  'application/x-ndjson',
  'application/x-sh',
  'application/x-yaml',
])

/** What a file says about itself. */
export interface FileMedia {
  mimeType: string
  displayName: string
}

export interface DecodedText {
  text: string
  encoding: TextEncodingName
}

export type DecodingFailure = 'truncated_encoding_boundary' | 'unsupported_encoding'

export const normalizeMimeType = (mimeType: string): string => (mimeType.toLowerCase().split(';')[0] ?? '').trim()

/** In small letters and with its dot. A name that begins with its only dot is all extension. */
export const fileExtension = (displayName: string): string => /\.[^./\\]*$/.exec(displayName.toLowerCase())?.[0] ?? ''

export function isTextMedia({ mimeType, displayName }: FileMedia): boolean {
  const type = normalizeMimeType(mimeType)
  if (type.startsWith('text/') || TEXT_APPLICATION_MIME_TYPES.has(type)) return true
  const kind = kindOfEnding(fileExtension(displayName).slice(1))
  return kind !== undefined && (isTextKind(kind) || kind.type === 'image/svg+xml')
}

/** Decodes the head of a file, or all of it. The end of a longer file's head may lie inside a character. */
export function decodeTextSample(
  bytes: Uint8Array,
  media: FileMedia,
  isTruncated: boolean,
): DecodedText | DecodingFailure {
  const failure = isTruncated ? 'truncated_encoding_boundary' : 'unsupported_encoding'
  if (isTruncated && hasPartialByteOrderMark(bytes)) return failure
  for (const [encoding, mark] of BYTE_ORDER_MARKS) {
    if (mark.every((byte, index) => bytes[index] === byte)) {
      return decode(bytes.subarray(mark.length), encoding, isTruncated) ?? failure
    }
  }
  // Nearly all bytes are text in some encoding, so only a file that calls itself a text is taken for one.
  const guessed = isTextMedia(media) ? textEncodingOf(bytes) : undefined
  const utf8 = guessed?.startsWith('utf-16') ? null : decode(bytes, 'utf-8', isTruncated)
  if (utf8) return utf8
  return guessed ? (decode(bytes, guessed, isTruncated) ?? failure) : 'unsupported_encoding'
}

/** A whole file as text, or nothing when it is none. */
export function decodeWholeText(bytes: Uint8Array, media: FileMedia): DecodedText | null {
  const decoded = decodeTextSample(bytes, media, false)
  return typeof decoded === 'string' || decoded.text.includes('\0') ? null : decoded
}

/**
 * A file that somebody calls a text, as far as it can be read. Spreadsheet programs in China write GB18030 and UTF-16.
 */
export const decodeForReaders = (bytes: Buffer): string => decodeBytes(bytes, textEncodingOf(bytes))

/** Strict: a wrong byte makes the whole text wrong. Of a truncated text, an unfinished last character is left out. */
function decode(bytes: Uint8Array, encoding: TextEncodingName, isTruncated: boolean): DecodedText | null {
  try {
    return { text: new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: isTruncated }), encoding }
  } catch {
    return null
  }
}

const hasPartialByteOrderMark = (bytes: Uint8Array): boolean =>
  bytes.length > 0 &&
  BYTE_ORDER_MARKS.some(([, mark]) => bytes.length < mark.length && bytes.every((byte, index) => byte === mark[index]))
