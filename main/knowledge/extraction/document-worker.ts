// Prints the text of the document whose path it is given, as one JSON object, and ends by itself: `process.exit`
// could cut the output off.

import { extname } from 'node:path'
import { Worker } from 'node:worker_threads'
import { errorText } from '../../../common/error-text'
import { MIB } from '../../../common/limits'
import { DOCUMENT_WORKER_MEMORY_MB, type DocumentWorkerAnswer } from '../../../platform/document-worker'
import { isKnowledgeExtractionTooLargeError, tooLargeReason } from './extraction-limits'
import { extractHtmlMarkdown } from './html-page'
import { extractPdfText } from './pdf-text'
import { extractDocxMarkdown, extractPptxMarkdown } from './word-and-slides'
import { extractXlsxMarkdown } from './workbook'

const WATCH = `
const { limit, parent, answer } = require('node:worker_threads').workerData
setInterval(() => {
  if (process.memoryUsage.rss() < limit && process.ppid === parent) return
  try { require('node:fs').writeSync(1, answer) } finally { process.kill(process.pid, 'SIGKILL') }
}, 25)`

const tooLarge = (path: string): DocumentWorkerAnswer => ({ ok: false, message: tooLargeReason(path), tooLarge: true })

/**
 * The PDF library unpacks without bounds, outside the limited heap, and may never give the event loop back. So a
 * thread ends this process when it grows too large, or when nobody waits for it any more.
 */
function watchFromAside(path: string): void {
  const limit = DOCUMENT_WORKER_MEMORY_MB * MIB
  const workerData = { limit, parent: process.ppid, answer: JSON.stringify(tooLarge(path)) }
  new Worker(WATCH, { eval: true, execArgv: [], workerData }).unref()
}

function extract(path: string): Promise<string> | string {
  switch (extname(path).toLowerCase()) {
    case '.xlsx':
      return extractXlsxMarkdown(path)
    case '.docx':
      return extractDocxMarkdown(path)
    case '.pptx':
      return extractPptxMarkdown(path)
    case '.html':
    case '.htm':
      return extractHtmlMarkdown(path)
    case '.pdf':
      watchFromAside(path)
      return extractPdfText(path)
    default:
      return ''
  }
}

async function answerFor(path: string): Promise<DocumentWorkerAnswer> {
  try {
    return { ok: true, markdown: await extract(path) }
  } catch (error) {
    if (isKnowledgeExtractionTooLargeError(error)) return tooLarge(path)
    return { ok: false, message: errorText(error), tooLarge: false }
  }
}

// What a library has to say must not get into the answer.
console.log = console.error
console.info = console.error
process.stdout.write(JSON.stringify(await answerFor(process.argv[2] ?? '')))
