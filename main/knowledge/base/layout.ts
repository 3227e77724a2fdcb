import { type Dirent, existsSync, readdirSync, rmSync } from 'node:fs'
import { dirname, join, parse, relative, resolve, sep } from 'node:path'
import { uniqueStrings } from '../../../common/unique-strings'
import { isRealPathWithinDirectory } from '../../store/path-containment'

/** As they are stored and shown: from the managed root, with forward slashes. */
export const RELATIVE_PATHS = {
  root: 'knowledge',
  raw: 'knowledge/raw',
  rawRefs: 'knowledge/raw/refs',
  uploads: 'knowledge/raw/uploads',
  extracted: 'knowledge/raw/extracted',
  wiki: 'knowledge/wiki',
  summaries: 'knowledge/wiki/summaries',
  manifests: 'knowledge/manifests',
  index: 'knowledge/wiki/index.md',
  log: 'knowledge/wiki/log.md',
  manifest: 'knowledge/manifests/knowledge.json',
  searchIndex: 'knowledge/manifests/search-index.v2.json',
}

export type KnowledgePaths = Record<keyof typeof RELATIVE_PATHS, string>

export const knowledgePathsBelow = (root: string): KnowledgePaths =>
  Object.fromEntries(Object.entries(RELATIVE_PATHS).map(([name, path]) => [name, join(root, path)])) as KnowledgePaths

export const relativePathFrom = (root: string, path: string): string => relative(root, path).replaceAll(sep, '/')

export const isMissing = (error: unknown): boolean =>
  error instanceof Error && 'code' in error && error.code === 'ENOENT'

/** The regular files at any depth, sorted, as paths from the root. Links are not followed. */
export function listFiles(root: string, folder: string, onLink?: (path: string) => void): string[] {
  const files: string[] = []
  const visit = (current: string) => {
    for (const entry of entriesOf(join(root, current))) {
      const path = `${current}/${entry.name}`
      if (entry.isDirectory()) visit(path)
      else if (entry.isFile()) files.push(path)
      else if (entry.isSymbolicLink()) onLink?.(path)
    }
  }
  visit(folder)
  return files.sort()
}

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch (error) {
    if (isMissing(error)) return []
    throw error
  }
}

export const isIndexOrLog = (path: string): boolean => path === RELATIVE_PATHS.index || path === RELATIVE_PATHS.log

export const listWikiPages = (root: string): string[] =>
  listFiles(root, RELATIVE_PATHS.wiki).filter(path => path.endsWith('.md') && !isIndexOrLog(path))

export const pathInWiki = (path: string): string => path.replace(/^knowledge\/wiki\//, '')

/** The name itself, else the first free one with "-2", "-3" and so on before its extension. */
export function uniquePath(folder: string, fileName: string): string {
  const { name, ext } = parse(fileName)
  let path = join(folder, fileName)
  for (let number = 2; existsSync(path); number++) path = join(folder, `${name}-${number}${ext}`)
  return path
}

const isRawOrWiki = (path: string): boolean => /^knowledge\/(raw|wiki)\//.test(path)

/** Paths in manifests may come from a stranger's package. Only a raw file or a page is ever read or deleted by one. */
export function resolveKnowledgeOwnedFile(root: string, storedPath: string): string | undefined {
  const given = storedPath.trim().replaceAll('\\', '/')
  if (!isRawOrWiki(given) || given.includes('\0')) return undefined
  const path = resolve(root, given)
  const plain = relativePathFrom(root, path)
  return isRawOrWiki(plain) && !isIndexOrLog(plain) && isRealPathWithinDirectory(dirname(path), root) ? path : undefined
}

export interface DeletedFiles {
  removedPaths: string[]
  missingPaths: string[]
}

/** What is not owned stands in neither list. */
export function deleteKnowledgeOwnedFiles(root: string, paths: readonly (string | undefined)[]): DeletedFiles {
  const result: DeletedFiles = { removedPaths: [], missingPaths: [] }
  for (const storedPath of uniqueStrings(paths.filter(path => path !== undefined))) {
    const path = resolveKnowledgeOwnedFile(root, storedPath)
    if (!path) continue
    result[existsSync(path) ? 'removedPaths' : 'missingPaths'].push(storedPath)
    rmSync(path, { force: true })
  }
  return result
}
