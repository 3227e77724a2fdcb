/** "1.2s", "1m 5s", then whole minutes. */
export function formatDuration(ms: number): string {
  // Catches NaN and infinite values as well as negative ones.
  if (!Number.isFinite(ms) || ms < 0) return '--'
  if (ms < 60_000) return `${(ms / 1000).toFixed(1)}s`
  const minutes = Math.floor(ms / 60_000)
  if (minutes >= 2) return `${minutes}m+`
  // Rounding can reach 60: 119 600 ms leaves 59.6 seconds, which becomes '2m+' instead of '1m
  // 60s'.
  const seconds = Math.round((ms - 60_000) / 1000)
  return seconds === 60 ? '2m+' : `1m ${seconds}s`
}

/** "999", "1.5k", "12k" */
export function formatTokens(count: number): string {
  if (!Number.isFinite(count) || count < 0) return '0'
  const whole = Math.floor(count)
  // Fractions are already cut off here, so 999.7 gives '999'.
  if (whole < 1000) return String(whole)
  return whole < 10_000 ? `${(whole / 1000).toFixed(1)}k` : `${Math.round(whole / 1000)}k`
}
