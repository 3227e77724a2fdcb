import { sha256 } from '../../platform/sha256'

/** Stands for a path or another private text in log lines; the same text always gives the same 16 digits. */
export const shortLogHash = (text: string | undefined): string | undefined =>
  text ? sha256(text).slice(0, 16) : undefined
