import { existsSync } from 'node:fs'
import { mkdir, readFile } from 'node:fs/promises'
import { dirname, join, posix } from 'node:path'
import type { KnowledgeLabelling } from '../../common/knowledge/records'
import { chineseOrder } from '../digital-humans/skill-assets'
import { fromPublishedMarkdown } from '../knowledge/authored-markdown'
import type { KnowledgeIngestInput } from '../knowledge/base/ingest'
import { isIndexOrLog, RELATIVE_PATHS } from '../knowledge/base/layout'
import { hashKnowledgeImportFile } from '../knowledge/import-steps'
import { callKnowledgeThread, inKnowledgeLine } from '../knowledge/knowledge-base'
import { readKnowledgeManifestRecord, toKnowledgeSourceSummary } from '../knowledge/source-records'
import type { PackagedDocument } from '../partners/knowledge/authored-documents'
import { writeFileAtomic } from '../store/atomic-write'
import { byRelativePath, copyWithFolders, type ListedFile, toRelativeFileList } from './folders'
import { isKnowledgeManifest, readPortableKnowledge, readPortableManifest } from './knowledge-paths'
import { slugify } from './naming'
import { parseNamedJson } from './package-reader'
import { takeOverDocuments } from './packaged-documents'
import { templateSlugOf } from './role-install'
import { toRecord } from './role-profile'
import type { RoleSurroundings } from './surroundings'
import type { LoadedTemplate } from './template-loader'

const COMPILED_FOLDERS = ['raw', 'wiki', 'manifests']
const DOCUMENT_LIST = 'knowledge/manifests/digital-human.json'

/** The documents of a template that the knowledge base can't take. They are only kept. */
export const officialFolder = (contentFolder: string): string => join(contentFolder, 'knowledge/official')

interface ImportedKnowledge {
  /** The paths of what was copied. */
  compiled: string[]
  /** To be imported like the user's own files. */
  unread: (KnowledgeLabelling & { sourcePath: string })[]
  /** For the partner's library, which also makes them searchable. */
  written: PackagedDocument[]
}

/** Brings a template's knowledge into the partner's, and answers the names of documents that can only be kept. */
export async function importKnowledge(
  { partners, knowledge }: RoleSurroundings,
  wkpCode: string,
  template: LoadedTemplate,
): Promise<{ compiled: string[]; kept: string[] }> {
  const contentFolder = partners.getWorkspacePath(wkpCode)
  const { compiled, written, unread } = await inKnowledgeLine(contentFolder, root =>
    importCompiledKnowledgeFiles(root, template),
  )
  await knowledge.takeOverKnowledgeDocuments(wkpCode, written)
  const options = { topic: template.manifest.name, background: true }
  for (const { sourcePath, ...labelling } of unread) {
    await knowledge.importKnowledgeFiles(wkpCode, [sourcePath], { ...options, ...labelling })
  }
  const documents = template.knowledgeFiles
  const paths = documents.map(({ sourcePath }) => sourcePath)
  const { failed } = await knowledge.importKnowledgeFiles(wkpCode, paths, options)
  const kept = documents.filter(document => failed.some(({ sourcePath }) => sourcePath === document.sourcePath))
  await keepDocuments(contentFolder, kept, template)
  return { compiled, kept: kept.map(({ relativePath }) => relativePath) }
}

const keepDocuments = (contentFolder: string, documents: readonly ListedFile[], template: LoadedTemplate) =>
  inKnowledgeLine(contentFolder, async root => {
    for (const { sourcePath, relativePath } of documents) {
      await copyWithFolders(sourcePath, join(officialFolder(root), relativePath))
    }
    const names = documents.map(({ relativePath }) => relativePath)
    await writeKnowledgeManifest(root, names, template)
  })

