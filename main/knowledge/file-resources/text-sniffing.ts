import type { DelimitedTextPreview, TextEncodingName, TextHeadPreview } from '../../../common/knowledge/file-resources'
import { type DelimitedTable, detectDelimitedText } from './delimited-text'
import type { NativeTextQueryData, NativeTextQueryRequest } from './native-input'
import { type DecodingFailure, decodeTextSample, type FileMedia } from './text-decoding'

/** The most that is read of a file to say what its text looks like. */
export const FILE_RESOURCE_TEXT_SAMPLE_LIMIT_BYTES = 64 * 1024
export const DEFAULT_FILE_RESOURCE_TEXT_INJECTED_BYTES = 2 * 1024
export const DEFAULT_FILE_RESOURCE_NATIVE_QUERY_RESULT_BYTES = 16 * 1024

const MIN_SAMPLE_ROWS = 3
const MAX_SAMPLE_ROWS = 5

/** The head of a file. */
export interface TextSample extends FileMedia {
  bytes: Uint8Array
  /** Of the whole file. */
  sourceSizeBytes: number
}

export type TextSniffFailure =
  DecodingFailure | 'invalid_input' | 'unsafe_text_content' | 'no_complete_sample_boundary' | 'injected_budget_exceeded'

export type TextQueryFailure =
  | Exclude<TextSniffFailure, 'injected_budget_exceeded'>
  | 'result_budget_exceeded'
  | 'schema_sample_unavailable'
  | 'text_head_unavailable'

interface Failure<Reason> {
  ok: false
  reason: Reason
}

export interface SniffedText {
  ok: true
  encoding: TextEncodingName
  sampledBytes: number
  /** Whether the preview lacks something that the file has. */
  truncated: boolean
  preview: DelimitedTextPreview | TextHeadPreview
  /** The size of the preview as compact JSON, by which all budgets are measured. */
  injectedBytes: number
}

export interface AnsweredTextQuery {
  ok: true
  data: NativeTextQueryData
  truncated: boolean
  encoding: TextEncodingName
}

/** Says what a file's text looks like: the first rows of a table, or the first lines of any other text. */
export function sniffFileResourceText(
  sample: TextSample & { maxInjectedBytes?: number; maxSampleRows?: number },
): SniffedText | Failure<TextSniffFailure> {
  const { sourceSizeBytes, maxInjectedBytes = DEFAULT_FILE_RESOURCE_TEXT_INJECTED_BYTES } = sample
  const { maxSampleRows = MAX_SAMPLE_ROWS } = sample
  const isValid =
    isWholeNumber(sourceSizeBytes, sample.bytes.length) &&
    isWholeNumber(maxInjectedBytes, 1) &&
    isWholeNumber(maxSampleRows, MIN_SAMPLE_ROWS, MAX_SAMPLE_ROWS)
  if (!isValid) return failure('invalid_input')

  const bytes = sample.bytes.subarray(0, FILE_RESOURCE_TEXT_SAMPLE_LIMIT_BYTES)
  const isTruncated = sourceSizeBytes > bytes.length
  const decoded = decodeTextSample(bytes, sample, isTruncated)
  if (typeof decoded === 'string') return failure(decoded)
  const { text, encoding } = decoded
  if (hasUnsafeTextContent(text)) return failure('unsafe_text_content')

  const sniffed = (preview: SniffedText['preview'], truncated: boolean): SniffedText => ({
    ok: true,
    encoding,
    sampledBytes: bytes.length,
    truncated: isTruncated || truncated,
    preview,
    injectedBytes: jsonByteLength(preview),
  })

  const table = detectDelimitedText(text, sample, isTruncated)
  if (table) {
    const rowCount = table.records.length - 1
    const whole = tablePreview(table, { maxSampleRows, sourceSizeBytes, sampledBytes: bytes.length })
    const preview = fitRows(whole, maxInjectedBytes)
    return preview ? sniffed(preview, preview.sampleRows.length < rowCount) : failure('injected_budget_exceeded')
  }

  const lines = isTruncated ? completeLinePrefix(text) : text
  if (isTruncated && !lines) return failure('no_complete_sample_boundary')
  const preview = fitHead({ textHead: lines }, maxInjectedBytes)
  return preview ? sniffed(preview, preview.textHead.length < text.length) : failure('injected_budget_exceeded')
}

