/*
 * Decides whether a picked file may be imported and builds the values that an import hands on:
 * name and hash of the copy, ids, ingest inputs and log details. An upload becomes one ingest
 * input for the placeholder and a second one once the extraction has a result; both name the same
 * copy as the original source. In between, pipelineState describes a stage or a failure in the
 * form that updateKnowledgeSourcePipelineState takes. No function here keeps state between calls.
 */
import { basename, extname } from 'node:path'
import { cutText, cutToBytes } from '../../common/cut-text'
import { endingsOf, fileEnding } from '../../common/file-kinds'
import type {
  KnowledgeExtraction,
  KnowledgeExtractionStage,
  KnowledgeImportItem,
  KnowledgeLabelling,
  KnowledgeSourceSummary,
} from '../../common/knowledge/records'
import type { CloudParsingSettings } from '../../common/partners/profile'
import { streamDigestOfFile } from '../store/file-assets/durable-files'
import { createSourceId, stableHash } from './base/identifiers'
import type { KnowledgeIngestInput } from './base/ingest'
import { reasonForReference } from './base/source-text'
import { hasMineruPreciseAccess } from './cloud-parsing-settings'
import type { KnowledgeExtractionResult } from './file-extraction'
import { knowledgeImportFailureReasonCode } from './import-failure'
import { isMineruPreciseRequiredFile } from './media-type'

const IMPORT_ENDINGS = endingsOf(({ reading }) => reading === 'text' || reading === 'reader', 'rtf')
const MAX_NAME_LENGTH = 160
/** Leaves room for the number that tells two copies of one name apart. */
const MAX_NAME_BYTES = 248

const FALLBACK_FILE_NAME = 'knowledge-file'

/** A copy in the uploads folder, and what its source shall say. */
export interface KnowledgeUpload extends KnowledgeLabelling {
  /** From the managed root. */
  uploadedPath: string
  originalFileHash: string
  topic: string
  title: string
}

/** The stored record of a background import. */
export interface KnowledgeImportTask extends KnowledgeUpload {
  taskId: string
  batchId: string
  wkpCode: string
  workspaceRootHash: string
  /** Of the placeholder. */
  sourceId: string
  status: 'pending' | 'processing' | 'done' | 'failed'
  stage: 'registered' | KnowledgeExtractionStage | 'completed'
  /** The file that the user picked. */
  originalSourcePath: string
  cloudParserEnabled: boolean
  cloudParsingProvider?: CloudParsingSettings['provider']
  createdAt: string
  updatedAt: string
  startedAt?: string
  completedAt?: string
  failureReason?: string
}

/**
 * The percentages rise in the order of the stages. A failed import gets 100 and its own reason
 * instead, so the percentage alone doesn't tell success.
 */
const PROGRESS: Record<KnowledgeExtractionStage, [percent: number, reason: string]> = {
  uploaded: [10, '文件已上传，正在解析并建立索引。'],
  local_parsing: [35, '正在本地解析文件正文。'],
  cloud_parsing: [65, '本地未提取到正文，正在使用云解析。'],
  indexing: [85, '正文已解析，正在建立索引。'],
}

/** What the placeholder of an import shows at a stage, or after a failure there. */
export const pipelineState = (stage: KnowledgeExtractionStage, failure?: string): KnowledgeExtraction => ({
  extractionStatus: failure === undefined ? 'processing' : 'failed',
  extractionStage: stage,
  extractionProgress: failure === undefined ? PROGRESS[stage][0] : 100,
  extractionReason: failure ?? PROGRESS[stage][1],
  queryable: false,
})

/**
 * Returns for a file that may go on and throws otherwise. A listed ending passes without a look at
 * the cloud settings; only the old Word and PowerPoint formats depend on them.
 */
export function assertKnowledgeImportFileAllowed(path: string, cloudParsing: CloudParsingSettings): void {
  if (IMPORT_ENDINGS.includes(fileEnding(path))) return
  if (!isMineruPreciseRequiredFile(path)) {
    throw new Error(
      '当前本地知识库支持 PDF、DOCX、PPTX、XLSX、Markdown、文本、CSV、JSON、HTML 等文件；旧版 DOC、PPT 需要开启 MinerU 云解析后导入。',
    )
  }
  // The word 令牌 in this message is what knowledgeImportFailureReasonCode turns into
  // missing_or_invalid_credential, so new wording can change the code in the log.
  if (!hasMineruPreciseAccess(cloudParsing)) {
    throw new Error(
      'DOC、PPT 需要在本地知识库高级设置中开启 MinerU 云解析并填写访问令牌，或先转换为 DOCX、PPTX 后再导入。',
    )
  }
}

/**
 * Duplicates are found by comparing the whole text, so the prefix must stay the same as in stored
 * records.
 */
export const hashKnowledgeImportFile = async (path: string): Promise<string> =>
  `sha256:${(await streamDigestOfFile(path)).sha256}`