async function writeKnowledgeManifest(root: string, documents: string[], { roleProfile }: LoadedTemplate) {
  const path = join(root, DOCUMENT_LIST)
  const earlier = existsSync(path) ? toRecord(parseNamedJson(DOCUMENT_LIST, await readFile(path, 'utf8'))) : {}
  const manifest = {
    ...earlier,
    schemaVersion: 1,
    kind: 'digital-human.knowledge',
    requiredResources: roleProfile.knowledge?.requiredResources ?? [],
    sources: roleProfile.toolScope?.sources ?? [],
    official: documents.map(document => ({
      id: `official/${document}`,
      title: posix.parse(document).name,
      path: `knowledge/official/${document}`,
      version: roleProfile.version,
    })),
    local: Array.isArray(earlier.local) ? earlier.local : [],
    updatedAt: new Date().toISOString(),
  }
  await writeWithFolders(path, JSON.stringify(manifest, null, 2))
}

async function importCompiledKnowledgeFiles(root: string, template: LoadedTemplate): Promise<ImportedKnowledge> {
  const slug = templateSlugOf(template.templateRef)
  // An exported knowledge base brings its own indexes, which would be listed like documents and outlive them.
  const isExported = template.compiledKnowledgeFiles.some(isKnowledgeManifest)
  const packaged = template.compiledKnowledgeFiles.flatMap(file => {
    const path = pathInKnowledge(file)
    if (isExported && (isIndexOrLog(path) || path === RELATIVE_PATHS.searchIndex)) return []
    const [folder = '', ...rest] = file.relativePath.split('/')
    if (!COMPILED_FOLDERS.includes(folder) || rest.length === 0) return []
    return { ...file, path, target: ['knowledge', folder, 'templates', slug, ...rest].join('/') }
  })
  await removeDroppedDocuments(root, template, new Set(packaged.map(({ target }) => target)))
  if (packaged.length === 0) return { compiled: [], written: [], unread: [] }
  const manifestFile = packaged.find(({ path }) => path === RELATIVE_PATHS.manifest)
  const { documents, written, unread, named, leftOut, manifest } = takeOverDocuments(
    (manifestFile && (await readPortableManifest(manifestFile))) ?? {},
    new Map(packaged.map(({ path, target }) => [path, target])),
  )
  const readable = packaged.filter(({ path }) => !leftOut.has(path))
  const texts = readable.filter(
    ({ path, relativePath }) => !named.has(path) && /^raw\/.*\.(?:md|txt)$/i.test(relativePath),
  )
  // In the export of a hired partner, the other raw files are the copies that were made of these.
  const originals = texts.filter(({ relativePath }) => relativePath.startsWith('raw/templates/'))
  for (const { target } of originals.length > 0 ? originals : texts) {
    documents.push({ sourcePath: target, title: posix.parse(target).name })
  }
  const unknown = await withoutKnownDocuments(root, documents, new Map(packaged.map(file => [file.target, file])))
  const needed = new Set(unknown.flatMap(filesOf))
  const known = new Set(documents.flatMap(filesOf).filter(path => !needed.has(path)))
  const files = readable.filter(({ target }) => !known.has(target))
  for (const file of files) {
    const target = join(root, file.target)
    if (file === manifestFile) await writeWithFolders(target, `${JSON.stringify(manifest, null, 2)}\n`)
    else if (isKnowledgeManifest(file)) await writeWithFolders(target, await readPortableKnowledge(file))
    else await copyWithFolders(file.sourcePath, target)
  }
  for (const document of unknown) {
    await callKnowledgeThread('ingestKnowledgeSource', root, { ...document, topic: template.manifest.name })
  }
  await callKnowledgeThread('repairKnowledgeBase', root)
  const sourcePaths = new Map(packaged.map(({ path, sourcePath }) => [path, sourcePath]))
  const readWritten = async ({ wikiPath, ...document }: (typeof written)[number]): Promise<PackagedDocument> => {
    const page = await readFile(sourcePaths.get(wikiPath) ?? '', 'utf8')
    return { ...document, contentMarkdown: fromPublishedMarkdown(document.title, page) }
  }
  return {
    compiled: files.map(({ target }) => target).sort(chineseOrder.compare),
    written: await Promise.all(written.map(readWritten)),
    unread: unread.map(({ path, ...labelling }) => ({ sourcePath: sourcePaths.get(path) ?? '', ...labelling })),
  }
}

