/*
 * Passes calls to a worker thread and matches its answers to them by number. The worker starts
 * with the first message, and after a death the next call starts another. Once no call has settled
 * for the idle time, the search indexes are flushed and the thread is stopped, unless a question
 * came meanwhile.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { log } from '../logging/product-log'
import type { OperationName, ThreadMessage, ThreadRequest } from './thread-operations'

/** Below the application's folder. */
export const KNOWLEDGE_THREAD_FILE = 'dist/main/knowledge-thread.js'

const IDLE_MS = 5 * 60_000
const LONGEST_END_MS = 2_000

export interface KnowledgeThread {
  call(name: OperationName, input: unknown[]): Promise<unknown>
  /** For good. */
  end(): Promise<void>
}

/** Starts the thread when it is needed, and gives its memory back when it hasn't been for a while. */
export class KnowledgeThreadClient implements KnowledgeThread {
  private worker: Worker | undefined
  private readonly open = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  private lastId = 0
  private idleTimer: NodeJS.Timeout | undefined
  private hasEnded = false

  constructor(private readonly script: string) {}

  async call(name: OperationName, input: unknown[]): Promise<unknown> {
    if (this.hasEnded) throw new Error('程序正在退出，本地知识库已关闭。')
    try {
      return await this.send(name, input)
    } finally {
      clearTimeout(this.idleTimer)
      this.idleTimer = setTimeout(() => this.rest(), IDLE_MS).unref()
    }
  }

  async end(): Promise<void> {
    // Set before the flush, so new calls are refused while the flush itself, which goes straight
    // to `send`, still gets through.
    this.hasEnded = true
    await Promise.race([this.flush(), pause(LONGEST_END_MS, undefined, { ref: false })])
    this.stop()
  }

  private async rest(): Promise<void> {
    // The call that is still open sets the timer again when it settles.
    if (this.open.size > 0) return
    const flushId = this.lastId + 1
    await this.flush()
    // If the last id was 7, the flush takes 8; a question during it takes 9, and the thread stays.
    // Without a worker nothing is sent, so the ids differ too.
    if (this.lastId === flushId) this.stop()
  }

  private async flush(): Promise<void> {
    // It fails only when the thread dies, which is logged; the next question then rebuilds the index.
    if (this.worker) await this.send('flushSearchIndexes', []).catch(() => {})
  }

  private send(name: OperationName, input: unknown[]): Promise<unknown> {
    this.worker ??= this.start()
    const id = ++this.lastId
    this.worker.postMessage({ id, name, input } satisfies ThreadRequest)
    return new Promise((resolve, reject) => this.open.set(id, { resolve, reject }))
  }

  private start(): Worker {
    const worker = new Worker(this.script, { execArgv: [] })
    worker.on('message', (message: ThreadMessage) => {
      if ('warning' in message) return log.warn(message.warning, message.details)
      const call = this.open.get(message.id)
      this.open.delete(message.id)
      if ('failure' in message) call?.reject(new Error(message.failure))
      else call?.resolve(message.value)
    })
    worker.on('error', error => log.error('[knowledge] the thread has died:', error))
    worker.once('exit', () => {
      // A worker that was stopped on purpose may exit after its successor has started, whose open
      // calls must not be rejected.
      if (this.worker === worker) this.stop()
    })
    return worker
  }

  private stop(): void {
    void this.worker?.terminate()
    this.worker = undefined
    for (const { reject } of this.open.values()) reject(new Error('本地知识库处理中断，请重试。'))
    this.open.clear()
  }
}
