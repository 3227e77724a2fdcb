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
  const content = await readFile(file.sourcePath)
  if (isKnowledgeManifest(file)) return withPortableRecords(content)
  return /^raw\/.*\.md$/.test(file.relativePath) ? withPortableHead(content) : content
}

function withPortableRecords(content: Buffer): Buffer {
  let manifest: unknown
  try {
    manifest = safeJsonParse(content.toString())
  } catch {
    // The knowledge base finds no source in it either.
    return content
  }
  if (!isRecord(manifest)) return content
  for (const record of [manifest.sources, manifest.pages].flat().filter(isRecord)) {
    for (const field of PATH_FIELDS) if (field in record && !isOwnPath(record[field])) record[field] = ''
  }
  return Buffer.from(`${JSON.stringify(manifest, null, 2)}\n`)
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
