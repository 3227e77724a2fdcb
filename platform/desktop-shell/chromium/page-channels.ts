import { randomBytes } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { PAGE_ORIGIN } from '../../../common/app-constants'
import type { ChannelHandler, ShellChannels, ShellPage } from '../types'
import { PageLink } from './page-link'

/** Requests and pushes over one socket for each page. */
export class PageChannels implements ShellChannels {
  private readonly handlers = new Map<string, ChannelHandler>()
  private readonly pages = new Map<string, { page: ShellPage; link: PageLink }>()
  private readonly closing = new Set<Promise<void>>()

  handle(channel: string, handler: ChannelHandler): void {
    if (this.handlers.has(channel)) throw new Error(`The channel "${channel}" has a handler already.`)
    this.handlers.set(channel, handler)
  }

  removeHandler(channel: string): void {
    this.handlers.delete(channel)
  }

  async drain(): Promise<void> {
    await Promise.all(this.closing)
  }

  /** Lets a page connect. The key belongs into its bridge script and nowhere else. */
  admit(page: ShellPage): { key: string; link: PageLink } {
    const key = randomBytes(32).toString('base64url')
    const link = new PageLink()
    this.pages.set(key, { page, link })
    return { key, link }
  }

  dismiss(key: string): void {
    const link = this.pages.get(key)?.link
    if (!link) return
    this.pages.delete(key)
    const closed = link.close().finally(() => this.closing.delete(closed))
    this.closing.add(closed)
  }

  /** Any program on this computer reaches the port; only our own pages have key and origin. */
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    // Whoever leaves before the answer must not end the program.
    socket.on('error', () => socket.destroy())
    const [, key = ''] = /^\/\?key=([\w-]+)$/.exec(request.url ?? '') ?? []
    const entry = this.pages.get(key)
    if (!entry || request.headers.origin !== PAGE_ORIGIN) {
      socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n', () => socket.destroy())
      return
    }
    const { page, link } = entry
    // Loaded only now: its packages would hold back the start of Chromium.
    import('./page-socket')
      .then(({ acceptPageSocket }) =>
        acceptPageSocket({ request, socket, head }, link, (channel, args) => this.run(page, channel, args)),
      )
      .catch(() => socket.destroy())
  }

  private async run(page: ShellPage, channel: string, args: unknown[]): Promise<unknown> {
    const handler = this.handlers.get(channel)
    if (!handler) throw new Error(`The channel "${channel}" has no handler.`)
    return handler({ page }, ...args)
  }
}
