/**
 * Turns times into text and back, and supplies the numbers that a time picker offers. The parts
 * carry a second in every case: a text without one reads as second 0, and writing with the
 * precision "minute" leaves it out.
 */
export interface TimeParts {
  hour: number
  minute: number
  second: number
}

export type TimePrecision = 'minute' | 'second'

const upTo = (count: number) => Array.from({ length: count }, (_, number) => number)

export const HOURS = upTo(24)
/** Also the seconds. */
export const MINUTES = upTo(60)

export const padTimePart = (part: number) => String(part).padStart(2, '0')

export const formatTimeValue = ({ hour, minute, second }: TimeParts, precision: TimePrecision) =>
  (precision === 'second' ? [hour, minute, second] : [hour, minute]).map(padTimePart).join(':')

export function currentTimeParts(): TimeParts {
  const now = new Date()
  return { hour: now.getHours(), minute: now.getMinutes(), second: now.getSeconds() }
}

/** Reads "HH:mm" and "HH:mm:ss"; anything else is no time. */
export function parseTimeValue(text: string | undefined): TimeParts | undefined {
  const parts = /^(\d{2}):(\d{2})(?::(\d{2}))?$/.exec(text ?? '')
  if (!parts) return undefined
  const [hour = 0, minute = 0, second = 0] = parts.slice(1).map(part => Number(part ?? 0))
  // The pattern checks digits alone, so "24:00" and "09:60" get this far and are turned away here.
  return hour < 24 && minute < 60 && second < 60 ? { hour, minute, second } : undefined
}
