import { mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { errorText } from '../../../common/error-text'
import { debugLog } from './interceptor-log'

export { debugLog }

// What the model says about its tool calls lies in a small file of the session's folder, where it outlives the turn.
// Both sides use this module, so it must do without database, desktop shell and configuration, and
// without the schema library, for which every start of the agent program would have to wait.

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
