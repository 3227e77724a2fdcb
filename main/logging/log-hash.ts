import { createHash } from 'node:crypto'

/** Stands for a path or another private text in log lines; the same text always gives the same 16 digits. */
export const shortLogHash = (text: string | undefined): string | undefined =>
  text ? createHash('sha256').update(text, 'utf8').digest('hex').slice(0, 16) : undefined
