import { createHash } from 'node:crypto'

/** In hex. A text counts as UTF-8. */
export const sha256 = (data: string | Uint8Array): string => createHash('sha256').update(data).digest('hex')
