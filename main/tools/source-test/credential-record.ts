import { z } from 'zod'

const recordSchema = z.record(z.string(), z.coerce.string())

/** Several values that are kept as one credential, such as headers or a user name with its password. */
export function parseCredentialRecord(credential: string): Record<string, string> | undefined {
  try {
    return recordSchema.parse(JSON.parse(credential))
  } catch {
    return undefined
  }
}
