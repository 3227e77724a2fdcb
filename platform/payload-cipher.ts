import { createCipheriv, createDecipheriv } from 'node:crypto'
import { deflateSync, inflateSync } from 'node:zlib'

/**
 * The text form in which app flows travel between program, cloud and executor: AES-256-CBC in Base64. Anything but
 * text is enciphered as its JSON; an empty value gives an empty text.
 */
export function encryptJsonToBase64(data: unknown, key: string, iv: string, noCompress = false): string {
  if (!data) return ''
  const plain = Buffer.from(typeof data === 'string' ? data : JSON.stringify(data))
  const cipher = createCipheriv('aes-256-cbc', ...checkedPair(key, iv))
  return Buffer.concat([cipher.update(noCompress ? plain : deflateSync(plain)), cipher.final()]).toString('base64')
}

/** Gives back the text that was enciphered, not parsed. Takes the URL-safe alphabet and line breaks, too. */
export function decryptBase64ToJson(text: string, key: string, iv: string, noCompress = false): string {
  if (!text) return ''
  const decipher = createDecipheriv('aes-256-cbc', ...checkedPair(key, iv))
  const plain = Buffer.concat([decipher.update(Buffer.from(text, 'base64')), decipher.final()])
  return (noCompress ? plain : inflateSync(plain)).toString('utf8')
}

function checkedPair(key: string, iv: string): [key: Buffer, iv: Buffer] {
  const pair: [Buffer, Buffer] = [Buffer.from(key), Buffer.from(iv)]
  if (pair[0].length !== 32) throw new Error('Invalid key length: expected 32 bytes')
  if (pair[1].length !== 16) throw new Error('Invalid iv length: expected 16 bytes')
  return pair
}
