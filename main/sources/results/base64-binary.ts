import { detectExtensionFromMagic, getMimeExtension, hasClearSignature } from './binary-content'

const MIN_BASE64_LENGTH = 256
const MIN_DECODED_SIZE = 128
const DATA_URL_RE = /^data:([^;,]+);base64,([\s\S]+)$/
const BINARY_MIME_PREFIXES = [
  'image/',
  'audio/',
  'video/',
  'application/pdf',
  'application/zip',
  'application/gzip',
  'application/octet-stream',
]

export interface Base64Binary {
  buffer: Buffer
  mimeType?: string
  /** With its dot; empty when nothing tells the kind of file. */
  ext: string
  /** The form in which the data was found. */
  source: 'data-url' | 'base64'
}

/** Rules out almost every text at the cost of a glance. */
export const mayBeBase64Binary = (text: string): boolean => text.length >= MIN_BASE64_LENGTH || text.startsWith('data:')

/**
 * The file that a text consists of. Every tool result passes through here, so a text without a type of its own
 * counts only when its bytes begin like a known kind of file: ids, hashes and keys are base64 letters too.
 */
export function extractBase64Binary(text: string): Base64Binary | undefined {
  if (!mayBeBase64Binary(text)) return undefined
  const dataUrl = DATA_URL_RE.exec(text)
  if (dataUrl) {
    const [, mimeType = '', payload = ''] = dataUrl
    const buffer = isBinaryMime(mimeType) ? decode(payload) : undefined
    return buffer && { buffer, mimeType: mimeType.trim(), ext: getMimeExtension(mimeType, buffer), source: 'data-url' }
  }
  const buffer = decode(text, MIN_BASE64_LENGTH)
  if (!buffer || buffer.length < MIN_DECODED_SIZE || !hasClearSignature(buffer)) return undefined
  return { buffer, ext: detectExtensionFromMagic(buffer), source: 'base64' }
}

function isBinaryMime(mimeType: string): boolean {
  const type = mimeType.trim().toLowerCase()
  return BINARY_MIME_PREFIXES.some(prefix => type.startsWith(prefix))
}

/** Nothing unless the text is base64 from its first letter to its padding; line breaks may stand anywhere. */
function decode(text: string, minLength = 1): Buffer | undefined {
  // The first blank or mark of an ordinary text ends the search.
  if (/[^A-Za-z0-9+/=\r\n]/.test(text)) return undefined
  const letters = text.replace(/[\r\n]+/g, '')
  const isComplete = letters.length >= minLength && letters.length % 4 === 0
  return isComplete && !letters.replace(/={1,2}$/, '').includes('=') ? Buffer.from(letters, 'base64') : undefined
}
