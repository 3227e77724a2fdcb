import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { strangersText } from '../../../common/strangers-text'
import { debug } from '../../logging/debug-logger'

const MAX_CONTEXT_FILES = 30
const EXCLUDED_DIRECTORIES = new Set([
  'node_modules',
  '.git',
  'dist',
  'build',
  '.next',
  'coverage',
  'vendor',
  '.cache',
  '.turbo',
  'out',
  '.output',
])
const CONTEXT_FILE_CACHE_TTL = 5 * 60_000
/** A turn waits for the search. Somebody who works in their home folder must not notice it. */
const SEARCH_TIME_LIMIT = 1500
const FOLDERS_AT_ONCE = 32

const cache = new Map<string, { files: string[]; ts: number }>()

/** For a session that is given another working directory. */
export const invalidateContextFileCache = (directory: string): boolean => cache.delete(directory)

export async function getProjectContextFilesPrompt(workingDirectory?: string): Promise<string> {
  const files = workingDirectory ? await findAllProjectContextFiles(workingDirectory) : []
  if (files.length === 0) return ''
  return [
    `<project_context_files working_directory="${workingDirectory}">`,
    ...files.map(file => `- ${strangersText(file)}${file.includes('/') ? '' : ' (root)'}`),
    '</project_context_files>',
  ].join('\n')
}

/** The files in which projects explain themselves to agents, the shallowest first. */
export async function findAllProjectContextFiles(directory: string): Promise<string[]> {
  const known = cache.get(directory)
  if (known && Date.now() - known.ts < CONTEXT_FILE_CACHE_TTL) {
    debug(`[findAllProjectContextFiles] Cache hit for ${directory} (${known.files.length} files)`)
    return known.files
  }
  try {
    const found = await searchLevelByLevel(directory)
    const files = found.slice(0, MAX_CONTEXT_FILES)
    if (found.length > 0) {
      debug(`[findAllProjectContextFiles] Found ${found.length} files, returning ${files.length}`)
    }
    cache.set(directory, { files, ts: Date.now() })
    return files
  } catch (error) {
    debug('[findAllProjectContextFiles] Error searching directory:', error)
    return []
  }
}

/** Deeper folders are only read while files are still wanted. */
async function searchLevelByLevel(root: string): Promise<string[]> {
  const deadline = Date.now() + SEARCH_TIME_LIMIT
  const found: string[] = []
  let folders = ['']
  while (folders.length > 0 && found.length < MAX_CONTEXT_FILES) {
    const files: string[] = []
    const nextFolders: string[] = []
    for (let start = 0; start < folders.length && Date.now() < deadline; start += FOLDERS_AT_ONCE) {
      const some = folders.slice(start, start + FOLDERS_AT_ONCE)
      const listings = await Promise.all(some.map(folder => list(root, folder)))
      for (const { path, entry } of listings.flat()) {
        // A link is no directory here, so the search never leaves the tree.
        if (entry.isDirectory()) {
          if (!entry.name.startsWith('.') && !EXCLUDED_DIRECTORIES.has(entry.name)) nextFolders.push(path)
        } else if (/^(agents|claude)\.md$/i.test(entry.name)) files.push(path)
      }
    }
    found.push(...files.sort((a, b) => a.localeCompare(b)))
    folders = Date.now() < deadline ? nextFolders : []
  }
  return found
}

async function list(root: string, folder: string): Promise<{ path: string; entry: Dirent }[]> {
  const entries = await readdir(join(root, folder), { withFileTypes: true }).catch((error: unknown) => {
    // Folders of other users are passed over, a missing working directory is a failure.
    if (folder === '') throw error
    return []
  })
  return entries.map(entry => ({ path: folder ? `${folder}/${entry.name}` : entry.name, entry }))
}
