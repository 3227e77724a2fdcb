const MAX_LENGTH = 240

/** A short text for the log that names no path of this machine. */
export function summarizeRuntimeHookError(error: unknown): string {
  const text = error instanceof Error ? `${error.name}: ${error.message}` : String(error)
  const summary = text
    // A Windows path may hold blanks, so it takes the rest of its line.
    .replace(/[A-Za-z]:[\\/][^<>|?*"\r\n]*/g, '<local-path>')
    .replace(/(^|\s)\/(?:[^\s/]+\/)+[^\s/]+/g, '$1<local-path>')
    .replace(/\s+/g, ' ')
    .trim()
  return summary.length > MAX_LENGTH ? `${summary.slice(0, MAX_LENGTH - 3)}...` : summary
}
