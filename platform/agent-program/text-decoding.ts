import type { TextEncodingName } from '../../common/knowledge/file-resources'
import { decodeBytes, markedEncodingOf, textEncodingOf } from '../text-encoding'

export interface DecodedText {
  text: string
  encoding: TextEncodingName
  hasByteOrderMark: boolean
}

/** The text of some bytes, as far as they are one. */
export function decodeText(bytes: Buffer): DecodedText {
  const encoding = textEncodingOf(bytes) ?? 'utf-8'
  return { text: decodeBytes(bytes, encoding), encoding, hasByteOrderMark: Boolean(markedEncodingOf(bytes)) }
}

/** Whether the first bytes of a file are those of no text. A PDF may begin with long pieces of text. */
export const looksBinary = (start: Buffer): boolean =>
  start.indexOf('%PDF-') === 0 || (start.includes(0) && !textEncodingOf(start)?.startsWith('utf-16'))
