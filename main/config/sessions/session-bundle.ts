import { mkdir, readdir, readFile, stat, writeFile } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'
import { z } from 'zod'
import type { SessionHeader, StoredMessage, TokenUsage } from '../../../common/sessions/session-types'
import { debug } from '../../logging/debug-logger'
import { isPathWithinDirectoryForCreation } from '../../store/path-containment'
import { pickSessionFields } from './session-fields'
import { getSessionPath } from './session-folders'
import { SESSION_ID_PATTERN } from './session-id'
import { loadSession } from './session-storage'

const MAX_BUNDLE_SIZE_BYTES = 100 * 1024 * 1024
const SKIPPED_FOLDER = 'tmp'

export interface BundleFile {
  /** Below the session's folder, with "/" on every platform. */
  relativePath: string
  contentBase64: string
  size: number
  root?: 'session'
}

/** A session with its messages and files as one JSON value, to be taken to another machine. */
export interface SessionBundle {
  version: 1
  session: {
    header: SessionHeader & { messageCount: number; tokenUsage: TokenUsage }
    messages: StoredMessage[]
  }
  files: BundleFile[]
  branchInfo?: { sdkSessionId?: string; sdkTurnId?: string; sdkCwd?: string }
}

/** Null for an unknown session and for one whose files are too large. Pending changes must be written before. */
export async function serializeSession(workspaceRootPath: string, sessionId: string): Promise<SessionBundle | null> {
  const session = loadSession(workspaceRootPath, sessionId)
  if (!session) {
    debug('[bundle] Session not found in SQLite:', sessionId)
    return null
  }
  const folder = getSessionPath(workspaceRootPath, sessionId)
  const found = await findFiles(folder)
  const total = found.reduce((sum, file) => sum + file.size, 0)
  if (total > MAX_BUNDLE_SIZE_BYTES) {
    debug(`[bundle] Session exceeds max bundle size: ${total} bytes > ${MAX_BUNDLE_SIZE_BYTES} bytes`)
    return null
  }
  const { messages, tokenUsage } = session
  return {
    version: 1,
    session: { header: { ...pickSessionFields(session), messageCount: messages.length, tokenUsage }, messages },
    files: await readFiles(folder, found),
  }
}

interface FoundFile {
  path: string
  size: number
}

/** Sizes come first, so that a session that is too large costs no reading. Hidden entries and links stay out. */
async function findFiles(folder: string): Promise<FoundFile[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return []
    throw error
  })
  const files: FoundFile[] = []
  for (const entry of entries) {
    const path = join(folder, entry.name)
    if (entry.name.startsWith('.')) continue
    if (entry.isDirectory() && entry.name !== SKIPPED_FOLDER) files.push(...(await findFiles(path)))
    // What cannot be measured cannot be read either, which is where it is reported.
    if (entry.isFile()) files.push({ path, size: (await stat(path).catch(() => undefined))?.size ?? 0 })
  }
  return files
}

async function readFiles(folder: string, found: readonly FoundFile[]): Promise<BundleFile[]> {
  const files: BundleFile[] = []
  for (const { path } of found) {
    try {
      const content = await readFile(path)
      files.push({
        relativePath: relative(folder, path).replaceAll(sep, '/'),
        contentBase64: content.toString('base64'),
        size: content.length,
        root: 'session',
      })
    } catch (error) {
      debug(`[bundle-files] Failed to read file ${path}:`, error)
    }
  }
  return files.sort((a, b) => a.relativePath.localeCompare(b.relativePath))
}

const bundleSchema = z.object({
  version: z.literal(1),
  session: z.object({
    // The id names the folder that the files go to.
    header: z.object({ id: z.string().regex(SESSION_ID_PATTERN), createdAt: z.number() }),
    messages: z.array(z.unknown()),
  }),
  files: z.array(z.object({})),
})

/** Whether a value from outside has the shape of a bundle. `restoreFiles` checks the files one by one. */
export const validateBundle = (value: unknown): value is SessionBundle => bundleSchema.safeParse(value).success

/** Writes a bundle's files below the folder and stops at the first one that is not acceptable. */
export async function restoreFiles(targetFolder: string, files: readonly BundleFile[]): Promise<void> {
  await mkdir(targetFolder, { recursive: true })
  for (const file of files) {
    const problem = validateBundleFile(file)
    if (problem) throw new Error(`Invalid bundle file: ${problem}`)
    const path = join(targetFolder, ...file.relativePath.split('/'))
    if (!isPathWithinDirectoryForCreation(path, targetFolder)) {
      throw new Error(`Path escapes target directory: ${file.relativePath}`)
    }
    await mkdir(dirname(path), { recursive: true })
    await writeFile(path, Buffer.from(file.contentBase64, 'base64'))
  }
}

/** The first problem of a file entry, or null. */
export function validateBundleFile(file: Partial<Record<keyof BundleFile, unknown>>): string | null {
  const { relativePath: path, contentBase64: content, size } = file
  if (!path || typeof path !== 'string') return 'Missing or invalid relativePath'
  if (path.includes('..')) return `Path traversal detected: ${path}`
  if (/^[/\\]/.test(path)) return `Absolute path not allowed: ${path}`
  if (path.includes('\\')) return `Backslash path separator not allowed: ${path}`
  if (path.includes('//')) return `Invalid path (double slash): ${path}`
  if (typeof content !== 'string') return `Invalid contentBase64 for ${path}`
  if (typeof size !== 'number' || !(size >= 0)) return `Invalid size for ${path}`
  if (/[^A-Za-z0-9+/=]/.test(content)) return `Invalid base64 encoding for ${path}`
  const length = Buffer.byteLength(content, 'base64')
  return length === size ? null : `Size mismatch for ${path}: declared ${size}, actual ${length}`
}
