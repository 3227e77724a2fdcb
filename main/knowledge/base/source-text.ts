import { readFileSync, statSync } from 'node:fs'
import { extname } from 'node:path'
import { endingsOf, fileEnding } from '../../../common/file-kinds'
import { textEncodingOf } from '../../../platform/text-encoding'
import { readJudgedFileSync } from '../../store/path-containment'
import { withWholeWords } from '../extraction/broken-words'
import { MAX_TEXT_FILE_BYTES, TOO_LARGE } from '../extraction/extraction-limits'
import { decodeForReaders } from '../file-resources/text-decoding'

const MAX_TEXT_SOURCE_BYTES = 1_000_000
/** Of files that are taken in as they lie. An import reads more kinds, and keeps their text as Markdown. */
const TEXT_ENDINGS = endingsOf(({ reading }) => reading === 'text', 'conf env htm ini toml')

export type KnowledgeSourceReading = { kind: 'text'; content: string } | { kind: 'ref'; reason: string }

/** Why a file can only be registered. Extracted text has been measured in characters already. */
export function reasonForReference(path: string, size: number, isExtracted: boolean): string | undefined {
  if (!TEXT_ENDINGS.includes(fileEnding(path))) {
    return `暂不支持自动提取该文件类型（${extname(path).toLowerCase() || '无扩展名'}），已作为资料引用登记`
  }
  return size > (isExtracted ? MAX_TEXT_FILE_BYTES : MAX_TEXT_SOURCE_BYTES) ? TOO_LARGE : undefined
}

/** Reads where the path led when it was judged. */
export function readSource(path: string, realPath: string, isExtracted: boolean): KnowledgeSourceReading {
  const stats = statSync(realPath)
  if (!stats.isFile()) throw new Error(`Source is not a file: ${path}`)
  const reason = reasonForReference(path, stats.size, isExtracted)
  if (reason) return { kind: 'ref', reason }
  const content = cleanKnowledgeSourceContent(decodeText(path, readJudgedFileSync(realPath)))
  return { kind: 'text', content: isExtracted ? content : withWholeWords(path, content) }
}

export const readTextFile = (path: string): string => decodeText(path, readFileSync(path))

function decodeText(path: string, bytes: Buffer): string {
  if (!textEncodingOf(bytes)) throw new Error(`The encoding of ${path} is not known.`)
  return decodeForReaders(bytes)
}

export const cleanKnowledgeSourceContent = (text: string): string =>
  text
    .replace(/^\uFEFF/, '')
    .replace(/\r\n?/g, '\n')
    .replace(/[^\t\n -~\x80-\uffff]/g, '')
    // Without the look back, each blank of a long run would be tried as its beginning.
    .replace(/(?<![ \t])[ \t]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()

const SAFE_REASONS: readonly [RegExp, string][] = [
  [/Unsupported binary extension/i, '暂不支持自动提取该文件类型，已作为资料引用登记'],
  [/Text source is larger/i, TOO_LARGE],
  [/markitdown|pdf-text|ref-only|parser|sdk|claude code/i, '文件正文提取未成功，请确认文件未加密或损坏后重试'],
]

export const userSafeKnowledgeReason = (reason = ''): string | undefined =>
  SAFE_REASONS.find(([words]) => words.test(reason))?.[1] ?? (reason.trim() || undefined)
