import { z } from 'zod'
import { decryptText, deriveMachineKey, encryptText, SALT_SIZE } from './credential-cipher'
import type { StoredCredential } from './credential-id'

/** Signature (8 bytes), flags (4), salt (32) and zero bytes; the encrypted document follows. */
const HEADER_SIZE = 64
const MAGIC_BYTES = Buffer.from('DRELS01\0', 'latin1')
const SALT_OFFSET = 12
/** Header, initialisation vector and authentication tag. */
const SMALLEST_FILE = 92

// Only the outer shape is checked: what a credential holds is its owner's affair and comes back as it was stored.
const CredentialDocumentSchema = z.looseObject({
  version: z.number(),
  credentials: z.record(
    z.string(),
    z.custom<StoredCredential>(value => typeof value === 'object' && value !== null),
  ),
  metadata: z.object({ createdAt: z.number(), updatedAt: z.number() }),
})

export type CredentialDocument = z.infer<typeof CredentialDocumentSchema>

/** Fails when the data is damaged or was written on another machine. */
export function openCredentialFile(data: Buffer): { document: CredentialDocument; salt: Buffer } {
  if (data.length < SMALLEST_FILE || !data.subarray(0, MAGIC_BYTES.length).equals(MAGIC_BYTES)) {
    throw new Error('The credential file has an unknown format')
  }
  const salt = Buffer.from(data.subarray(SALT_OFFSET, SALT_OFFSET + SALT_SIZE))
  const text = decryptText(deriveMachineKey(salt), data.subarray(HEADER_SIZE))
  return { document: CredentialDocumentSchema.parse(JSON.parse(text)), salt }
}

export function sealCredentialFile(document: CredentialDocument, salt: Buffer): Buffer {
  const header = Buffer.alloc(HEADER_SIZE)
  MAGIC_BYTES.copy(header)
  salt.copy(header, SALT_OFFSET)
  return Buffer.concat([header, encryptText(deriveMachineKey(salt), JSON.stringify(document))])
}
