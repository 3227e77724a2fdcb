import { readFileSync, statSync } from 'node:fs'
import { extname } from 'node:path'
import { MAX_TEXT_FILE_BYTES, TOO_LARGE } from '../extraction/extraction-limits'
import { decodeForReaders } from '../file-resources/text-decoding'

const MAX_TEXT_SOURCE_BYTES = 1_000_000
const TEXT_EXTENSIONS = '.csv .css .html .json .log .md .markdown .rtf .text .tsv .txt .xml .yaml .yml'.split(' ')

export type KnowledgeSourceReading = { kind: 'text'; content: string } | { kind: 'ref'; reason: string }

/** Why a file can only be registered. Extracted text has been measured in characters already. */
export function reasonForReference(path: string, size: number, isExtracted: boolean): string | undefined {
  const extension = extname(path).toLowerCase()
  if (!TEXT_EXTENSIONS.includes(extension)) {
    return `暂不支持自动提取该文件类型（${extension || '无扩展名'}），已作为资料引用登记`
  }
  return size > (isExtracted ? MAX_TEXT_FILE_BYTES : MAX_TEXT_SOURCE_BYTES) ? TOO_LARGE : undefined
}

export function readSource(path: string, isExtracted: boolean): KnowledgeSourceReading {
  const stats = statSync(path)
  if (!stats.isFile()) throw new Error(`Source is not a file: ${path}`)
  const reason = reasonForReference(path, stats.size, isExtracted)
  return reason ? { kind: 'ref', reason } : { kind: 'text', content: cleanKnowledgeSourceContent(readTextFile(path)) }
}

export const readTextFile = (path: string): string => decodeForReaders(readFileSync(path))

export const cleanKnowledgeSourceContent = (text: string): string =>
  text
    .replace(/^\uFEFF/, '')
    .replace(/\r\n?/g, '\n')
    .replace(/[^\t\n -~\x80-\uffff]/g, '')
    .replace(/([\p{L}\p{N}])-\n([\p{L}\p{N}])/gu, '$1$2')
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
