import { errorText } from '../../../common/error-text'

const DEFAULT_PAGE_SIZE = 100

export function requireText(label: string, value: unknown): string {
  const text = typeof value === 'string' ? value.trim() : ''
  if (!text) throw new Error(`${label} must be a non-empty string`)
  return text
}

/** Whole milliseconds since the epoch, from a number or from a text that reads as a date. */
export function requireTime(label: string, value: unknown): number {
  const time = toTime(value)
  if (time === null || time < 0) throw new Error(`${label} must be a timestamp`)
  return time
}

export function toTime(value: unknown): number | null {
  const time = typeof value === 'string' && value.trim() ? Date.parse(value) : value
  return typeof time === 'number' && Number.isFinite(time) ? Math.trunc(time) : null
}

export function pageLimit(limit: number | undefined, maximum: number): number {
  if (limit === undefined) return Math.min(DEFAULT_PAGE_SIZE, maximum)
  if (!Number.isSafeInteger(limit) || limit <= 0) throw new Error('Page limit must be a positive integer')
  return Math.min(limit, maximum)
}

export function toJson(label: string, value: unknown): string {
  const text = JSON.stringify(value)
  if (text === undefined) throw new Error(`${label} cannot be serialized`)
  return text
}

/** For what this store wrote itself, which therefore has the type that it was written with. */
export function readJson<T>(label: string, text: string): T {
  try {
    return JSON.parse(text) as T
  } catch (error) {
    throw new Error(`Corrupt JSON in ${label}: ${errorText(error)}`)
  }
}
