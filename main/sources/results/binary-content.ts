import { endingsOf, isTextKind, UNKNOWN_TYPE } from '../../../common/file-kinds'

const SAMPLE_SIZE = 8_192
const ESCAPE = 27
const LONGEST_SIGNATURE = 16

/** The first bytes of a file in hexadecimal digits, each "." standing for any digit. The first match counts. */
const MAGIC_SIGNATURES: readonly (readonly [bytes: string, extension: string])[] = [
  ['25504446', '.pdf'],
  ['89504e47', '.png'],
  ['ffd8ff', '.jpg'],
  ['47494638', '.gif'],
  // Also the newer formats of Word, Excel and PowerPoint.
  ['504b0304', '.zip'],
  ['52617221', '.rar'],
  ['1f8b', '.gz'],
  ['424d', '.bmp'],
  ['494433', '.mp3'],
  ['fffb', '.mp3'],
  // Pictures, films and sounds share this container and are told apart by its second name.
  ['52494646........57454250', '.webp'],
  ['52494646........41564920', '.avi'],
  ['52494646', '.wav'],
  ['4f676753', '.ogg'],
  ['664c6143', '.flac'],
]

/** Text needs no ending to be read, and "some bytes" says nothing about the kind of file; the bytes themselves may. */
function endingOfType(type: string): string | undefined {
  if (type === UNKNOWN_TYPE) return undefined
  return endingsOf(kind => kind.type === type.replace('x-gzip', 'gzip') && !isTextKind(kind))[0]
}

/**
 * Looks at the beginning only. Text in any script is no binary content, since bytes from 128 up don't count. Nor does
 * the escape sign: programs colour their text with it.
 */
export function looksLikeBinary(bytes: Uint8Array): boolean {
  let asciiCount = 0
  let controlCount = 0
  for (const byte of bytes.subarray(0, SAMPLE_SIZE)) {
    if (byte === 0) return true
    if (byte >= 128) continue
    asciiCount++
    if (byte < 9 || (byte > 13 && byte < 32 && byte !== ESCAPE)) controlCount++
  }
  return controlCount > asciiCount / 10
}

/** The same question about a text, without encoding more of it than is looked at. */
export const looksLikeBinaryText = (text: string): boolean => looksLikeBinary(Buffer.from(text.slice(0, SAMPLE_SIZE)))

/** An extension with its dot, or the empty text for bytes that begin like no known kind of file. */
export function detectExtensionFromMagic(bytes: Uint8Array): string {
  return findSignature(bytes)?.[1] ?? ''
}

/** Whether the file shows its kind by three bytes or more. Two bytes alone turn up by chance. */
export const hasClearSignature = (bytes: Uint8Array): boolean => (findSignature(bytes)?.[0].length ?? 0) >= 6

export function getMimeExtension(mimeType: string | undefined, bytes?: Uint8Array): string {
  const [type = ''] = (mimeType ?? '').toLowerCase().split(';')
  const ending = endingOfType(type.trim())
  if (ending) return `.${ending}`
  return bytes ? detectExtensionFromMagic(bytes) : ''
}

/** A size for the agent to read, such as "1.5 KB". */
export function formatBytes(count: number): string {
  if (count === 0) return '0 B'
  const unit = Math.min(Math.floor(Math.log2(count) / 10), 3)
  return `${(count / 1024 ** unit).toFixed(unit === 0 ? 0 : 1)} ${['B', 'KB', 'MB', 'GB'][unit]}`
}

function findSignature(bytes: Uint8Array) {
  if (bytes.length < 8) return undefined
  const start = Buffer.from(bytes.subarray(0, LONGEST_SIGNATURE)).toString('hex')
  return MAGIC_SIGNATURES.find(([signature]) => new RegExp(`^${signature}`).test(start))
}
