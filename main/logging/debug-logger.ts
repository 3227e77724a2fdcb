/*
 * Formats debug lines and writes them both to the product log and to standard error. The switch is
 * tested on each call before anything is formatted, though the caller has built the arguments by
 * then.
 */
import { logTime } from '../../common/log-time'
import { log } from './product-log'

export interface DebugLogger {
  debug(message: string, ...args: unknown[]): void
  info(message: string, ...args: unknown[]): void
  warn(message: string, ...args: unknown[]): void
  error(message: string, ...args: unknown[]): void
}

export const isDebugEnabled = (): boolean => process.argv.includes('--debug') || process.env.DRELLIS_DEBUG === '1'

/** Writes only while debug output is switched on; otherwise a call costs one test. */
export function createLogger(scope: string): DebugLogger {
  const at =
    (level: string) =>
    (message: string, ...args: unknown[]): void => {
      if (isDebugEnabled()) output(formatMessage(scope, `${level.padEnd(5)} ${message}`, args))
    }
  return { debug: at('DEBUG'), info: at('INFO'), warn: at('WARN'), error: at('ERROR') }
}

export function debug(message: string, ...args: unknown[]): void {
  if (isDebugEnabled()) output(formatMessage('', message, args))
}

export function formatMessage(scope: string, message: string, args: readonly unknown[]): string {
  const head = `${logTime()} ${scope ? `[${scope}] ` : ''}${message}`
  return `${[head, ...args.map(argumentText)].join(' ')}\n`
}

function output(line: string): void {
  // The log gets the line without the newline that `formatMessage` puts at its end.
  log.info(line.slice(0, -1))
  process.stderr.write(line)
}

function argumentText(value: unknown): string {
  if (typeof value !== 'object' || value === null) return String(value)
  // Holds the objects on the way down to the current entry, not all that were met: in `{ a: x, b:
  // x }` the second x is printed again, and only an object inside itself is circular.
  const seen: object[] = []
  try {
    return JSON.stringify(value, function (this: unknown, _key, entry: unknown) {
      // JSON would throw on a bigint and drop a function.
      if (typeof entry === 'bigint' || typeof entry === 'function') return String(entry)
      // The message and stack of an error aren't enumerable, so JSON alone would lose them.
      if (entry instanceof Error) return { name: entry.name, message: entry.message, stack: entry.stack }
      if (typeof entry !== 'object' || entry === null) return entry
      // `this` holds the entry, so everything behind it in the list has been left again.
      while (seen.length > 0 && seen.at(-1) !== this) seen.pop()
      if (seen.includes(entry)) return '[Circular]'
      seen.push(entry)
      return entry
    })
  } catch {
    return '[Unserializable]'
  }
}
