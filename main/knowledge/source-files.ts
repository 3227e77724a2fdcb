import { lstatSync } from 'node:fs'
import { join, posix } from 'node:path'
import type { KnowledgeFileEntry, KnowledgeSourceSummary } from '../../common/knowledge/records'
import { type ContentDigest, streamDigestOfFile } from '../store/file-assets/durable-files'
import { isIndexOrLog, isMissing, listFiles, RELATIVE_PATHS } from './base/layout'
import { fileTitleOf, newestFirst, readKnowledgeManifestSources } from './source-records'

/** The store of the authored documents registers these files itself. */
const AUTHORED_CONTENT = 'knowledge/authored/'

export interface KnowledgeFile {
  path: string
  size: number
  /** Also a copy that kept its time of writing has a new one of these. */
  changedAt: number
}

export interface LegacyGroup {
  summary: KnowledgeSourceSummary
  paths: string[]
}

/** All that lies in a knowledge base. Files that are being written, or go during the walk, are passed over. */
export function scanKnowledgeFiles(root: string) {
  const refuseLink = (path: string) => {
    throw new Error(`Knowledge content cannot contain a symbolic link: ${join(root, path)}`)
  }
  const files: KnowledgeFile[] = []
  const entries: KnowledgeFileEntry[] = []
  for (const path of listFiles(root, RELATIVE_PATHS.root, refuseLink)) {
    if (path.endsWith('.tmp') || path.startsWith(AUTHORED_CONTENT)) continue
    const stats = lstatSync(join(root, path), { throwIfNoEntry: false })
    if (!stats) continue
    const { size, ctimeMs, mtimeMs, mtime } = stats
    files.push({ path, size, changedAt: Math.max(ctimeMs, mtimeMs) })
    if (!isIndexOrLog(path)) entries.push({ path, name: posix.basename(path), size, updatedAt: mtime.toISOString() })
  }
  const below = (folder: string) => entries.filter(({ path }) => path.startsWith(`${folder}/`)).sort(newestFirst)
  const [rawFiles, wikiFiles] = [below(RELATIVE_PATHS.raw), below(RELATIVE_PATHS.wiki)]
  const { sources, coveredPaths } = readKnowledgeManifestSources(root)
  const legacyGroups = groupLegacyFiles([...rawFiles, ...wikiFiles].filter(({ path }) => !coveredPaths.has(path)))
  return { files, rawFiles, wikiFiles, sources, legacyGroups }
}

/** Files that no manifest names are listed by their titles, a raw file together with its summary. */
function groupLegacyFiles(files: readonly KnowledgeFileEntry[]): LegacyGroup[] {
  const groups = new Map<string, LegacyGroup>()
  for (const { path, name, size, updatedAt } of files) {
    const title = fileTitleOf(name)
      .replace(/^\d{4}-\d{2}-\d{2}-/, '')
      .replace(/[-_\s]*(summary|摘要)$/i, '')
      .trim()
    const id = `legacy:${title.toLowerCase() || path}`
    const { summary, paths }: LegacyGroup = groups.get(id) ?? {
      summary: {
        id,
        title: title || name,
        topic: '历史资料',
        sourceType: 'file',
        rawPath: '',
        wikiPath: '',
        size: 0,
        updatedAt,
      },
      paths: [],
    }
    summary[path.startsWith(RELATIVE_PATHS.raw) ? 'rawPath' : 'wikiPath'] ||= path
    summary.size += size
    if (updatedAt > summary.updatedAt) summary.updatedAt = updatedAt
    paths.push(path)
    groups.set(id, { summary, paths })
  }
  return [...groups.values()]
}

/** Questions are answered meanwhile. A file that has gone is left out. */
export async function digestKnowledgeFiles(root: string, paths: readonly string[]) {
  const digests: { path: string; digest: ContentDigest }[] = []
  for (const path of paths) {
    try {
      digests.push({ path, digest: await streamDigestOfFile(join(root, path)) })
    } catch (error) {
      if (!isMissing(error)) throw error
    }
  }
  return digests
}