/** Answers what the model asks about a text without a program that reads the file. */
export function queryNativeText(
  sample: TextSample & { query: NativeTextQueryRequest['query']; maxResultBytes?: number },
): AnsweredTextQuery | Failure<TextQueryFailure> {
  const { query, maxResultBytes = DEFAULT_FILE_RESOURCE_NATIVE_QUERY_RESULT_BYTES, ...source } = sample
  const sniffed = sniffFileResourceText({ ...source, maxInjectedBytes: maxResultBytes })
  if (!sniffed.ok) {
    const { reason } = sniffed
    return failure(reason === 'injected_budget_exceeded' ? 'result_budget_exceeded' : reason)
  }
  const { preview, encoding } = sniffed
  const answer = (data: NativeTextQueryData | null, isShortened: boolean) =>
    data
      ? { ok: true as const, data, truncated: sniffed.truncated || isShortened, encoding }
      : failure('result_budget_exceeded' as const)

  // The answer also names the encoding, so what fitted as a preview may have to be shortened once more.
  if (query === 'schema_sample') {
    if (!('columns' in preview)) return failure('schema_sample_unavailable')
    const data = fitRows({ encoding, ...preview }, maxResultBytes)
    return answer(data, data?.sampleRows.length !== preview.sampleRows.length)
  }
  if (!('textHead' in preview)) return failure('text_head_unavailable')
  const data = fitHead({ encoding, ...preview }, maxResultBytes)
  return answer(data, data?.textHead !== preview.textHead)
}

function tablePreview(
  { delimiter, records }: DelimitedTable,
  limits: { maxSampleRows: number; sourceSizeBytes: number; sampledBytes: number },
): DelimitedTextPreview {
  const [header = [], ...rows] = records
  const { maxSampleRows, sourceSizeBytes, sampledBytes } = limits
  const isTruncated = sourceSizeBytes > sampledBytes
  const estimate = isTruncated ? Math.round((records.length * sourceSizeBytes) / sampledBytes) - 1 : rows.length
  return {
    delimiter,
    columns: header.map(name => name.trim()),
    sampleRows: rows.slice(0, maxSampleRows),
    estimatedRowCount: Math.min(Math.max(rows.length, estimate), Number.MAX_SAFE_INTEGER),
    estimateConfidence: !isTruncated || rows.length >= MAX_SAMPLE_ROWS ? 'medium' : 'low',
  }
}

/** Leaves out the last rows until the rest fits, but shows at least three. */
function fitRows<Preview extends DelimitedTextPreview>(preview: Preview, budget: number): Preview | null {
  const { sampleRows } = preview
  for (let count = sampleRows.length; count >= Math.min(MIN_SAMPLE_ROWS, sampleRows.length); count--) {
    const shortened = { ...preview, sampleRows: sampleRows.slice(0, count) }
    if (jsonByteLength(shortened) <= budget) return shortened
  }
  return null
}

/** The whole text if it fits, otherwise as many of its first lines as do. */
function fitHead<Preview extends TextHeadPreview>(preview: Preview, budget: number): Preview | null {
  if (jsonByteLength(preview) <= budget) return preview
  let room = budget - jsonByteLength({ ...preview, textHead: '' })
  let end = 0
  for (const [line] of preview.textHead.matchAll(/[^\r\n]*[\r\n]/g)) {
    room -= jsonByteLength(line) - '""'.length
    if (room < 0) break
    end += line.length
  }
  return end > 0 ? { ...preview, textHead: preview.textHead.slice(0, end) } : null
}

const completeLinePrefix = (text: string): string =>
  text.slice(0, Math.max(text.lastIndexOf('\n'), text.lastIndexOf('\r')) + 1)

/** Control characters other than tabs and line ends. */
const hasUnsafeTextContent = (text: string): boolean => /[\0-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f]/.test(text)

const jsonByteLength = (value: unknown): number => Buffer.byteLength(JSON.stringify(value))

const isWholeNumber = (value: number, min: number, max = Number.MAX_SAFE_INTEGER): boolean =>
  Number.isSafeInteger(value) && value >= min && value <= max

const failure = <Reason>(reason: Reason): Failure<Reason> => ({ ok: false, reason })
