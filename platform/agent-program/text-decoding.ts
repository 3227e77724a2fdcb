import { isUtf8 } from 'node:buffer'

export type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be' | 'gb18030'

export interface DecodedText {
  text: string
  encoding: TextEncoding
  hasByteOrderMark: boolean
}

/** The text of some bytes. What is no Unicode is taken for the usual Chinese encoding, of which ASCII is a part. */
export function decodeText(bytes: Buffer): DecodedText {
  const encoding = markedEncoding(bytes) ?? (isUtf8(bytes) ? 'utf-8' : 'gb18030')
  const hasByteOrderMark = markedEncoding(bytes) !== undefined
  return { text: new TextDecoder(encoding).decode(bytes), encoding, hasByteOrderMark }
}

function markedEncoding(bytes: Buffer): TextEncoding | undefined {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le'
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return 'utf-16be'
  if (bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf) return 'utf-8'
  return undefined
}

/** Whether the first bytes of a file are those of no text. */
export function looksBinary(start: Buffer): boolean {
  return markedEncoding(start) === undefined && start.includes(0)
}
