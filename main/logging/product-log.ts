import { appendFileSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { inspect } from 'node:util'
import { logTime } from '../../common/log-time'
import { desktopShell, PAGE_LOG_CHANNEL } from '../../platform/desktop-shell/main'
import { writeRuntimeObservabilityEvent } from '../../platform/journal/journal'

const LOG_LEVELS = ['error', 'warn', 'info', 'debug'] as const
export type LogLevel = (typeof LOG_LEVELS)[number]

export interface LogLine {
  time: Date
  level: LogLevel
  /** "renderer" for a page's line; everything else counts as the main process. */
  processType: string
  args: readonly unknown[]
}

const JOURNAL_LEVELS = { error: 'ERROR', warn: 'WARNING', info: 'DEFAULT', debug: 'DEBUG' } as const
const CORRELATION_KEYS = ['traceId', 'sessionId', 'turnId', 'workspaceId'] as const

let folder: string | undefined

/** Until this has run, log lines go nowhere: tests and child processes stay silent. */
export function configureElectronLog(): void {
  folder = process.env.KORVANE_LOG_HOME
  if (folder) mkdirSync(folder, { recursive: true })
  const { channels } = desktopShell()
  channels.removeHandler(PAGE_LOG_CHANNEL)
  channels.handle(PAGE_LOG_CHANNEL, (_event, asked, ...args) => {
    const level = LOG_LEVELS.find(known => known === asked)
    if (!level) throw new Error('Unknown log level.')
    write(level, 'renderer', args)
  })
}

export const formatDailyLogFileName = (prefix: string, date: Date): string =>
  `${prefix}-${logTime(date).slice(0, 10)}.log`

/** Where the main process writes at this moment. */
export const getLogFilePath = (): string | undefined => folder && logFileOf('main', new Date())

const logFileOf = (processType: string, time: Date): string =>
  join(folder ?? '', formatDailyLogFileName(processType === 'renderer' ? 'renderer' : 'main', time))

/** The product log: one file a day for the main process, one for the pages, and a copy in the journal. */
export const log = {
  error: (...args: unknown[]): void => write('error', 'main', args),
  warn: (...args: unknown[]): void => write('warn', 'main', args),
  info: (...args: unknown[]): void => write('info', 'main', args),
  debug: (...args: unknown[]): void => write('debug', 'main', args),
}

function write(level: LogLevel, processType: string, args: readonly unknown[]): void {
  if (!folder || level === 'debug') return
  const line: LogLine = { time: new Date(), level, processType, args }
  try {
    copyToJournal(line)
  } catch {
    // The journal is a copy; the line itself must still reach its file.
  }
  try {
    appendFileSync(logFileOf(processType, line.time), formatLine(line))
  } catch {
    // A full or missing disk must not break whoever only wanted to log.
  }
}

function formatLine({ time, level, args }: LogLine): string {
  const text = args.map(arg => (typeof arg === 'string' ? arg : inspect(arg, { depth: 6 }))).join(' ')
  return `[${logTime(time)}] [${level}] ${text}\n`
}

function copyToJournal({ time, level, processType, args }: LogLine): void {
  writeRuntimeObservabilityEvent(
    'product.log',
    { level, logId: 'default', processType, data: args },
    { level: JOURNAL_LEVELS[level], source: 'product-log', timestamp: time.toISOString(), ...correlationOf(args) },
  )
}

function correlationOf(args: readonly unknown[]): Partial<Record<(typeof CORRELATION_KEYS)[number], string>> {
  const found: Partial<Record<(typeof CORRELATION_KEYS)[number], string>> = {}
  for (const arg of args) {
    if (typeof arg !== 'object' || arg === null || Array.isArray(arg)) continue
    for (const key of CORRELATION_KEYS) {
      const value: unknown = Reflect.get(arg, key)
      if (found[key] === undefined && typeof value === 'string') found[key] = value
    }
  }
  return found
}
