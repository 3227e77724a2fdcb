import { join, resolve } from 'node:path'
import { desktopShell } from '../../../platform/desktop-shell/main'
import { DOCUMENT_WORKER_FILE, runDocumentWorker } from '../../../platform/document-worker'
import { isWorkbook, KnowledgeExtractionTooLargeError, tooLargeReason } from './extraction-limits'

export interface DocumentExtractionOptions {
  signal?: AbortSignal
  timeoutMs?: number
  /** The worker's script, where there is no desktop shell to ask for it. */
  script?: string
}

/** The text of a PDF, Word, Excel or PowerPoint file; empty when it has none. Errors are worded for the user. */
export async function extractDocumentInChildProcess(
  path: string,
  { script = join(desktopShell().app.appPath, DOCUMENT_WORKER_FILE), ...limits }: DocumentExtractionOptions = {},
): Promise<string> {
  const run = await runDocumentWorker(script, resolve(path), limits)
  const worker = isWorkbook(path) ? 'Excel 本地解析子进程' : '文档本地解析子进程'
  switch (run.end) {
    case 'text':
      return run.markdown
    case 'too-large':
      throw new KnowledgeExtractionTooLargeError(tooLargeReason(path))
    case 'timeout':
      throw new Error(`${worker}超时，已作为资料引用登记。`)
    case 'unreadable':
      throw new Error(run.message)
    case 'crash':
      throw new Error(`${worker}失败（退出码 ${run.code ?? 'unknown'}）：${run.detail}`)
  }
}
