import { createCipheriv, createDecipheriv, createHash, pbkdf2Sync, randomBytes } from 'node:crypto'
import { getStableMachineId } from './machine-id'

export const SALT_SIZE = 32
const IV_SIZE = 12
const AUTH_TAG_SIZE = 16
const KEY_SIZE = 32
const PBKDF2_ITERATIONS = 100_000

/** Everything ever sealed depends on this text: it must never change. */
const KEY_CONSTANT = 'korvane-vault1'

let password: Buffer | undefined
const keys = new Map<string, Buffer>()

/** The key under which this machine seals its secrets. Deriving it takes a noticeable moment, so each one is kept. */
export function deriveMachineKey(salt: Buffer): Buffer {
  const name = salt.toString('base64')
  const known = keys.get(name)
  if (known) return known
  password ??= createHash('sha256').update(getStableMachineId()).update(KEY_CONSTANT).digest()
  const key = pbkdf2Sync(password, salt, PBKDF2_ITERATIONS, KEY_SIZE, 'sha256')
  keys.set(name, key)
  return key
}

/** Initialisation vector, authentication tag and ciphertext, in this order. */
export function encryptText(key: Uint8Array, text: string): Buffer {
  const iv = randomBytes(IV_SIZE)
  const cipher = createCipheriv('aes-256-gcm', key, iv, { authTagLength: AUTH_TAG_SIZE })
  const ciphertext = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return Buffer.concat([iv, cipher.getAuthTag(), ciphertext])
}

/** Fails when the data was changed or sealed under another key. */
export function decryptText(key: Uint8Array, data: Uint8Array): string {
  const tagEnd = IV_SIZE + AUTH_TAG_SIZE
  const decipher = createDecipheriv('aes-256-gcm', key, data.subarray(0, IV_SIZE), { authTagLength: AUTH_TAG_SIZE })
  decipher.setAuthTag(data.subarray(IV_SIZE, tagEnd))
  return Buffer.concat([decipher.update(data.subarray(tagEnd)), decipher.final()]).toString('utf8')
}
