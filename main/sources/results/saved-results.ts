import { basename, relative } from 'node:path'
import { errorText } from '../../../common/error-text'
import { sha256 } from '../../../platform/sha256'
import { getManagedSessionContentStore, type SessionContentWrite } from '../../config/sessions/session-content-store'
import { createLogger } from '../../logging/debug-logger'
import type { Base64Binary } from './base64-binary'
import { formatBytes } from './binary-content'

export const log = createLogger('large-response')

const MAX_NAME_ATTEMPTS = 100

export type SavedBinary =
  | {
      type: 'file_download'
      path: string
      filename: string
      mimeType: string | undefined
      size: number
      sizeHuman: string
    }
  | { type: 'file_download_error'; error: string }

/** Stands in the linked JSON where the data was. */
export interface SavedAsset {
  path: string
  /** Leads from the session's folder to the file. */
  relativePath: string
  mimeType: string | null
  ext: string
  size: number
  sizeHuman: string
  sha256: string
  jsonPath: string
  source: string
}

/** Files the bytes among the session's downloads. A name that is taken gets a number before its extension. */
export function saveBinaryResponse(
  sessionPath: string,
  filename: string,
  bytes: Uint8Array,
  mimeType?: string,
): SavedBinary {
  for (let collisions = 0; collisions < MAX_NAME_ATTEMPTS; collisions++) {
    const name = collisions === 0 ? filename : numberedName(filename, collisions)
    try {
      const path = save(sessionPath, { kind: 'download', relativeFilePath: name, data: bytes, mimeType })
      const size = bytes.length
      return { type: 'file_download', path, filename: name, mimeType, size, sizeHuman: formatBytes(size) }
    } catch (error) {
      if (!isNameTaken(error)) return { type: 'file_download_error', error: `Failed to save file: ${errorText(error)}` }
    }
  }
  const error = `Failed to save file after ${MAX_NAME_ATTEMPTS} attempts - too many collisions`
  return { type: 'file_download_error', error }
}

/** The name comes from the content, so that a picture that turns up again is stored once. */
export function saveExtractedAsset(
  sessionPath: string,
  toolName: string,
  found: Base64Binary & { jsonPath: string },
): SavedAsset | undefined {
  const { buffer, mimeType, jsonPath, source } = found
  const ext = found.ext || '.bin'
  const digest = sha256(buffer)
  const relativeFilePath = `assets/${safeToolName(toolName || 'tool_result')}_${digest.slice(0, 16)}${ext}`
  const path = trySaving('extracted asset', () =>
    save(sessionPath, { kind: 'download', relativeFilePath, data: buffer, mimeType, replace: true }),
  )
  if (!path) return undefined
  return {
    path,
    relativePath: relative(sessionPath, path),
    mimeType: mimeType ?? null,
    ext,
    size: buffer.length,
    sizeHuman: formatBytes(buffer.length),
    sha256: digest,
    jsonPath,
    source,
  }
}

/** Keeps a text as it came, and writes any other value as readable JSON. Gives back the file's path. */
export function saveJsonArtifact(
  sessionPath: string,
  toolName: string,
  role: 'original' | 'linked',
  content: unknown,
): string | undefined {
  const relativeFilePath = `${timestamp(23)}_${safeToolName(toolName || 'tool_result')}_${role}.json`
  return trySaving('JSON artifact', () => {
    const data = typeof content === 'string' ? content : JSON.stringify(content, null, 2)
    return save(sessionPath, { kind: 'large_response', relativeFilePath, data, mimeType: 'application/json' })
  })
}

/** Gives back the file's path. */
export function saveLargeResponse(sessionPath: string, toolName: string, text: string): string | undefined {
  const relativeFilePath = `${timestamp(23)}_${toolName}_.txt`
  const path = trySaving('', () =>
    save(sessionPath, { kind: 'large_response', relativeFilePath, data: text, mimeType: 'text/plain' }),
  )
  if (path) log.debug(`Saved ${text.length} bytes to ${relative(sessionPath, path)}`)
  return path
}

/** The name of a tool's binary result, made when the result arrives. */
export const resultFileName = (toolName: string, extension: string): string =>
  `${safeToolName(toolName)}_${timestamp(19)}${extension}`

const timestamp = (length: 19 | 23): string => new Date().toISOString().replace(/[:.]/g, '-').slice(0, length)

const safeToolName = (toolName: string): string =>
  toolName
    .replace(/[/\\:*?"<>|\s]/g, '_')
    .replace(/_+/g, '_')
    .replace(/^_|_$/g, '')
    .slice(0, 200)

/** The last part of a session's folder is the session's id. */
const save = (sessionPath: string, file: Omit<SessionContentWrite, 'sessionId'>): string =>
  getManagedSessionContentStore().write({ sessionId: basename(sessionPath), ...file }).absolutePath

function trySaving(what: string, write: () => string): string | undefined {
  try {
    return write()
  } catch (error) {
    log.debug(`Failed to save${what && ` ${what}`}: ${errorText(error)}`)
    return undefined
  }
}

/** "report.pdf" becomes "report-1.pdf", and ".env" becomes ".env-1". */
function numberedName(filename: string, number: number): string {
  const dot = filename.lastIndexOf('.')
  return dot > 0 ? `${filename.slice(0, dot)}-${number}${filename.slice(dot)}` : `${filename}-${number}`
}

function isNameTaken(error: unknown): boolean {
  const isExistingFile = error instanceof Error && 'code' in error && error.code === 'EEXIST'
  return isExistingFile || errorText(error).includes('already exists')
}
