import { stat } from 'node:fs/promises'
import { extname, join, resolve } from 'node:path'
import { errorText } from '../../common/error-text'
import { DOCUMENT_EXTENSIONS } from '../../platform/document-worker'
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
  cloudParser?: KnowledgeCloudParser
  /** Asks the parser before the local reader, not after it. */
  preferCloudParser?: boolean
  /** Ends a running reader, and makes the extraction fail. */
  signal?: AbortSignal
}

export interface KnowledgeExtractionResult {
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
    const [root, path] = [resolve(workspaceRootPath), resolve(sourcePath)]
    if (!isRealPathWithinDirectory(path, root)) throw new Error(`Path is outside the current workspace: ${sourcePath}`)
    if (!(await stat(path)).isFile()) throw new Error(`Source is not a file: ${sourcePath}`)
    const mediaType = detectMediaType(path)
    const warnings: string[] = []
    const withoutText = { originalPath: path, mediaType, warnings, textChars: 0, queryable: false, cacheHit: false }
    const reference = { ...withoutText, status: 'ref', extractor: 'ref-only' } as const
    if (mediaType === 'image') return { ...reference, reason: '图片暂未支持自动识别正文，已作为资料引用登记。' }
    if (mediaType === 'unknown') {
      const reason = `暂不支持自动提取该文件类型（${extname(path) || '无扩展名'}），已作为资料引用登记。`
      return { ...reference, reason }
    }

    const { sha256: contentHash, size } = await streamDigestOfFile(path)
    const source = { root, path, fingerprint: stableHash(JSON.stringify({ contentHash, size, mediaType })) }
    const { extractor, failure } = READABLE[mediaType]
    const reading = new Reading(source, mediaType, options, warnings)
    try {
      const cached = await callKnowledgeThread('readCachedExtraction', source, reading.isDocument)
      const text = cached ?? (await reading.read())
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
      options.signal?.throwIfAborted()
      return { ...withoutText, status: 'failed', extractor, reason: failure }
    }
  },
}

/** The attempts to get at the text of one file, and why they came to nothing. */
class Reading {
  readonly isDocument: boolean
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
    return this.reasons.local ?? this.reasons.cloud ?? (this.mediaType === 'pdf' ? SCANNED_PDF : NO_TEXT)
  }

  async read(): Promise<ExtractedText | undefined> {
    if (!this.isDocument) return this.accept('local', await callKnowledgeThread('storeTextFile', this.source))
    return this.options.preferCloudParser
      ? ((await this.askCloud()) ?? this.readDocument())
      : ((await this.readDocument()) ?? this.askCloud())
  }

  private async readDocument(): Promise<ExtractedText | undefined> {
    const { path } = this.source
    const { signal, cloudParser } = this.options
    let text = ''
    try {
      const hasReader = DOCUMENT_EXTENSIONS.includes(extname(path).toLowerCase())
      if (hasReader) text = await extractDocumentInChildProcess(path, { signal })
    } catch (error) {
      signal?.throwIfAborted()
      const cause = errorText(error).trim()
      if (isKnowledgeExtractionTooLargeError(error)) return this.giveUp('local', cause)
      if (isWorkbook(path)) return this.giveUp('local', WORKBOOK_FAILED + (cause && `原因：${cause}`))
    }
    if (text.trim())
      return this.accept('local', await callKnowledgeThread('storeExtractedText', this.source, text, false))
    if (cloudParser || this.mediaType === 'pdf' || isWorkbook(path)) return undefined
    throw new Error('Document converter is not available.')
  }

  private async askCloud(): Promise<ExtractedText | undefined> {
    const { cloudParser, signal } = this.options
    if (!cloudParser) return undefined
    try {
      const text = await cloudParser.parse(this.source.path, this.mediaType)
      const stored = await callKnowledgeThread('storeExtractedText', this.source, text, true)
      return stored === 'too-short' ? this.giveUp('cloud', NO_CLOUD_TEXT) : this.accept('cloud', stored)
    } catch (error) {
      signal?.throwIfAborted()
      return this.giveUp('cloud', userFacingCloudExtractionFailureReason(error))
    }
  }

  private accept(side: 'local' | 'cloud', stored: StoredText): ExtractedText | undefined {
    if (stored === 'too-large') return this.giveUp(side, TOO_LARGE)
    return stored === 'too-short' ? undefined : stored
  }

  private giveUp(side: 'local' | 'cloud', reason: string): undefined {
    this.reasons[side] = reason
    this.warnings.push(reason)
    return undefined
  }
}
