import { isRecord } from '../../common/is-record'

/** Checks of what goes into and comes out of the database. Each error names the value by its label. */

export function requireRecord(label: string, value: unknown): Record<string, unknown> {
  if (!isRecord(value)) throw new Error(`${label} must be an object`)
  return value
}

/** The trimmed text, which must hold something. */
export function requireText(label: string, value: unknown): string {
  const text = textOrNull(value)
  if (text === null) throw new Error(`${label} is required`)
  return text
}

/** The trimmed text, or null for a blank one and for anything that is no text. */
export function textOrNull(value: unknown): string | null {
  return (typeof value === 'string' && value.trim()) || null
}

export function requireTimestamp(label: string, value: unknown): number {
  if (typeof value !== 'number' || !Number.isSafeInteger(value) || value < 0) {
    throw new Error(`${label} must be a non-negative integer of milliseconds`)
  }
  return value
}

export function toJson(label: string, value: unknown): string {
  let text: string | undefined
  try {
    text = JSON.stringify(value)
  } catch (cause) {
    throw new Error(`${label} cannot be stored as JSON`, { cause })
  }
  if (text === undefined) throw new Error(`${label} cannot be stored as JSON`)
  return text
}

export function parseJson(label: string, text: string): unknown {
  try {
    return JSON.parse(text)
  } catch (cause) {
    throw new Error(`${label} holds invalid JSON`, { cause })
  }
}

export function parseJsonRecord(label: string, text: string): Record<string, unknown> {
  return requireRecord(label, parseJson(label, text))
}

export function parseJsonTexts(label: string, text: string): string[] {
  const list = parseJson(label, text)
  if (!Array.isArray(list) || !list.every(item => typeof item === 'string')) {
    throw new Error(`${label} must be a list of texts`)
  }
  return list
}
