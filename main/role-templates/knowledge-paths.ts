import { readFile } from 'node:fs/promises'
import { isRecord } from '../../common/is-record'
import { safeJsonParse } from '../config/json-text'
import type { ListedFile } from './folders'
import { isSafeRelativePath } from './naming'

// The files of a knowledge base name other files, which it reads and deletes on their word. In a package, whether it
// comes or goes, they name only files of that knowledge.

const PATH_FIELDS = ['sourcePath', 'originalSourcePath', 'extractedPath', 'rawPath', 'wikiPath', 'path']
const PATH_LINE = /^(external_path|workspace_path|source_path): "(.*)"(?=\r?$)/gm
/** Front matter ends before this. */
const HEAD_BYTES = 64 * 1024

const isOwnPath = (path: unknown): boolean =>
  typeof path === 'string' && /^knowledge\/(?:raw|wiki)\//.test(path) && isSafeRelativePath(path.trim())

export const isKnowledgeManifest = ({ relativePath }: ListedFile): boolean =>
  /^manifests\/(?:.*\/)?knowledge\.json$/i.test(relativePath)

/** The content of a knowledge file, without the paths that lead out of the knowledge. */
export async function readPortableKnowledge(file: ListedFile): Promise<Buffer> {
  const manifest = isKnowledgeManifest(file) && (await readPortableManifest(file))
  if (manifest) return Buffer.from(`${JSON.stringify(manifest, null, 2)}\n`)
  const content = await readFile(file.sourcePath)
  return /^raw\/.*\.md$/.test(file.relativePath) ? withPortableHead(content) : content
}

/** Nothing for a damaged one, in which the knowledge base finds no source either. */
export async function readPortableManifest(file: ListedFile): Promise<Record<string, unknown> | undefined> {
  const text = await readFile(file.sourcePath, 'utf8')
  let manifest: unknown
  try {
    manifest = safeJsonParse(text)
  } catch {
    return undefined
  }
  if (!isRecord(manifest)) return undefined
  for (const record of [manifest.sources, manifest.pages].flat().filter(isRecord)) {
    for (const field of PATH_FIELDS) if (field in record && !isOwnPath(record[field])) record[field] = ''
  }
  return manifest
}

function withPortableHead(content: Buffer): Buffer {
  if (content.toString('latin1', 0, 3) !== '---') return content
  const end = content.subarray(0, HEAD_BYTES).indexOf('\n---')
  if (end < 0) return content
  // As Latin-1 every byte stays what it is.
  const head = content
    .toString('latin1', 0, end)
    .replace(PATH_LINE, (line, key: string, path: string) => (isOwnPath(path) ? line : `${key}: ""`))
  return Buffer.concat([Buffer.from(head, 'latin1'), content.subarray(end)])
}
