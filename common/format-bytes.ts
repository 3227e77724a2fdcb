const UNITS = ['KB', 'MB', 'GB']

/** A size for people: "512 B", "1.5 KB", "10 KB". Without a usable number it is "0 B". */
export function formatBytes(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return '0 B'
  if (bytes < 1024) return `${bytes} B`
  const power = Math.min(Math.floor(Math.log2(bytes) / 10), UNITS.length)
  const value = bytes / 1024 ** power
  return `${value.toFixed(value < 10 ? 1 : 0)} ${UNITS[power - 1]}`
}
