import { isRecord } from '../../../common/is-record'

/** Readers for records whose fields may be missing or of another type. */

export const readArray = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

/** The records of a list that have what they are known by. One that can't be read hides none of the others. */
export const readRows = <Row extends object>(rows: readonly Row[] | null | undefined, key: keyof Row): Row[] =>
  readArray(rows).filter((row): row is Row => isRecord(row) && Boolean(normalizeOptionalText((row as Row)[key])))

/** Also an empty text. */
export const readString = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined)

/** Trimmed; nothing when it is blank. */
export const normalizeOptionalText = (value: unknown): string | undefined => readString(value)?.trim() || undefined

export function firstNonEmptyString(...values: unknown[]): string | undefined {
  for (const value of values) {
    const text = normalizeOptionalText(value)
    if (text) return text
  }
  return undefined
}

export const readNumber = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined

/** A text that is JSON, trimmed. */
export function normalizeOptionalJson(value: unknown): string | undefined {
  const text = normalizeOptionalText(value)
  if (!text) return undefined
  try {
    JSON.parse(text)
    return text
  } catch {
    return undefined
  }
}
