/*
 * Turns one workspace file into stored Markdown, or tells why there is none. The entry point
 * checks the path, settles the media type and keys the file by its content; a cached text ends the
 * work there. Otherwise an object made for this one call tries the local reader, the cloud parser
 * or both, and remembers what went wrong. Cache lookups and storing go through the knowledge
 * thread. Bad content becomes a result, while a path outside the root, a source that is no file,
 * and an abort are thrown.
 */
import { stat } from 'node:fs/promises'
import { extname, join, resolve } from 'node:path'
import { errorText } from '../../common/error-text'
import { DOCUMENT_EXTENSIONS, obstacleOf } from '../../platform/document-worker'
import { streamDigestOfFile } from '../store/file-assets/durable-files'
import { isRealPathWithinDirectory } from '../store/path-containment'
import { stableHash } from './base/identifiers'
import { type KnowledgeCloudParser, userFacingCloudExtractionFailureReason } from './cloud-parser'
import type { ExtractedText, ExtractionSource, StoredText } from './extraction/extraction-cache'
import { isKnowledgeExtractionTooLargeError, isWorkbook, TOO_LARGE } from './extraction/extraction-limits'
import { extractDocumentInChildProcess } from './extraction/run-document-worker'
import { callKnowledgeThread } from './knowledge-base'
import { detectMediaType, type KnowledgeMediaType, supportsCloudExtractionFallback } from './media-type'

const NO_TEXT = '未提取到可用于问答的正文，已作为资料引用登记。'
const ONLY_PICTURES = '未发现可提取文本，文档里可能只有图片；已作为资料引用登记。'
const EMPTY = '文件是空的，没有可读取的内容。'
const LOCKED = '文件设有密码，无法读取正文；请去掉密码后重新导入。'
const SCANNED_PDF = '未发现可提取文本，可能是扫描版 PDF；已作为资料引用登记。'
const NO_CLOUD_TEXT = '云解析未返回可用于问答的正文，已作为资料引用登记。'
const WORKBOOK_FAILED = 'Excel 本地解析子进程未成功完成，已作为资料引用登记。'

const PLAIN_TEXT = { extractor: 'native-text', failure: '文本读取失败，请确认文件编码和访问权限后重试。' }

/** The labels stand in stored records; they go by the media type, not by the reader. */
const READABLE = {
  pdf: { extractor: 'pdf-text', failure: 'PDF 提取失败，请确认文件未损坏，或改为上传可复制文字的 PDF。' },
  office: { extractor: 'markitdown', failure: '文档提取失败，请确认文件未加密、未损坏后重试。' },
  spreadsheet: { extractor: 'markitdown', failure: '表格提取失败，请确认文件未加密、未损坏后重试。' },
  text: PLAIN_TEXT,
  html: PLAIN_TEXT,
}

export interface KnowledgeExtractionOptions {
  /**
   * Without it the cloud is never asked, even when it is preferred.
   */
  cloudParser?: KnowledgeCloudParser
  /** Asks the parser before the local reader, not after it. */
  preferCloudParser?: boolean
  /** Reads the file itself, whatever is known of its content. */
  isAnew?: boolean
  /** The least length of a text that is worth keeping. */
  minUsefulTextChars?: number
  /** Ends a running reader, and makes the extraction fail. */
  signal?: AbortSignal
}

export interface KnowledgeExtractionResult {
  /**
   * 'ref' also covers a text that is too large and a workbook whose reader broke down; 'failed' is
   * for a file that is empty, locked or could not be read.
   */
  status: 'extracted' | 'cloud_extracted' | 'ref' | 'failed'
  originalPath: string
  extractedPath?: string
  extractedRelativePath?: string
  mediaType: KnowledgeMediaType
  extractor: string
  /** For the user, when there is no text. */
  reason?: string
  warnings: string[]
  textChars: number
  queryable: boolean
  cacheHit: boolean
}

export const knowledgeExtractionService = {
  /** Turns a file below the root into Markdown. What is wrong with its content ends as a result, with a reason. */
  async extract(
    workspaceRootPath: string,
    sourcePath: string,
    options: KnowledgeExtractionOptions = {},
  ): Promise<KnowledgeExtractionResult> {
    // A relative source path is resolved against the working directory of the process, not against
    // the root.
    const [root, path] = [resolve(workspaceRootPath), resolve(sourcePath)]
    if (!isRealPathWithinDirectory(path, root)) throw new Error(`Path is outside the current workspace: ${sourcePath}`)
    if (!(await stat(path)).isFile()) throw new Error(`Source is not a file: ${sourcePath}`)
    const mediaType = detectMediaType(path)
    const warnings: string[] = []
    // Every result shares this one warnings array, so what the reading adds later shows up in
    // results spread from here.
    const withoutText = { originalPath: path, mediaType, warnings, textChars: 0, queryable: false, cacheHit: false }
    const reference = { ...withoutText, status: 'ref', extractor: 'ref-only' } as const
    if (mediaType === 'image') return { ...reference, reason: '图片暂未支持自动识别正文，已作为资料引用登记。' }
    if (mediaType === 'unknown') {
      const reason = `暂不支持自动提取该文件类型（${extname(path) || '无扩展名'}），已作为资料引用登记。`
      return { ...reference, reason }
    }

    const { sha256: contentHash, size } = await streamDigestOfFile(path)
    // The media type is part of the key: the same bytes under an extension of another type don't
    // get the same fingerprint.
    const fingerprint = stableHash(JSON.stringify({ contentHash, size, mediaType }))
    const source = { root, path, fingerprint, minUsefulTextChars: options.minUsefulTextChars }
    const { extractor, failure } = READABLE[mediaType]
    const reading = new Reading(source, mediaType, options, warnings)
    try {
      const cached = options.isAnew
        ? undefined
        : await callKnowledgeThread('readCachedExtraction', source, reading.isDocument)
      const text = cached ?? (await reading.read())
      // A noted failure counts only when no text came in the end, since the cloud may have read
      // what the local reader could not.
      if (!text && reading.failure) return { ...withoutText, status: 'failed', extractor, reason: reading.failure }
      if (!text) return { ...reference, reason: reading.reason }
      return {
        status: text.isFromCloud ? 'cloud_extracted' : 'extracted',
        originalPath: path,
        extractedPath: join(root, text.relativePath),
        extractedRelativePath: text.relativePath,
        mediaType,
        extractor: text.isFromCloud ? 'cloud-parser' : extractor,
        warnings,
        textChars: text.textChars,
        queryable: true,
        cacheHit: cached !== undefined,
      }
    } catch {
      // An abort must leave as an exception; otherwise a cancelled run would be reported as a
      // damaged file.
      options.signal?.throwIfAborted()
      return { ...withoutText, status: 'failed', extractor, reason: failure }
    }
  },
}

