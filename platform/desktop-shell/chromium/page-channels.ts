import { randomBytes } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'
import { z } from 'zod'
import { PAGE_ORIGIN } from '../../../common/app-constants'
import type { ChannelHandler, ShellChannels, ShellPage } from '../types'
import { decode, LARGEST_MESSAGE } from '../wire'
import { PageLink } from './page-link'

const Hello = z.object({ type: z.literal('hello'), document: z.string(), waiting: z.array(z.number()) })
const Ask = z.object({
  type: z.literal('ask'),
  id: z.number().optional(),
  channel: z.string(),
  args: z.array(z.unknown()),
})

/** Requests and pushes over one socket for each page. */
export class PageChannels implements ShellChannels {
  private readonly handlers = new Map<string, ChannelHandler>()
  private readonly pages = new Map<string, { page: ShellPage; link: PageLink }>()
  private readonly sockets = new WebSocketServer({
    noServer: true,
    maxPayload: LARGEST_MESSAGE,
    perMessageDeflate: false,
  })

  handle(channel: string, handler: ChannelHandler): void {
    if (this.handlers.has(channel)) throw new Error(`The channel "${channel}" has a handler already.`)
    this.handlers.set(channel, handler)
  }

  removeHandler(channel: string): void {
    this.handlers.delete(channel)
  }

  /** Lets a page connect. The key belongs into its bridge script and nowhere else. */
  admit(page: ShellPage): { key: string; link: PageLink } {
    const key = randomBytes(32).toString('base64url')
    const link = new PageLink()
    this.pages.set(key, { page, link })
    return { key, link }
  }

  dismiss(key: string): void {
    this.pages.get(key)?.link.close()
    this.pages.delete(key)
  }

  /** Any program on this computer reaches the port; only our own pages have key and origin. */
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    // Whoever leaves before the answer must not end the program.
    socket.on('error', () => socket.destroy())
    const [, key = ''] = /^\/\?key=([\w-]+)$/.exec(request.url ?? '') ?? []
    const entry = this.pages.get(key)
    if (!entry || request.headers.origin !== PAGE_ORIGIN) {
      socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n')
      return
    }
    this.sockets.handleUpgrade(request, socket, head, connection => this.serve(connection, entry.page, entry.link))
  }

  private serve(socket: WebSocket, page: ShellPage, link: PageLink): void {
    // A broken message or connection ends the socket; the page then comes back.
    socket.on('error', () => socket.terminate())
    socket.once('message', (first: Buffer, isBinary) => {
      const hello = Hello.safeParse(read(first, isBinary))
      if (!hello.success) {
        socket.terminate()
        return
      }
      link.connect(socket, hello.data.document, hello.data.waiting)
      socket.on('message', (data: Buffer, binary) => {
        const message = Ask.safeParse(read(data, binary))
        if (!message.success) return
        const { id, channel, args } = message.data
        const outcome = this.run(page, channel, args)
        if (id === undefined) outcome.catch(() => {})
        else void link.answer(id, outcome)
      })
    })
  }

  private async run(page: ShellPage, channel: string, args: unknown[]): Promise<unknown> {
    const handler = this.handlers.get(channel)
    if (!handler) throw new Error(`The channel "${channel}" has no handler.`)
    return handler({ page }, ...args)
  }
}

function read(data: Buffer, isBinary: boolean): unknown {
  try {
    return decode(isBinary ? data : data.toString())
  } catch {
    return undefined
  }
}
