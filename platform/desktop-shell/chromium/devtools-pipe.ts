import type { Readable, Writable } from 'node:stream'

// biome-ignore lint/suspicious/noExplicitAny: each protocol event has its own record; the subscriber names it.
type EventListener = (params: any) => void

interface Message {
  id?: number
  method?: string
  params?: unknown
  result?: unknown
  error?: { message: string }
  sessionId?: string
}

/** One end of the protocol: the browser itself, or one page in it. */
export interface DevToolsSession {
  send<T = unknown>(method: string, params?: object): Promise<T>
  on<T>(event: string, listener: (params: T) => void): () => void
}

/** On a pipe, the protocol's messages are JSON texts, each ended by a zero byte. */
export function readMessages(input: Readable, receive: (text: string) => void): void {
  let unfinished: Buffer[] = []
  input.on('data', (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      unfinished.push(chunk.subarray(start, end))
      const text = Buffer.concat(unfinished).toString()
      unfinished = []
      start = end + 1
      receive(text)
    }
    if (start < chunk.length) unfinished.push(chunk.subarray(start))
  })
}

/** Chromium's DevTools protocol over two pipes. */
export class DevToolsPipe implements DevToolsSession {
  private readonly waiting = new Map<number, { resolve: (value: never) => void; reject: (error: Error) => void }>()
  private readonly listeners = new Map<string, Set<EventListener>>()
  private lastId = 0
  private closed = false

  constructor(
    private readonly output: Writable,
    input: Readable,
  ) {
    readMessages(input, text => this.receive(JSON.parse(text)))
    input.on('close', () => this.fail())
    // A broken pipe means that Chromium is gone; `close` of the other pipe tells that already.
    output.on('error', () => this.fail())
  }

  send<T>(method: string, params: object = {}, sessionId?: string): Promise<T> {
    if (this.closed) return Promise.reject(new Error('Chromium has ended.'))
    const id = ++this.lastId
    this.output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    return new Promise<T>((resolve, reject) => this.waiting.set(id, { resolve, reject }))
  }

  on<T>(event: string, listener: (params: T) => void, sessionId = ''): () => void {
    const key = `${sessionId} ${event}`
    const listeners = this.listeners.get(key) ?? new Set()
    this.listeners.set(key, listeners.add(listener))
    return () => void listeners.delete(listener)
  }

  session(sessionId: string): DevToolsSession {
    return {
      send: (method, params) => this.send(method, params, sessionId),
      on: (event, listener) => this.on(event, listener, sessionId),
    }
  }

  /** Chromium takes the end of its pipe as the wish to close in good order. */
  close(): void {
    this.output.end()
  }

  private receive({ id, method, params, result, error, sessionId = '' }: Message): void {
    if (id === undefined) {
      for (const listener of [...(this.listeners.get(`${sessionId} ${method}`) ?? [])]) listener(params)
      return
    }
    const request = this.waiting.get(id)
    this.waiting.delete(id)
    if (error) request?.reject(new Error(error.message))
    else request?.resolve(result as never)
  }

  private fail(): void {
    this.closed = true
    for (const { reject } of this.waiting.values()) reject(new Error('Chromium has ended.'))
    this.waiting.clear()
  }
}
