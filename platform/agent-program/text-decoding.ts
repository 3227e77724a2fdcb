import { isUtf8 } from 'node:buffer'

export type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be' | 'gb18030'

export interface DecodedText {
  text: string
  encoding: TextEncoding
  hasByteOrderMark: boolean
}

/** The text of some bytes. What reads worse as Unicode is taken for the usual Chinese encoding, of which ASCII is a part. */
export function decodeText(bytes: Buffer): DecodedText {
  const encoding = markedEncoding(bytes) ?? (isUtf8(bytes) || isDamagedUtf8(bytes) ? 'utf-8' : 'gb18030')
  const hasByteOrderMark = markedEncoding(bytes) !== undefined
  return { text: new TextDecoder(encoding).decode(bytes), encoding, hasByteOrderMark }
}

/** Nearly any two bytes are a character of GB18030, so its few errors prove little against many whole ones of UTF-8. */
function isDamagedUtf8(bytes: Buffer): boolean {
  const asUtf8 = bytes.toString('utf8')
  const errors = countOf(asUtf8, /\ufffd/g)
  if (errors < countOf(asUtf8, /[\u0800-\ufffc]/g)) return true
  return errors <= countOf(new TextDecoder('gb18030').decode(bytes), /\ufffd/g)
}

const countOf = (text: string, characters: RegExp): number => text.length - text.replace(characters, '').length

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
