/*
 * Holds the size bounds of extraction and the one error class that stands for exceeding them. A
 * file is measured by readDocument before its bytes are loaded, and the text gained from it is
 * measured again by BoundedLines while it grows. Both go through assertWithin, so a caller can
 * tell a document that is too large from one that is broken by the class of the error alone.
 */
import { readFile, stat } from 'node:fs/promises'
import { extname } from 'node:path'
import { MIB } from '../../../common/limits'
import { MAX_DOCUMENT_CHARS } from '../../../platform/document-worker'

export const MAX_DOCUMENT_FILE_BYTES = 200 * MIB
export const MAX_TEXT_FILE_BYTES = 16 * MIB

export const TOO_LARGE = '文件超过当前本地知识自动读取大小限制，已作为资料引用登记'
const WORKBOOK_TOO_LARGE =
  'Excel 内容超过当前本地解析内存保护上限，已作为资料引用登记；如需全文问答，请拆分表格或启用云解析。'

export const isWorkbook = (path: string): boolean => extname(path).toLowerCase() === '.xlsx'

export const tooLargeReason = (path: string): string => (isWorkbook(path) ? WORKBOOK_TOO_LARGE : TOO_LARGE)

const OLD_CONTAINER = Buffer.from([0xd0, 0xcf, 0x11, 0xe0])

export class KnowledgeExtractionTooLargeError extends Error {
  override readonly name = 'KnowledgeExtractionTooLargeError'

  constructor(message = TOO_LARGE) {
    super(message)
  }
}

export const isKnowledgeExtractionTooLargeError = (error: unknown): error is KnowledgeExtractionTooLargeError =>
  error instanceof KnowledgeExtractionTooLargeError

/**
 * The limit itself still passes: with a limit of 20, an amount of 20 goes through and 21 throws.
 */
export function assertWithin(amount: number, limit: number): void {
  if (amount > limit) throw new KnowledgeExtractionTooLargeError()
}

export async function readDocument(path: string, maxBytes = MAX_DOCUMENT_FILE_BYTES): Promise<Buffer> {
  const { size } = await stat(path)
  assertWithin(size, maxBytes)
  if (size === 0) throw new Error('The file is empty.')
  const bytes = await readFile(path)
  // Office programs put an encrypted document into a container of their old formats.
  if (bytes.subarray(0, 4).equals(OLD_CONTAINER)) throw new Error('The file is encrypted, or in an old format.')
  return bytes
}

/** The text of a document, which fails as soon as it grows too long. */
export class BoundedLines {
  private readonly lines: string[] = []
  private length = 0

  add(...lines: string[]): void {
    for (const line of lines) {
      // One more for the line feed that text() puts between lines: lines of 3 and 4 characters
      // count as 9.
      this.length += line.length + 1
      assertWithin(this.length, MAX_DOCUMENT_CHARS)
      this.lines.push(line)
    }
  }

  text(): string {
    return this.lines.join('\n')
  }
}
