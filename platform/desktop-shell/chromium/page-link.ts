import { setTimeout as sleep } from 'node:timers/promises'
import type { WebSocket } from 'ws'
import { errorText } from '../../../common/error-text'
import type { ToPage } from '../page-messages'
import { encode } from '../wire'

interface Unsent {
  message: string | Uint8Array
  /** The request that this answers. */
  id?: number
}

/** More than that is only held back for a page that no longer lives. */
const MOST_UNSENT = 10_000
/** A request that runs longer than that is work of its own, and no last word of a closing page. */
const RECENT_MS = 2_000
const LONGEST_CLOSING_MS = 5_000

/** The main process's end of one page's connection. What can't be sent now waits for the page's next connection. */
export class PageLink {
  private socket: WebSocket | undefined
  private documentId = ''
  private readonly running = new Set<number>()
  /** Requests at work, with or without an answer to send, and when each began. */
  private readonly work = new Map<Promise<unknown>, number>()
  private unsent: Unsent[] = []

  /** A new connection, of the same document or of the one that took its place. */
  connect(socket: WebSocket, documentId: string, waiting: readonly number[]): void {
    this.socket?.terminate()
    this.socket = socket
    socket.once('close', () => {
      if (this.socket === socket) this.socket = undefined
    })
    const isNew = documentId !== this.documentId
    this.documentId = documentId
    if (isNew) {
      this.running.clear()
      this.unsent = this.unsent.filter(({ id }) => id === undefined)
    }
    const held = this.unsent
    this.unsent = []
    for (const { message } of held) socket.send(message)
    const answered = new Set(held.map(({ id }) => id))
    for (const id of waiting) {
      // The request or its answer was lost with the old connection. Doing it again could do it twice.
      if (!this.running.has(id) && !answered.has(id)) {
        this.send({ type: 'failure', id, message: '与主程序的连接中断，请重试。' })
      }
    }
  }

  push(channel: string, args: unknown[]): void {
    this.send({ type: 'push', channel, args })
  }

  /** Notes a request of the page, so that closing can wait for it. */
  follow(outcome: Promise<unknown>): void {
    const ended = outcome.catch(() => {}).finally(() => this.work.delete(ended))
    this.work.set(ended, Date.now())
  }

  /** Sends the outcome of a request, unless another document has taken the page meanwhile. */
  async answer(id: number, outcome: Promise<unknown>): Promise<void> {
    const { documentId } = this
    this.running.add(id)
    const reply = await outcome.then<ToPage, ToPage>(
      value => ({ type: 'answer', id, value }),
      error => ({ type: 'failure', id, message: errorText(error) }),
    )
    if (documentId !== this.documentId) return
    this.running.delete(id)
    try {
      this.send(reply)
    } catch (error) {
      this.send({ type: 'failure', id, message: errorText(error) })
    }
  }

  /** A closing page may still save something: it is heard until it hangs up, and what it asked is waited for. */
  async close(): Promise<void> {
    const { socket } = this
    const since = Date.now() - RECENT_MS
    const finish = async () => {
      if (socket) await new Promise(resolve => socket.once('close', resolve))
      await Promise.all([...this.work].filter(([, begunAt]) => begunAt >= since).map(([ended]) => ended))
    }
    await Promise.race([finish(), sleep(LONGEST_CLOSING_MS, undefined, { ref: false })])
    socket?.terminate()
    this.unsent = []
  }

  private send(message: ToPage): void {
    const encoded = encode(message)
    if (this.socket?.readyState === this.socket?.OPEN && this.socket) {
      this.socket.send(encoded)
      return
    }
    this.unsent.push({ message: encoded, id: message.type === 'push' ? undefined : message.id })
    if (this.unsent.length > MOST_UNSENT) this.unsent.shift()
  }
}
