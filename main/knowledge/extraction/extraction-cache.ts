import { mkdirSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import { fileKindOf } from '../../../common/file-kinds'
import { MAX_DOCUMENT_CHARS } from '../../../platform/document-worker'
import { writeFileAtomic } from '../../store/atomic-write'
import { slugOf } from '../base/identifiers'
import { RELATIVE_PATHS } from '../base/layout'
import { hasTitleLine } from '../base/markdown-sections'
import { cleanKnowledgeSourceContent, readTextFile } from '../base/source-text'
import { withWholeWords } from './broken-words'
import { MAX_TEXT_FILE_BYTES } from './extraction-limits'

const DEFAULT_MIN_USEFUL_TEXT_CHARS = 20
const PICTURED = ['pdf', 'document', 'presentation']
/** Leaves room for the fingerprint, and for what a temporary name adds. */
const MAX_SLUG_BYTES = 186

export interface ExtractionSource {
  root: string
  path: string
  /** Stands for the content, whatever the file is called. */
  fingerprint: string
  /** How long a text is at least that counts as one; without it, the kind of file decides. */
  minUsefulTextChars?: number
}

export interface ExtractedText {
  relativePath: string
  textChars: number
  isFromCloud: boolean
}

export type StoredText = ExtractedText | 'too-short' | 'too-large'

const endingOf = ({ fingerprint }: ExtractionSource, isFromCloud: boolean) =>
  `-${fingerprint}${isFromCloud ? '-cloud' : ''}.md`

const nameOf = (source: ExtractionSource, isFromCloud: boolean) =>
  slugOf(basename(source.path), 'knowledge-source', MAX_SLUG_BYTES) + endingOf(source, isFromCloud)

/** The text of a document may be a picture, with only a page number beside it. Of all others each word counts. */
function isUseful({ path, minUsefulTextChars }: ExtractionSource, markdown: string): boolean {
  const usual = PICTURED.includes(fileKindOf(path)?.family ?? '') ? DEFAULT_MIN_USEFUL_TEXT_CHARS : 1
  return markdown.trim().length >= (minUsefulTextChars ?? usual)
}

/** A document that came earlier under another name is not read again. A text file is: that costs nothing. */
export async function readCachedExtraction(
  source: ExtractionSource,
  underOtherNames: boolean,
): Promise<ExtractedText | undefined> {
  const folder = join(source.root, RELATIVE_PATHS.extracted)
  mkdirSync(folder, { recursive: true })
  const present = readdirSync(folder)
    .filter(name => name.endsWith(endingOf(source, false)) || name.endsWith(endingOf(source, true)))
    .sort()
  const own = [nameOf(source, false), nameOf(source, true)].filter(name => present.includes(name))
  for (const name of underOtherNames ? [...own, ...present] : own) {
    const markdown = readFileSync(join(folder, name), 'utf8')
    if (!isUseful(source, markdown)) continue
    const isFromCloud = name.endsWith(endingOf(source, true))
    if (own.includes(name)) return describe(source, markdown, isFromCloud)
    const retitled = markdown.replace(/^# .+$/m, () => `# ${basename(source.path)}`)
    return write(source, retitled, isFromCloud)
  }
  return undefined
}

export async function storeExtractedText(
  source: ExtractionSource,
  text: string,
  isFromCloud: boolean,
): Promise<StoredText> {
  const cleaned = withWholeWords(source.path, cleanKnowledgeSourceContent(text))
  if (cleaned.length > MAX_DOCUMENT_CHARS) return 'too-large'
  const needsTitle = !/^---[^\S\n]*\n/.test(cleaned) && !hasTitleLine(cleaned)
  const markdown = `${needsTitle ? `# ${basename(source.path)}\n\n` : ''}${cleaned}\n`
  return cleaned && isUseful(source, markdown) ? write(source, markdown, isFromCloud) : 'too-short'
}

export async function storeTextFile(source: ExtractionSource): Promise<StoredText> {
  if (statSync(source.path).size > MAX_TEXT_FILE_BYTES) return 'too-large'
  return storeExtractedText(source, readTextFile(source.path), false)
}

const describe = (source: ExtractionSource, markdown: string, isFromCloud: boolean): ExtractedText => ({
  relativePath: `${RELATIVE_PATHS.extracted}/${nameOf(source, isFromCloud)}`,
  textChars: markdown.length,
  isFromCloud,
})

async function write(source: ExtractionSource, markdown: string, isFromCloud: boolean): Promise<ExtractedText> {
  const extracted = describe(source, markdown, isFromCloud)
  await writeFileAtomic(join(source.root, extracted.relativePath), markdown)
  return extracted
}
