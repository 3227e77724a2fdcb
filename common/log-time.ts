/** The time at the head of a log's line, on the user's own clock: "2026-01-31 08:05:09.123". */
export function logTime(time = new Date()): string {
  const local = new Date(time.getTime() - time.getTimezoneOffset() * 60_000)
  return local.toISOString().slice(0, -1).replace('T', ' ')
}
