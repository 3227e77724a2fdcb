/** The milliseconds of an ISO-8601 time. */
export function parseIsoTime(label: string, text: string): number {
  const time = /^\d{4}-\d{2}-\d{2}/.test(text) ? Date.parse(text) : Number.NaN
  if (Number.isNaN(time)) throw new Error(`${label} must be an ISO timestamp`)
  return time
}
