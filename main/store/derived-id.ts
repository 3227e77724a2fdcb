import { sha256 } from '../../platform/sha256'

/** The same parts give the same id, so that a repeated command finds what it made the first time. */
export const derivedId = (prefix: string, digits: number, ...parts: string[]): string =>
  `${prefix}_${sha256(parts.join('\0')).slice(0, digits)}`
