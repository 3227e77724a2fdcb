import type { IncomingMessage } from 'node:http'
import type { Duplex, Readable, Writable } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'
import { readMessages } from '../../desktop-shell/chromium/devtools-pipe'

/** A file that a page gets travels in one message. */
const LONGEST_MESSAGE = 256 * 1024 * 1024
const UNKNOWN_SESSION = { code: -32001, message: 'Session with given id not found.' }

interface Client {
  /** The session that its messages belong to when they name none. */
  root: string
  socket?: WebSocket
  /** Tabs that are none of its business. It never hears of them. */
  hidden?: ReadonlySet<string>
}

interface Message {
  id?: number
  method?: string
  params?: { sessionId?: string; targetInfo?: { targetId: string } }
  sessionId?: string
  result?: unknown
  error?: { message: string }
}

/**
 * Chrome's one DevTools pipe, for any number of clients. Each has a session of its own in Chrome, and hears only of what
 * it has attached to from there, as if it had Chrome alone.
 */
export class SharedPipe {
  private readonly owners = new Map<string, Client>()
  private readonly waiting = new Map<number, { resolve(result: never): void; reject(error: Error): void }>()
  private readonly sockets = new WebSocketServer({ noServer: true, maxPayload: LONGEST_MESSAGE })
  private lastId = 0

  constructor(
    private readonly output: Writable,
    input: Readable,
  ) {
    // A broken pipe means that Chrome is gone, and its exit tells that.
    output.on('error', () => {})
    readMessages(input, text => this.receive(text))
  }

  /** The numbers of the keeper's own commands are negative, so that no client's answer is taken for theirs. */
  ask<Result>(method: string, params: object = {}, sessionId?: string): Promise<Result> {
    const id = --this.lastId
    this.write({ id, method, params, sessionId })
    return new Promise((resolve, reject) => this.waiting.set(id, { resolve, reject }))
  }

  /** Lets a client talk to the browser, or to one page in it. The connection opens once Chrome has agreed. */
  async connect(
    request: IncomingMessage,
    connection: Duplex,
    head: Buffer,
    targetId?: string,
    hidden?: ReadonlySet<string>,
  ): Promise<void> {
    connection.on('error', () => {})
    const attached = targetId
      ? this.ask<{ sessionId: string }>('Target.attachToTarget', { targetId, flatten: true })
      : this.ask<{ sessionId: string }>('Target.attachToBrowserTarget')
    const root = await attached.then(({ sessionId }) => sessionId).catch(() => undefined)
    if (!root) return void connection.destroy()
    const client: Client = { root, hidden }
    this.owners.set(root, client)
    if (connection.destroyed) return this.letGo(client)
    connection.once('close', () => this.letGo(client))
    this.sockets.handleUpgrade(request, connection, head, socket => {
      client.socket = socket.on('error', () => {}).on('message', data => this.forward(String(data), client, socket))
    })
  }

  /** For a run in a Chrome where the user is at work: one open dialog there would keep it from attaching at all. */
  async connectBesideTabs(request: IncomingMessage, connection: Duplex, head: Buffer): Promise<void> {
    const { targetInfos } = await this.ask<{ targetInfos: { targetId: string }[] }>('Target.getTargets')
    const tabs = new Set(targetInfos.map(({ targetId }) => targetId))
    await this.connect(request, connection, head, undefined, tabs)
  }

  /** What was attached below its session goes with it, and pages that were waiting for it go on. */
  private letGo(client: Client): void {
    for (const [sessionId, owner] of this.owners) if (owner === client) this.owners.delete(sessionId)
    this.ask('Target.detachFromTarget', { sessionId: client.root }).catch(() => {})
  }

  private forward(text: string, client: Client, socket: WebSocket): void {
    const message = readMessage(text)
    const { id, sessionId = client.root } = message ?? {}
    if (!message) socket.close()
    else if (this.owners.get(sessionId) === client) this.write({ ...message, sessionId })
    else socket.send(JSON.stringify({ id, sessionId, error: UNKNOWN_SESSION }))
  }

  private write(message: object): void {
    this.output.write(`${JSON.stringify(message)}\0`)
  }

  private receive(text: string): void {
    const { sessionId, ...message }: Message = JSON.parse(text)
    const client = this.owners.get(sessionId ?? '')
    if (sessionId === undefined || (message.id ?? 0) < 0) this.settle(message)
    if (!client || (message.id ?? 0) < 0) return
    const { method, params } = message
    if (method === 'Target.attachedToTarget' && client.hidden?.has(params?.targetInfo?.targetId ?? '')) {
      this.ask('Target.detachFromTarget', { sessionId: params?.sessionId }, client.root).catch(() => {})
      return
    }
    if (method === 'Target.attachedToTarget' && params?.sessionId) this.owners.set(params.sessionId, client)
    if (method === 'Target.detachedFromTarget' && params?.sessionId) this.owners.delete(params.sessionId)
    client.socket?.send(sessionId === client.root ? JSON.stringify(message) : text)
  }

  private settle({ id = 0, method, params, result, error }: Message): void {
    // A page that is closed takes along the client that came for it alone.
    if (method === 'Target.detachedFromTarget') this.owners.get(params?.sessionId ?? '')?.socket?.close()
    const request = this.waiting.get(id)
    this.waiting.delete(id)
    if (error) request?.reject(new Error(error.message))
    else request?.resolve(result as never)
  }
}

function readMessage(text: string): Message | undefined {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
