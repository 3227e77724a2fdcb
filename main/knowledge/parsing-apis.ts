/*
 * Gets the text of a document as Markdown from the MinerU service, through either of two APIs
 * behind one interface. Both go the same way: create a task, upload the file to the address that
 * comes back, ask for the state until it is done, then download. The light API offers the Markdown
 * itself, the precise one an archive that the knowledge thread unpacks. parse checks neither
 * extension, size nor token; the fields beside it hold those limits for the caller.
 */
import { randomUUID } from 'node:crypto'
import { appendFile, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { isRecord } from '../../common/is-record'
import { MIB } from '../../common/limits'
import { recordsOf } from './base/manifest'
import { MAX_TEXT_FILE_BYTES } from './extraction/extraction-limits'
import { callKnowledgeThread } from './knowledge-base'
import { type Answer, type ParsingRequests, textOf } from './parsing-requests'

const MAX_ARCHIVE_BYTES = 200 * MIB
const NO_UPLOAD_ADDRESS = 'MinerU 未返回可用的上传地址'

export interface ParsingJob {
  requests: ParsingRequests
  endpoint: URL
  accessToken: string
  path: string
  pollIntervalMs: number
}

/** One of the two ways in which the service reads a document. */
export interface ParsingApi {
  needsToken: boolean
  extensions: string
  unsupported: string
  maxBytes: number
  /** As messages have it. */
  label: string
  parse(job: ParsingJob): Promise<string>
}

/** The light parsing: for everybody, but only up to 20 pages. */
export const AGENT_API: ParsingApi = {
  needsToken: false,
  extensions: '.pdf .docx .pptx .xlsx',
  unsupported: 'MinerU 云解析仅支持 PDF、文档和表格文件',
  maxBytes: 10 * MIB,
  label: 'MinerU 轻量解析',

  async parse(job) {
    const { requests, path } = job
    // A setting may already name the full path: /api/v1/agent/parse/file is cut to /api/v1/agent
    // before /parse is added, so that it isn't doubled.
    const base = `${baseOf(job.endpoint, '/api/v1/agent').replace(/\/parse(\/file)?$/, '')}/parse`
    const task = { file_name: basename(path), language: 'ch', enable_table: true, is_ocr: true, enable_formula: true }
    const request = { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(task) }
    const created = await requests.ask(`${base}/file`, request, 'MinerU 解析服务暂时不可用', 'MinerU 解析任务创建失败')
    const [taskId, uploadUrl] = [textOf(created.task_id), textOf(created.file_url)]
    if (!taskId || !uploadUrl) throw new Error(NO_UPLOAD_ADDRESS)
    await requests.upload(uploadUrl, path)

    const url = await poll(job, 45, 'MinerU 解析超时', async () => {
      const data = await requests.ask(`${base}/${encodeURIComponent(taskId)}`, {}, 'MinerU 解析结果查询失败')
      // poll catches nothing, so this ends the waiting at once.
      if (textOf(data.state) === 'failed') throw new Error(textOf(data.err_msg) || 'MinerU 解析失败')
      return textOf(data.state) === 'done' ? textOf(data.markdown_url) : undefined
    })
    if (!url) throw new Error('MinerU 未返回正文下载地址')
    // Decoded only when joined, since a Chinese character of three bytes may be split between two
    // pieces.
    const pieces: Uint8Array[] = []
    await requests.download(url, 'MinerU 正文下载地址未通过安全校验', MAX_TEXT_FILE_BYTES, piece => pieces.push(piece))
    return Buffer.concat(pieces).toString()
  },
}

export const PRECISE_API: ParsingApi = {
  needsToken: true,
  extensions: '.pdf .doc .docx .ppt .pptx .xls .xlsx',
  unsupported: 'MinerU 精准解析仅支持 PDF、文档和表格文件',
  maxBytes: 200 * MIB,
  label: 'MinerU 精准解析',

  async parse(job) {
    const { requests, path } = job
    // Cuts a setting that names one of the API's own calls back to the common base, such as
    // /api/v4/extract/task/batch to /api/v4.
    const base = baseOf(job.endpoint, '/api/v4')
      .replace(/\/file-urls\/batch$/i, '')
      .replace(/\/extract\/task(\/batch)?$/i, '')
      .replace(/\/extract-results\/batch$/i, '')
      .replace(/\/+$/, '')
    const headers = { Accept: '*/*', Authorization: `Bearer ${job.accessToken}`, 'Content-Type': 'application/json' }
    const file = { name: basename(path), data_id: randomUUID() }
    const created = await requests.ask(
      `${base}/file-urls/batch`,
      { method: 'POST', headers, body: JSON.stringify({ files: [file], model_version: 'vlm' }) },
      'MinerU 精准解析服务暂时不可用',
      'MinerU 精准解析任务创建失败',
    )
    const [batchId, uploadUrl] = [textOf(created.batch_id), firstUploadUrl(created.file_urls)]
    if (!batchId || !uploadUrl) throw new Error(NO_UPLOAD_ADDRESS)
    await requests.upload(uploadUrl, path)

    const url = await poll(job, 90, 'MinerU 精准解析超时', async () => {
      const resultUrl = `${base}/extract-results/batch/${encodeURIComponent(batchId)}`
      const data = await requests.ask(resultUrl, { headers }, 'MinerU 精准解析结果查询失败')
      const result = readMineruPreciseResult(data, file)
      // The state may stand in the file's result or beside it; the result counts first.
      const said = (name: string) => textOf(result[name]) || textOf(data[name])
      if (said('state') === 'failed') throw new Error(said('err_msg') || 'MinerU 精准解析失败')
      return said('state') === 'done' ? said('full_zip_url') : undefined
    })
    if (!url) throw new Error('MinerU 未返回解析结果下载地址')
    return downloadFullMarkdown(requests, url)
  },
}

/** One setting serves both APIs: where its path names another one or none, only its origin counts. */
function baseOf({ origin, pathname }: URL, apiPath: string): string {
  // The added slash makes whole segments match: /api/v4/extract belongs to /api/v4, but /api/v41
  // doesn't and is replaced by /api/v4.
  return origin + (`${pathname.toLowerCase()}/`.startsWith(`${apiPath}/`) ? pathname.replace(/\/+$/, '') : apiPath)
}

/**
 * Undefined from ask means not ready yet. Any other text, even an empty one, ends the polling, so
 * the callers check the address themselves. There is no pause before the first question: 45
 * attempts at 2000 ms wait 44 times, 88 seconds plus the time of the requests.
 */
async function poll(job: ParsingJob, attempts: number, timeout: string, ask: () => Promise<string | undefined>) {
  for (let attempt = 0; attempt < attempts; attempt++) {
    if (attempt > 0) await pause(job.pollIntervalMs, undefined, { signal: job.requests.signal })
    const answer = await ask()
    if (answer !== undefined) return answer
  }
  throw new Error(timeout)
}

/**
 * The entries may be plain addresses or records. One file is sent per batch, so the first address
 * found is taken as its own; anything but an array gives undefined.
 */
const firstUploadUrl = (urls: unknown): string | undefined =>
  (Array.isArray(urls) ? urls : [])
    .flatMap(entry => (isRecord(entry) ? [entry.url, entry.file_url, entry.upload_url] : [entry]))
    .map(textOf)
    .find(Boolean)

function readMineruPreciseResult(data: Answer, file: { name: string; data_id: string }): Answer {
  const { extract_result: own } = data
  if (isRecord(own) && Object.keys(own).length > 0) return own
  const lists = Array.isArray(own) ? [own] : [data.extract_results, data.results, data.files]
  const results = lists.map(recordsOf).find(list => list.length > 0) ?? []
  const isOurs = (result: Answer) => textOf(result.data_id) === file.data_id || textOf(result.file_name) === file.name
  // With no match the first result stands in, as the batch has one file. The empty object leaves
  // the state to the top level of the answer.
  return results.find(isOurs) ?? results[0] ?? {}
}

/** The archive goes by the disk to the thread that unpacks it, and never into this thread's memory. */
async function downloadFullMarkdown(requests: ParsingRequests, url: string): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'korvane-parsed-'))
  try {
    const archive = join(folder, 'result.zip')
    await writeFile(archive, '')
    const take = (piece: Uint8Array) => appendFile(archive, piece)
    await requests.download(url, 'MinerU 解析结果下载地址未通过安全校验', MAX_ARCHIVE_BYTES, take)
    // The await keeps the folder until the thread has read the archive; without it, finally would
    // start deleting it first.
    return await callKnowledgeThread('extractMineruFullMarkdown', archive)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
