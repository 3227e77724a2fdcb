import { createReadStream } from 'node:fs'
import { realpath, stat } from 'node:fs/promises'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { extname, join, relative, sep } from 'node:path'
import type { Duplex } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { App_Name, PAGE_ORIGIN } from '../../../common/app-constants'

const HOST = new URL(PAGE_ORIGIN).host
const OPENING = '/opening'

// Every program on this computer reaches the port, and none may use up the file descriptors of ours.
const MOST_CONNECTIONS = 200
const LONGEST_SILENCE_MS = 30_000

/** An empty page that a new window shows until its own page is ready to load. */
export const openingAddress = (name: number): string => `${PAGE_ORIGIN}${OPENING}?${name}`
export const isOpeningAddress = (url: string): boolean => url.startsWith(`${PAGE_ORIGIN}${OPENING}?`)

const TYPES: Readonly<Record<string, string>> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.pdf': 'application/pdf',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.txt': 'text/plain; charset=utf-8',
  '.webp': 'image/webp',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
}

/**
 * Scripts come from our own files only: never inline, from a text (`eval`) or WebAssembly. Documents that a page
 * shows in a frame inherit this. Cloud, file store and previews may lie on any web address.
 */
const CONTENT_POLICY = [
  "default-src 'self'",
  "script-src 'self'",
  "worker-src 'self' blob:",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' http: https: data: blob:",
  "media-src 'self' http: https: data: blob:",
  "font-src 'self' data:",
  "connect-src 'self' http: https: ws: wss: data: blob:",
  "frame-src 'self' blob: data:",
  "object-src 'none'",
  "base-uri 'self'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join('; ')

const HEADERS = {
  'Content-Security-Policy': CONTENT_POLICY,
  'X-Content-Type-Options': 'nosniff',
  'Referrer-Policy': 'no-referrer',
  'Cross-Origin-Resource-Policy': 'same-origin',
  'Cache-Control': 'no-cache',
}

export type UpgradeListener = (request: IncomingMessage, socket: Duplex, head: Buffer) => void

/** Who waits longer than usual reads why. A busy main process can't tell it, but the page's style can. */
const openingPage = (icon: string) => `<!doctype html><meta charset="utf-8"><title>${App_Name}</title>${icon}<style>
body { height: 100vh; margin: 0; display: grid; place-content: center; text-align: center; font: 15px system-ui }
p { margin: 4px; color: #767676; animation: show 1s 2s both }
p + p { font-size: 13px; animation-delay: 6s }
@keyframes show { from { opacity: 0 } }
</style><p>正在打开 ${App_Name}，请稍候…<p>数据较多，或者需要修复时，会多等一会儿。`

/** Gives the pages their files, on the loopback address. It only reads, whatever the request says. */
export class PageServer {
  /** The picture that stands for the windows in the task bar. */
  icon: string | undefined
  private server: Server | undefined
  private noteOpening = () => {}
  /** A first window has the page that it opens with. */
  readonly opened = new Promise<void>(resolve => {
    this.noteOpening = resolve
  })

  constructor(
    private readonly folder: string,
    private readonly onUpgrade: UpgradeListener,
  ) {}

  async listen(): Promise<number> {
    const server = createServer((request, response) => {
      this.answer(request, response).catch(() => refuse(response, 500))
    })
    this.server = server
    server.maxConnections = MOST_CONNECTIONS
    server.timeout = LONGEST_SILENCE_MS
    server.on('upgrade', (request, socket, head) => {
      if (request.headers.host === HOST) this.onUpgrade(request, socket, head)
      else socket.destroy()
    })
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject)
      server.listen(0, '127.0.0.1', resolve)
    })
    return (server.address() as AddressInfo).port
  }

  close(): void {
    this.server?.close()
    this.server?.closeAllConnections()
  }

  /** The address of a file in the pages folder. */
  addressOf(path: string): string {
    const inside = relative(this.folder, path)
    if (inside.startsWith('..') || join(this.folder, inside) !== path) {
      throw new Error(`The page lies outside the pages folder: ${path}`)
    }
    const address = inside === 'index.html' ? '' : inside.split(sep).map(encodeURIComponent).join('/')
    return `${PAGE_ORIGIN}/${address}`
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Another name for this address would let a foreign web page read along.
    if (request.headers.host !== HOST) return refuse(response, 403)
    if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(response, 405)
    const { pathname } = new URL(request.url ?? '/', PAGE_ORIGIN)
    if (pathname === OPENING) {
      response.writeHead(200, { ...HEADERS, 'Content-Type': TYPES['.html'] })
      // The first window opens before anybody has named the icon, and Chromium would ask for it in vain.
      response.end(openingPage(this.icon ? '' : '<link rel="icon" href="data:,">'), this.noteOpening)
      return
    }
    const path = pathname === '/favicon.ico' && this.icon ? this.icon : await this.find(pathname)
    const file = path ? await stat(path).catch(() => undefined) : undefined
    if (!path || !file?.isFile()) return refuse(response, 404)
    response.writeHead(200, {
      ...HEADERS,
      'Content-Type': TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream',
      'Content-Length': file.size,
    })
    if (request.method === 'HEAD') response.end()
    // A reader that has left would never close the file.
    else if (!response.destroyed) await pipeline(createReadStream(path), response)
  }

  /** Nothing when the file is missing or a link leads out of the folder. */
  private async find(pathname: string): Promise<string | undefined> {
    try {
      const folder = await realpath(this.folder)
      const path = await realpath(join(folder, decodeURIComponent(pathname === '/' ? 'index.html' : pathname)))
      return path.startsWith(folder + sep) ? path : undefined
    } catch {
      return undefined
    }
  }
}

function refuse(response: ServerResponse, status: number): void {
  if (!response.headersSent) response.writeHead(status, HEADERS)
  response.end()
}
