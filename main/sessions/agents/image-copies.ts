/*
 * Turns an image file into a resized copy in the session's data folder, for a model with a size
 * limit. Whatever goes wrong in reading, resizing or writing ends as null, so a caller has only
 * that one case to handle.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { getSessionDataPath } from '../../config/sessions/session-folders'
import { resizeImageForAPI } from '../../desktop/images'
import { readJudgedFile } from '../../store/path-containment'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'

/** Makes a copy of a judged image that the model can take, and gives its path. Null when that fails. */
export async function copyImageForModel(
  { id, workspace }: ManagedSession,
  imagePath: string,
  maxSizeBytes: number,
): Promise<string | null> {
  try {
    const original = await readJudgedFile(imagePath)
    const isPhoto = /\.jpe?g$/i.test(imagePath)
    const copy = await resizeImageForAPI(original, { maxSizeBytes, isPhoto })
    if (!copy) return null
    const { buffer, width, height, format } = copy
    const folder = join(getSessionDataPath(workspace.rootPath, id), 'tmp')
    await mkdir(folder, { recursive: true })
    // A new UUID for each copy keeps two reads of one image from overwriting each other. Any
    // format but 'jpeg' gets the png ending.
    const copyPath = join(folder, `resized-${randomUUID()}.${format === 'jpeg' ? 'jpg' : 'png'}`)
    await writeFile(copyPath, buffer)
    sessionLog.info(`Image resized for Read: ${mebibytes(original)}MB → ${mebibytes(buffer)}MB (→ ${width}×${height})`)
    return copyPath
  } catch (error) {
    sessionLog.error('Image resize failed:', error)
    return null
  }
}

/**
 * Counts in units of 1024² bytes with one decimal, so 1,572,864 bytes give "1.5".
 */
const mebibytes = ({ length }: Uint8Array): string => (length / 1024 ** 2).toFixed(1)