/** The attempts to get at the text of one file, and why they came to nothing. */
class Reading {
  readonly isDocument: boolean
  /** Of a document that can't be read as it is, whoever tries. */
  failure: string | undefined
  private readonly reasons: { local?: string; cloud?: string } = {}

  constructor(
    private readonly source: ExtractionSource,
    private readonly mediaType: KnowledgeMediaType,
    private readonly options: KnowledgeExtractionOptions,
    private readonly warnings: string[],
  ) {
    this.isDocument = supportsCloudExtractionFallback(mediaType)
  }

  get reason(): string {
    // Spreadsheets, plain texts and pages have no entry here and get the general sentence.
    const withoutText = { pdf: SCANNED_PDF, office: ONLY_PICTURES }[this.mediaType as string] ?? NO_TEXT
    // The local reason wins even when the cloud was asked first.
    return this.reasons.local ?? this.reasons.cloud ?? withoutText
  }

  async read(): Promise<ExtractedText | undefined> {
    // A page is taken apart like a document: in a process that can be ended.
    if (this.mediaType === 'html') return this.readDocument()
    // Plain text needs no reader process: the knowledge thread is given the source, not a text.
    if (!this.isDocument) return this.accept('local', await callKnowledgeThread('storeTextFile', this.source))
    // The second side is asked only when the first returns undefined; an exception from the first
    // ends the reading.
    return this.options.preferCloudParser
      ? ((await this.askCloud()) ?? this.readDocument())
      : ((await this.readDocument()) ?? this.askCloud())
  }

  private async readDocument(): Promise<ExtractedText | undefined> {
    const { path } = this.source
    const { signal, cloudParser } = this.options
    const hasReader = this.mediaType === 'html' || DOCUMENT_EXTENSIONS.includes(extname(path).toLowerCase())
    let text = ''
    try {
      if (hasReader) text = await extractDocumentInChildProcess(path, { signal })
    } catch (error) {
      signal?.throwIfAborted()
      const cause = errorText(error).trim()
      // Giving up leaves `failure` unset, so without a cloud text the file ends as 'ref', not as
      // 'failed'.
      if (isKnowledgeExtractionTooLargeError(error)) return this.giveUp('local', cause)
      const obstacle = obstacleOf({ end: 'unreadable', message: cause })
      // Emptiness and a password are looked for before the workbook case, so a locked workbook
      // gets the message about its password. Setting `failure` doesn't stop the cloud from being
      // asked.
      if (obstacle === 'empty' || obstacle === 'locked') this.failure = obstacle === 'empty' ? EMPTY : LOCKED
      else if (isWorkbook(path)) return this.giveUp('local', WORKBOOK_FAILED + (cause && `原因：${cause}`))
      else this.failure = READABLE[this.mediaType as keyof typeof READABLE].failure
      return undefined
    }
    // Text of nothing but blanks counts as no text and is not stored.
    if (text.trim())
      return this.accept('local', await callKnowledgeThread('storeExtractedText', this.source, text, false))
    // No reason is noted here, so the sentence for the media type is used. The exception below is
    // left for a document that neither side can take; `extract` turns it into a 'failed' result.
    if (cloudParser || hasReader) return undefined
    throw new Error('Document converter is not available.')
  }

  private async askCloud(): Promise<ExtractedText | undefined> {
    const { cloudParser, signal } = this.options
    if (!cloudParser) return undefined
    try {
      const text = await cloudParser.parse(this.source.path, this.mediaType)
      // Storing stands inside the try, so an error while storing is also reported as a failure of
      // the cloud.
      const stored = await callKnowledgeThread('storeExtractedText', this.source, text, true)
      return stored === 'too-short' ? this.giveUp('cloud', NO_CLOUD_TEXT) : this.accept('cloud', stored)
    } catch (error) {
      signal?.throwIfAborted()
      return this.giveUp('cloud', userFacingCloudExtractionFailureReason(error))
    }
  }

  /**
   * Reduces what the store answers to a text or undefined. A text that is too short leaves no
   * reason and no warning; for the cloud, `askCloud` handles that case beforehand.
   */
  private accept(side: 'local' | 'cloud', stored: StoredText): ExtractedText | undefined {
    if (stored === 'too-large') return this.giveUp(side, TOO_LARGE)
    return stored === 'too-short' ? undefined : stored
  }

  /**
   * Returns undefined so that callers can end with it and the other side gets its turn. The
   * warning stays even if that side succeeds: a file too large locally can end as
   * 'cloud_extracted' with one warning.
   */
  private giveUp(side: 'local' | 'cloud', reason: string): undefined {
    this.reasons[side] = reason
    this.warnings.push(reason)
    return undefined
  }
}