/** What the maker of a package has taken out of it since. Old prices would be found beside the new ones. */
async function removeDroppedDocuments(root: string, { templateRef }: LoadedTemplate, targets: ReadonlySet<string>) {
  // An id without Latin letters leads to the folder of all of these.
  if (!slugify(templateRef.id, '')) return
  const folder = `${RELATIVE_PATHS.raw}/templates/${templateSlugOf(templateRef)}/`
  const file = readKnowledgeManifestRecord(root)
  for (const [index, record] of file.sources.entries()) {
    const { originalSourcePath, sourcePath } = toKnowledgeSourceSummary(record, index, file)
    const path = originalSourcePath || sourcePath
    if (path?.startsWith(folder) && !targets.has(path)) await callKnowledgeThread('deleteKnowledgeSource', root, path)
  }
}

const filesOf = ({ sourcePath, originalSourcePath, extractedPath }: KnowledgeIngestInput) => [
  sourcePath,
  originalSourcePath,
  extractedPath,
]

/**
 * Leaves out what the partner has already from its user or another package, and what stands in the package twice. The
 * others get the hash by which they are known from then on; a stranger's record of it is not believed.
 */
async function withoutKnownDocuments(
  root: string,
  documents: readonly KnowledgeIngestInput[],
  packaged: ReadonlyMap<string, ListedFile>,
): Promise<KnowledgeIngestInput[]> {
  const unknown = new Map<string, KnowledgeIngestInput>()
  for (const document of documents) {
    const target = document.originalSourcePath ?? document.sourcePath ?? ''
    const original = packaged.get(target)
    if (!original) continue
    const originalFileHash = await hashKnowledgeImportFile(original.sourcePath)
    const earlier = join(root, target)
    // Of an earlier state of the package, whose old prices would be found beside the new ones.
    if (existsSync(earlier) && (await hashKnowledgeImportFile(earlier)) !== originalFileHash) {
      await callKnowledgeThread('deleteKnowledgeSource', root, target)
    }
    const known = await callKnowledgeThread('findReusableKnowledgeSourceByOriginalFileHash', root, originalFileHash)
    // The package's own is read anew. Of a reference the partner can't read the text.
    const hasText = known?.sourceType === 'file' && known.extractionStatus !== 'failed'
    const isKnown = hasText && known.sourcePath !== document.sourcePath
    if (!isKnown && !unknown.has(originalFileHash)) unknown.set(originalFileHash, { ...document, originalFileHash })
  }
  return [...unknown.values()]
}

const pathInKnowledge = ({ relativePath }: ListedFile): string => `knowledge/${relativePath}`

const isGeneratedPage = (file: ListedFile): boolean => isIndexOrLog(pathInKnowledge(file))

async function writeWithFolders(path: string, content: string | Buffer): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  await writeFileAtomic(path, content)
}

/** The files of a partner's knowledge base, or none when it holds no knowledge. Called inside the knowledge line. */
export async function listCompiledKnowledgeFiles(root: string): Promise<ListedFile[]> {
  const files: ListedFile[] = []
  for (const folder of COMPILED_FOLDERS) {
    for (const { sourcePath, relativePath } of await toRelativeFileList(join(root, 'knowledge', folder))) {
      const file = { sourcePath, relativePath: `${folder}/${relativePath}` }
      // The search index is written at any time, beside its file. The log still names documents that were deleted.
      if (!relativePath.endsWith('.tmp') && pathInKnowledge(file) !== RELATIVE_PATHS.log) files.push(file)
    }
  }
  const hasContent = files.some(file => !file.relativePath.startsWith('manifests/') && !isGeneratedPage(file))
  return hasContent || readKnowledgeManifestRecord(root).sources.length > 0 ? files.sort(byRelativePath) : []
}