/** A long name is cut before its extension, which says how the file is read. */
export function sanitizeLocalFileName(path: string): string {
  // The order counts: control characters go before the leading dots and blanks, which they might
  // otherwise hide. A run of reserved characters becomes one underscore, so a<>b turns into a_b.
  const clean = (text: string) =>
    text
      .replace(/[<>:"/\\|?*]+/g, '_')
      .replace(/[^ -\uffff]/g, '')
      .replace(/^[.\s]+/, '')
  const extension = extname(path)
  // For .pdf the stem keeps up to 156 characters and then 244 bytes, which at three bytes each is
  // 81 Chinese characters. A stem of blanks is empty by now and gives knowledge-file.pdf.
  const stem = cutText(clean(basename(path, extension)), MAX_NAME_LENGTH - extension.length)
  return (cutToBytes(stem, MAX_NAME_BYTES - extension.length) || FALLBACK_FILE_NAME) + extension
}

export const createKnowledgeImportTaskId = (wkpCode: string, sourceId: string): string =>
  `kit_${stableHash(wkpCode, sourceId)}`

/** The id that the placeholder will get. Its task is stored first, so that a crash leaves none without one. */
export const pendingSourceIdOf = (uploadedPath: string, size: number): string =>
  createSourceId(reasonForReference(uploadedPath, size, false) ? 'ref' : 'file', uploadedPath, uploadedPath)

const ingestInputOf = ({ uploadedPath, ...upload }: KnowledgeUpload): KnowledgeIngestInput => ({
  ...upload,
  sourcePath: uploadedPath,
  originalSourcePath: uploadedPath,
})

export const pendingIngestInput = (upload: KnowledgeUpload): KnowledgeIngestInput => ({
  ...ingestInputOf(upload),
  ...pipelineState('uploaded'),
})

/**
 * The overrides must follow the spread. An extracted text becomes the sourcePath, while
 * originalSourcePath still names the copy; without one both name the copy, the same path that the
 * placeholder was registered with.
 */
export const extractedIngestInput = (upload: KnowledgeUpload, extraction: KnowledgeExtractionResult) =>
  ({
    ...ingestInputOf(upload),
    sourcePath: extraction.extractedRelativePath ?? upload.uploadedPath,
    extractedPath: extraction.extractedRelativePath,
    extractionStatus: extraction.status,
    extractionMediaType: extraction.mediaType,
    extractionExtractor: extraction.extractor,
    extractionReason: extraction.reason,
    extractedTextChars: extraction.textChars,
    queryable: extraction.queryable,
  }) satisfies KnowledgeIngestInput

type ImportedSource = KnowledgeExtraction &
  Pick<KnowledgeSourceSummary, 'title' | 'rawPath' | 'wikiPath' | 'sourcePath' | 'originalSourcePath' | 'extractedPath'>

/** Says what the knowledge base has registered, whatever it was asked to. */
export const knowledgeImportItemOf = (pickedPath: string, source: ImportedSource): KnowledgeImportItem => ({
  sourcePath: pickedPath,
  uploadedPath: source.originalSourcePath ?? source.sourcePath ?? '',
  extractedPath: source.extractedPath,
  rawPath: source.rawPath,
  wikiPath: source.wikiPath,
  title: source.title,
  extractionStatus: source.extractionStatus,
  extractionStage: source.extractionStage,
  extractionMediaType: source.extractionMediaType,
  extractionExtractor: source.extractionExtractor,
  extractionReason: source.extractionReason,
  extractedTextChars: source.extractedTextChars,
  extractionProgress: source.extractionProgress,
  queryable: source.queryable,
})

const FAILURE_KEYS = ['error', 'message', 'reason']
/**
 * These values reach the log unchanged, so a key belongs here only if it can't carry a path, a
 * name or free text. extractionReason is in none of the lists and is dropped.
 */
const TEXT_KEYS = [
  'extractionStatus',
  'extractionStage',
  'extractionMediaType',
  'extractionExtractor',
  'mediaType',
  'failureReasonCode',
]
const NUMBER_KEYS = ['extractionProgress', 'extractedTextChars', 'textChars']
const FLAG_KEYS = ['queryable', 'cacheHit', 'manifestUpdated']

/** All that the log gets of a step: no path, no name and no text of an error. */
export function sanitizeKnowledgeImportPipelineDetails(details: object): Record<string, unknown> {
  const kept: Record<string, unknown> = {}
  for (const [key, value] of Object.entries(details)) {
    // Otherwise an empty error would get a reason code, and a missing text would be logged as the
    // word undefined.
    if (value === undefined || value === null) continue
    // The first failure key in the object's order sets the code. A failureReasonCode handed in
    // directly wins in either order, because ??= leaves it alone and its own branch overwrites.
    if (FAILURE_KEYS.includes(key)) kept.failureReasonCode ??= knowledgeImportFailureReasonCode(value)
    else if (TEXT_KEYS.includes(key)) kept[key] = String(value)
    else if (NUMBER_KEYS.includes(key) && Number.isFinite(value)) kept[key] = value
    else if (FLAG_KEYS.includes(key) && typeof value === 'boolean') kept[key] = value
  }
  return kept
}
