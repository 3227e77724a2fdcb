/*
 * Answers HTTP requests below `/json` and WebSocket upgrades below `/devtools`, both over the one
 * shared pipe. A client reads a `webSocketDebuggerUrl` from the JSON and comes back with it as an
 * upgrade, which gets its own session through `pipe.connect`. The JSON answers come from the
 * keeper's own commands through `pipe.ask`. Both ways turn away web pages first.
 */
import { createServer, type IncomingMessage } from 'node:http'
import { type AddressInfo, isIP, type Socket } from 'node:net'
import type { SharedPipe } from './shared-pipe'

interface Target {
  targetId: string
  type: string
  title: string
  url: string
}

/**
 * A port such as Chrome itself would open, for libraries that know no other way in. Any program and user of this computer
 * can come in by it; web pages cannot.
 */
export async function openPlainPort(pipe: SharedPipe): Promise<{ port: number; close(): void }> {
  // Kept by hand because `server.close()` only stops new connections, and upgraded ones would live
  // on.
  const connections = new Set<Socket>()
  const server = createServer(async (request, response) => {
    // `port` is set further down, before a request can arrive. A command that Chrome refuses, such
    // as one for an unknown tab, ends as null and so as a 404.
    const answer = isFromWebPage(request) ? null : await answerTo(request, pipe, port).catch(() => null)
    response.writeHead(answer ? 200 : 404, { 'Content-Type': 'application/json; charset=UTF-8' })
    response.end(JSON.stringify(answer))
  })
  server.on('connection', connection => {
    connections.add(connection.once('close', () => connections.delete(connection)))
  })
  server.on('upgrade', (request, connection, head) => {
    // `/devtools/page/AB12` gives `page` and `AB12`. For `browser` the rest is ignored, and other
    // paths leave `kind` undefined.
    const [, kind, id] = /^\/devtools\/(browser|page)\/?([^/]*)$/.exec(request.url ?? '') ?? []
    if (!kind || isFromWebPage(request)) return connection.destroy()
    void pipe.connect(request, connection, head, kind === 'page' ? id : undefined)
  })
  await new Promise<void>((done, fail) => server.once('error', fail).listen(0, '127.0.0.1', done))
  const { port } = server.address() as AddressInfo
  return {
    port,
    close() {
      server.close()
      for (const connection of connections) connection.destroy()
    },
  }
}

/** A page can't hide its origin, nor, when its host name leads to this computer, that name. */
function isFromWebPage({ headers }: IncomingMessage): boolean {
  const host = headers.host?.replace(/:\d+$/, '') ?? ''
  return headers.origin !== undefined || (host !== 'localhost' && isIP(host) === 0)
}

async function answerTo({ method, url = '' }: IncomingMessage, pipe: SharedPipe, port: number): Promise<unknown> {
  const { pathname, search } = new URL(url, 'http://localhost')
  // `/json/close/AB12` splits into an empty string, `json`, `close` and `AB12`.
  const [, json, action, targetId] = pathname.split('/')
  if (json !== 'json') return null
  const socket = `ws://127.0.0.1:${port}/devtools`
  const list = async () => {
    const { targetInfos } = await pipe.ask<{ targetInfos: Target[] }>('Target.getTargets')
    return targetInfos.map(({ targetId, type, title, url }) => {
      return { id: targetId, type, title, url, description: '', webSocketDebuggerUrl: `${socket}/page/${targetId}` }
    })
  }
  switch (action) {
    case 'version': {
      const version = await pipe.ask<Record<string, string>>('Browser.getVersion')
      return {
        Browser: version.product,
        'Protocol-Version': version.protocolVersion,
        'User-Agent': version.userAgent,
        'V8-Version': version.jsVersion,
        'WebKit-Version': `537.36 (${version.revision})`,
        webSocketDebuggerUrl: `${socket}/browser`,
      }
    }
    // `/json` has no third part, and `/json/` has an empty one.
    case undefined:
    case '':
    case 'list':
      return list()
    case 'new': {
      // As a picture's address, a web page could ask for the rest without its origin.
      if (method !== 'PUT') return null
      const url = decodeURIComponent(search.slice(1)) || 'about:blank'
      const created = await pipe.ask<{ targetId: string }>('Target.createTarget', { url })
      // Chrome answers with the id alone, so the full entry is looked up in a fresh list.
      return (await list()).find(({ id }) => id === created.targetId)
    }
    case 'activate':
      return pipe.ask('Target.activateTarget', { targetId })
    case 'close':
      return pipe.ask('Target.closeTarget', { targetId })
    default:
      return null
  }
}
