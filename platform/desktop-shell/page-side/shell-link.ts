import type { ToPage, ToShell } from '../page-messages'
import { decode, encode } from '../wire'
import { PushListeners } from './push-listeners'

interface Waiting {
  resolve: (value: unknown) => void
  reject: (error: Error) => void
}

interface Unsent {
  message: string | Uint8Array<ArrayBuffer>
  /** The request that it is. */
  id?: number
}

const RECONNECT_AFTER_MS = 200

/**
 * The page's connection to the main process. It may break, for example when the computer sleeps:
 * requests stay open over that, and the shell answers them on the next connection.
 */
export class ShellLink {
  readonly pushes = new PushListeners()
  private readonly waiting = new Map<number, Waiting>()
  private readonly documentId = crypto.randomUUID()
  private unsent: Unsent[] = []
  private socket: WebSocket | undefined
  private lastId = 0

  connect(key: string): void {
    const socket = new WebSocket(`ws://${location.host}/?key=${key}`)
    socket.binaryType = 'arraybuffer'
    socket.onopen = () => {
      // What is sent only now can't have been lost.
      const fresh = new Set(this.unsent.map(({ id }) => id))
      const waiting = [...this.waiting.keys()].filter(id => !fresh.has(id))
      socket.send(encode({ type: 'hello', document: this.documentId, waiting } satisfies ToShell))
      for (const { message } of this.unsent) socket.send(message)
      this.unsent = []
      this.socket = socket
    }
    socket.onmessage = event => {
      // The shell alone holds the other end of this socket and writes only `ToPage`.
      this.receive(decode(typeof event.data === 'string' ? event.data : new Uint8Array(event.data)) as ToPage)
    }
    socket.onclose = () => {
      this.socket = undefined
      setTimeout(() => this.connect(key), RECONNECT_AFTER_MS)
    }
  }

  ask(channel: string, ...args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++this.lastId
      this.send({ type: 'ask', id, channel, args })
      this.waiting.set(id, { resolve, reject })
    })
  }

  tell(channel: string, ...args: unknown[]): void {
    this.send({ type: 'ask', channel, args })
  }

  private send(request: Extract<ToShell, { type: 'ask' }>): void {
    const message = encode(request)
    if (this.socket?.readyState === WebSocket.OPEN) this.socket.send(message)
    else this.unsent.push({ message, id: request.id })
  }

  private receive(message: ToPage): void {
    if (message.type === 'push') {
      this.pushes.deliver(message.channel, message.args)
      return
    }
    const request = this.waiting.get(message.id)
    this.waiting.delete(message.id)
    if (message.type === 'answer') request?.resolve(message.value)
    else request?.reject(new Error(message.message))
  }
}
