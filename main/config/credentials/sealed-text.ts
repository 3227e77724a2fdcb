import { randomBytes } from 'node:crypto'
import { decryptText, deriveMachineKey, encryptText, SALT_SIZE } from './credential-cipher'

const SEALED_PREFIX = 'sealed:1:'

/** Every salt costs a derivation, so new texts use the salt of the first text seen. */
let currentSalt: Buffer | undefined

/** Protects a secret that is stored as text. Only this machine can open it again. */
export function sealText(text: string): string {
  currentSalt ??= randomBytes(SALT_SIZE)
  return (
    SEALED_PREFIX + Buffer.concat([currentSalt, encryptText(deriveMachineKey(currentSalt), text)]).toString('base64')
  )
}

export function isSealedText(text: string): boolean {
  return text.startsWith(SEALED_PREFIX)
}

/** The secret of a sealed text. A text that was never sealed, as earlier versions stored it, comes back as it is. */
export function openText(text: string): string {
  if (!isSealedText(text)) return text
  const data = Buffer.from(text.slice(SEALED_PREFIX.length), 'base64')
  const salt = data.subarray(0, SALT_SIZE)
  try {
    const secret = decryptText(deriveMachineKey(salt), data.subarray(SALT_SIZE))
    currentSalt ??= Buffer.from(salt)
    return secret
  } catch (cause) {
    throw new Error('The sealed text is damaged or was sealed on another machine', { cause })
  }
}
