import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { errorText } from '../../../common/error-text'
import { debugLog } from './interceptor-log'

export { debugLog }

// The agent program alone sees the provider's replies. It tells the main process about them in two small files of the
// session's folder. Both sides use this module, so it must do without database, desktop shell and configuration, and
// without the schema library, for which every start of the agent program would have to wait.

const MAX_ERROR_AGE_MS = 5 * 60_000

/** The API's reply that ended the agent program's last call. */
export interface CapturedApiError {
  status: number
  statusText?: string
  message: string
  /** Milliseconds since the epoch. */
  timestamp: number
}

/** What the model said about one of its tool calls. */
export interface ToolMetadata {
  /** What the call is for. */
  intent?: string
  /** A short label for the call. */
  displayName?: string
}

/** Tool-use id to metadata. */
export type ToolMetadataRecords = Record<string, ToolMetadata>

/**
 * The folder of the session that this process works for. Only agent programs have one;
 * the main process serves many sessions and names the folder in each call.
 */
export const ownSessionFolder = (): string | undefined => process.env.DRELLIS_SESSION_DIR?.trim() || undefined

/** Without a session the configuration folder holds the file, as for tests of a connection. */
function errorFile(sessionFolder = ownSessionFolder()): string | undefined {
  const folder = sessionFolder ?? process.env.DRELLIS_CONFIG_DIR?.trim()
  return folder ? join(folder, 'api-error.json') : undefined
}

export function writeCapturedApiError(error: CapturedApiError, sessionFolder?: string): void {
  const file = errorFile(sessionFolder)
  if (!file) return
  try {
    replaceFile(file, error)
  } catch (failure) {
    debugLog(`[writeCapturedApiError] Failed for file=${file}: ${errorText(failure)}`)
  }
}

/** Takes the captured error: a second reader finds none. An old one is dropped. */
export function getLastApiError(sessionFolder?: string): CapturedApiError | undefined {
  const error = takeCapturedError(errorFile(sessionFolder))
  if (!error) return undefined
  const age = Date.now() - error.timestamp
  if (age >= MAX_ERROR_AGE_MS) {
    debugLog(`[getLastApiError] Error too old (${age}ms > ${MAX_ERROR_AGE_MS}ms)`)
    return undefined
  }
  debugLog(`[getLastApiError] Found error (age ${age}ms): ${error.status}`)
  return error
}

function takeCapturedError(file: string | undefined): CapturedApiError | undefined {
  if (!file || !existsSync(file)) return undefined
  try {
    const error = parseCapturedError(readFileSync(file, 'utf8'))
    removeFile(file)
    return error
  } catch {
    return undefined
  }
}

function parseCapturedError(json: string): CapturedApiError {
  const { status, statusText, message, timestamp } = JSON.parse(json)
  if (!Number.isInteger(status) || typeof message !== 'string') throw new Error('This is no API error')
  return { status, statusText: textOrNothing(statusText), message, timestamp: Number(timestamp) || 0 }
}

function removeFile(file: string): void {
  try {
    rmSync(file)
    debugLog('[getStoredError] Popped error file')
  } catch (error) {
    debugLog(`[getStoredError] Error file stays: ${errorText(error)}`)
  }
}

const metadataFile = (folder: string): string => join(folder, 'tool-metadata.json')

/** Empty when the file is missing or damaged. */
export function readMetadataFileFromDir(folder: string): ToolMetadataRecords {
  try {
    const records: Record<string, ToolMetadata | null> = JSON.parse(readFileSync(metadataFile(folder), 'utf8'))
    return Object.fromEntries(
      Object.entries(records).map(([toolUseId, record]) => [
        toolUseId,
        { ...record, intent: textOrNothing(record?.intent), displayName: textOrNothing(record?.displayName) },
      ]),
    )
  } catch (error) {
    debugLog(`[toolMetadataStore.read] Failed for dir=${folder}: ${errorText(error)}`)
    return {}
  }
}

/** Changes with every change of the metadata file. */
export function metadataFileState(folder: string): string {
  try {
    const { mtimeMs, size } = statSync(metadataFile(folder))
    return `${mtimeMs} ${size}`
  } catch {
    return 'missing'
  }
}

const MERGE_ATTEMPTS = 2

/** Changes the session's metadata file on top of what other processes have written. Without a session it does nothing. */
export function mergeAndWriteMetadata(
  update: (records: ToolMetadataRecords) => void,
  sessionFolder = ownSessionFolder(),
): void {
  if (!sessionFolder) return
  for (let attempt = 1; attempt <= MERGE_ATTEMPTS; attempt += 1) {
    try {
      const records = readMetadataFileFromDir(sessionFolder)
      update(records)
      replaceFile(metadataFile(sessionFolder), records)
      return
    } catch (error) {
      debugLog(`[toolMetadataStore.merge] Attempt ${attempt}/${MERGE_ATTEMPTS} failed: ${errorText(error)}`)
    }
  }
}

/** Readers see the old content or the new, never a part. */
function replaceFile(file: string, content: unknown): void {
  mkdirSync(dirname(file), { recursive: true })
  const temporaryFile = `${file}.${process.pid}.tmp`
  writeFileSync(temporaryFile, JSON.stringify(content), { mode: 0o600 })
  renameSync(temporaryFile, file)
}

const textOrNothing = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined)
