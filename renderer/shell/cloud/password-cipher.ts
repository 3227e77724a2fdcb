import { installationSettings } from '../bridge/bridge'

const BLOCK = 16

/** AES-256 in CFB mode, 128 bits of feedback, padded all the same, as Base64. Nothing stays nothing. */
export async function AESEncrypt(text: string, keyText: string, ivText: string): Promise<string> {
  if (!text) return ''
  const encoder = new TextEncoder()
  const key = await crypto.subtle.importKey('raw', encoder.encode(keyText), 'AES-CBC', false, ['encrypt'])
  const bytes = pad(encoder.encode(text))
  let previous = encoder.encode(ivText)
  for (let start = 0; start < bytes.length; start += BLOCK) {
    // Browsers have no CFB. A block of zeros in CBC mode comes out as the next piece of its key stream.
    const stream = new Uint8Array(
      await crypto.subtle.encrypt({ name: 'AES-CBC', iv: previous }, key, new Uint8Array(BLOCK)),
    )
    const block = bytes.subarray(start, start + BLOCK)
    for (const [index, byte] of block.entries()) block[index] = byte ^ (stream[index] ?? 0)
    previous = block
  }
  return btoa(String.fromCharCode(...bytes))
}

function pad(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  const missing = BLOCK - (bytes.length % BLOCK)
  const padded = new Uint8Array(bytes.length + missing).fill(missing)
  padded.set(bytes)
  return padded
}

/** A password as the cloud's account service takes it. */
export function AESEncryptPwd(password: string): Promise<string> {
  const { accountKey, accountIv } = installationSettings()
  return AESEncrypt(password, accountKey, accountIv)
}
