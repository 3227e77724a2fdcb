/** Stands between a label's id and its value. Only the first one counts: a value may hold more of them. */
export const VALUE_SEPARATOR = '::'

export type LabelValue = string | number | Date

/** A label as a session carries it: "bug", "priority::3" or "due::2026-03-01". */
export interface LabelEntry {
  id: string
  rawValue?: string
  value?: LabelValue
}

export const extractLabelId = (entry: string): string => parseLabelEntry(entry).id

export function parseLabelEntry(entry: string): LabelEntry {
  const end = entry.indexOf(VALUE_SEPARATOR)
  if (end < 0) return { id: entry }
  const rawValue = entry.slice(end + VALUE_SEPARATOR.length)
  return { id: entry.slice(0, end), rawValue, value: inferTypedValue(rawValue) }
}

export function formatLabelEntry(id: string, value?: LabelValue): string {
  if (value === undefined) return id
  return `${id}${VALUE_SEPARATOR}${value instanceof Date ? formatDate(value) : value}`
}

export function inferTypedValue(text: string): LabelValue {
  if (/^\d{4}-\d{2}-\d{2}(T\d{2}:\d{2})?$/.test(text)) {
    const date = new Date(text.includes('T') ? `${text}Z` : text)
    // JavaScript reads 30 February as 2 March, and 24:00 as the next day.
    if (!Number.isNaN(date.getTime()) && date.toISOString().startsWith(text)) return date
  }
  return /^-?\d+(\.\d+)?$/.test(text) ? Number(text) : text
}

const formatDate = (date: Date): string => date.toISOString().slice(0, 16).replace('T00:00', '')
