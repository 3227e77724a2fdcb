import { errorText } from '../../common/error-text'
import { isRecord } from '../../common/is-record'

/** The milliseconds of an ISO-8601 time; for a text that is none, the given time. */
export function toMilliseconds(text: string | undefined, otherwise = 0): number {
  const time = Date.parse(text ?? '')
  return Number.isNaN(time) ? otherwise : time
}

export const toIsoTime = (milliseconds: number): string => new Date(milliseconds).toISOString()

export function parseStoredRecord(label: string, json: string): Record<string, unknown> {
  let value: unknown
  try {
    value = JSON.parse(json)
  } catch (cause) {
    throw new Error(`Corrupt JSON in ${label}: ${errorText(cause)}`, { cause })
  }
  if (!isRecord(value)) throw new Error(`Corrupt JSON in ${label}: expected object`)
  return value
}
