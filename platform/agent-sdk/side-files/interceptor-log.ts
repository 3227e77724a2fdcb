/*
 * Appends time-stamped lines to `logs/interceptor.log` in the configuration folder. Each call
 * checks the environment and the arguments first and writes only when debugging is on in an
 * unpackaged program. The first call that gets through also prepares the folder and sets an old
 * log aside.
 */
import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { logTime } from '../../../common/log-time'

const MAX_LOG_AGE_MS = 24 * 60 * 60_000

let hasPreparedLog = false

/** A developer's log of the agent program's network traffic and of the files it shares. Installed programs write none. */
export function debugLog(...values: unknown[]): void {
  const configFolder = process.env.DRELLIS_CONFIG_DIR?.trim()
  if (!configFolder || !isLogging()) return
  const logFile = join(configFolder, 'logs', 'interceptor.log')
  try {
    if (!hasPreparedLog) prepareLog(join(configFolder, 'logs'), logFile)
    appendFileSync(logFile, `${logTime()} [interceptor] ${values.map(textOf).join(' ')}\n`)
  } catch {
    // The log is a help for developers; its failures concern nobody.
  }
}

function isLogging(): boolean {
  const isPackaged = process.env.DRELLIS_IS_PACKAGED === '1' || process.argv.some(value => value.includes('app.asar'))
  return !isPackaged && (process.argv.includes('--debug') || process.env.DRELLIS_DEBUG === '1')
}

function prepareLog(folder: string, logFile: string): void {
  // Set before the work, so a preparation that fails is not tried again in this process.
  hasPreparedLog = true
  mkdirSync(folder, { recursive: true })
  const lastChange = statSync(logFile, { throwIfNoEntry: false })?.mtimeMs
  // A log last written 25 hours ago becomes `.prev`, replacing an earlier one; after 23 hours it
  // is continued.
  if (lastChange !== undefined && Date.now() - lastChange > MAX_LOG_AGE_MS) renameSync(logFile, `${logFile}.prev`)
}

function textOf(value: unknown): string {
  if (typeof value !== 'object' || value === null) return String(value)
  try {
    return JSON.stringify(value)
  } catch (error) {
    // `JSON.stringify` throws on a cycle, so the keys stand in for the content.
    return `[CYCLIC STRUCTURE, keys: ${Object.keys(value).join(', ')}] (error: ${error})`
  }
}
