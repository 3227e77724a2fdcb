/*
 * Forks a worker, hands it the PDF and collects one scope for each page message. Completion,
 * failure, abort and timeout all meet in `end`, which records the outcome and kills the worker.
 * The promise settles only once the worker has closed, so none outlives its call.
 */
import { fork } from 'node:child_process'
import { join } from 'node:path'
import { desktopShell } from '../../../platform/desktop-shell/main'
import { DOCUMENT_WORKER_MEMORY_MB } from '../../../platform/document-worker'
import { sha256 } from '../../../platform/sha256'
import type { RenderedScope } from '../ports'

/**
 * The time allowed between two pages, since each page that arrives starts the timer again.
 */
const PAGE_TIMEOUT_MS = 60_000

export type PdfWorkerMessage =
  | { type: 'page'; page: Pick<RenderedScope, 'pixelWidth' | 'pixelHeight' | 'payload'> }
  | { type: 'done' }
  | { type: 'failed'; message: string }

/** A stranger's PDF may take any time and memory, so a process of its own draws it. */
export function renderPdfScopes(bytes: Uint8Array, signal: AbortSignal): Promise<RenderedScope[]> {
  return new Promise((resolve, reject) => {
    const program = join(desktopShell().app.appPath, 'dist/main/pdf-page-worker.js')
    const worker = fork(program, {
      execArgv: [`--max-old-space-size=${DOCUMENT_WORKER_MEMORY_MB}`],
      // Our environment holds credentials.
      env: { LD_LIBRARY_PATH: process.env.LD_LIBRARY_PATH },
      serialization: 'advanced',
      stdio: 'ignore',
    })
    const scopes: RenderedScope[] = []
    let outcome: RenderedScope[] | Error | undefined
    // The first outcome stands, so whatever the kill itself brings about cannot replace it.
    const end = (result: RenderedScope[] | Error) => {
      outcome ??= result
      worker.kill('SIGKILL')
    }
    const timer = setTimeout(() => end(new Error(`等待渲染绘制超时：${nextKey()}`)), PAGE_TIMEOUT_MS)
    // Counts the pages already stored, so it must be read before the push: with none stored, the
    // next is `page-1`.
    const nextKey = () => `page-${scopes.length + 1}`
    signal.addEventListener('abort', () => end(signal.reason))
    worker.on('error', end)
    worker.on('message', (message: PdfWorkerMessage) => {
      if (message.type !== 'page') return end(message.type === 'done' ? scopes : new Error(message.message))
      const renderSha256 = sha256(message.page.payload)
      scopes.push({ scopeKind: 'pdf-page', scopeKey: nextKey(), ...message.page, renderSha256, findings: [] })
      timer.refresh()
    })
    worker.once('close', (code, signalName) => {
      clearTimeout(timer)
      // Without an outcome the worker ended by itself, for instance when its memory ran out, and
      // the pages collected so far are dropped.
      if (Array.isArray(outcome)) resolve(outcome)
      else reject(outcome ?? new Error(`PDF 渲染进程意外结束（${code ?? signalName}）`))
    })
    worker.send(bytes)
  })
}
