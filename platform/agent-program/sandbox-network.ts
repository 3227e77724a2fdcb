import { mkdtempSync, rmSync } from 'node:fs'
import { createServer, request, type Server } from 'node:http'
import { isIP, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openConnection } from '../proxy/open-connection'
import { proxyFor } from '../proxy/proxy-choice'
import type { CommandLine, SandboxNetwork } from './sandbox'

const SOCKET = 'proxy.sock'

/**
 * Listens inside the closed network and hands every connection to the proxy's socket outside.
 * Arguments: the socket, then the command that runs meanwhile. Channel 3 belongs to the command.
 */
const RELAY = `
const net = require('node:net')
const [socket, command, ...args] = process.argv.slice(1)
const relay = net.createServer(inner => {
  const outer = net.connect(socket)
  inner.pipe(outer).pipe(inner)
  inner.on('error', () => outer.destroy())
  outer.on('error', () => inner.destroy())
})
relay.listen(0, '127.0.0.1', () => {
  const address = 'http://127.0.0.1:' + relay.address().port
  const env = { ...process.env }
  for (const name of ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY']) env[name] = env[name.toLowerCase()] = address
  env.NO_PROXY = env.no_proxy = 'localhost,127.0.0.1,::1'
  const child = require('node:child_process').spawn(command, args, { env, stdio: ['inherit', 'inherit', 'inherit', 'inherit'] })
  child.on('error', error => { console.error(error.message); process.exit(127) })
  child.on('exit', (code, signal) => process.exit(code ?? 128 + require('node:os').constants.signals[signal]))
})
`

/** Whether a host is one of the domains. "*.example.com" stands for everything below example.com. */
export function isAllowedDomain(host: string, allowedDomains: string[]): boolean {
  const name = host.toLowerCase().replace(/\.$/, '')
  return allowedDomains.some(entry => {
    const domain = entry.toLowerCase()
    return domain.startsWith('*.') ? name.endsWith(domain.slice(1)) : name === domain
  })
}

/** A proxy that lets sandboxed commands reach the allowed domains and nothing else. Ends with this program. */
export class DomainProxy {
  private constructor(
    private readonly server: Server,
    readonly network: SandboxNetwork,
  ) {}

  static async start(allowedDomains: string[], env: NodeJS.ProcessEnv, platform = process.platform) {
    const server = createProxyServer(allowedDomains, env)
    // A port of this machine is out of reach for a closed network on Linux, a socket file is not.
    const socketFolder =
      platform === 'linux' ? mkdtempSync(join(tmpdir(), `korvane-network-korvane${process.pid}-`)) : undefined
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject)
      if (socketFolder) server.listen(join(socketFolder, SOCKET), resolve)
      else server.listen(0, '127.0.0.1', resolve)
    })
    // The program ends when its work is done, not when nobody needs a proxy any more.
    server.unref()
    if (socketFolder) {
      process.once('exit', () => rmSync(socketFolder, { recursive: true, force: true }))
      return new DomainProxy(server, { socketFolder })
    }
    const address = server.address()
    return new DomainProxy(server, { port: typeof address === 'object' && address ? address.port : 0 })
  }

  /** The command with a way to this proxy. */
  connect(inner: CommandLine): CommandLine {
    if ('socketFolder' in this.network) {
      const socket = join(this.network.socketFolder, SOCKET)
      return { ...inner, command: process.execPath, args: ['-e', RELAY, socket, inner.command, ...inner.args] }
    }
    const address = `http://127.0.0.1:${this.network.port}`
    const names = ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY'].flatMap(name => [name, name.toLowerCase()])
    const settings = names.map(name => `${name}=${address}`)
    return { ...inner, command: '/usr/bin/env', args: [...settings, inner.command, ...inner.args] }
  }

  close(): void {
    this.server.closeAllConnections()
    this.server.close()
    if ('socketFolder' in this.network) rmSync(this.network.socketFolder, { recursive: true, force: true })
  }
}

function createProxyServer(allowedDomains: string[], env: NodeJS.ProcessEnv): Server {
  const refusal = (host: string) =>
    `The network policy of this computer blocks ${host}. Allowed: ${allowedDomains.join(', ')}.\n`

  const server = createServer((incoming, outgoing) => {
    const url = URL.canParse(incoming.url ?? '') ? new URL(incoming.url ?? '') : undefined
    if (url?.protocol !== 'http:') return outgoing.writeHead(400).end()
    if (!isAllowedDomain(url.hostname, allowedDomains)) return outgoing.writeHead(403).end(refusal(url.hostname))
    const port = Number(url.port || 80)
    reach(url.hostname, port, env).then(
      socket => {
        // The host in the header decides at a shared server, so it must be the one that was checked.
        const headers = { ...incoming.headers, host: url.host, connection: 'close' }
        const { method } = incoming
        const onward = request({ createConnection: () => socket, method, path: url.pathname + url.search, headers })
        onward.on('response', answer => {
          outgoing.writeHead(answer.statusCode ?? 502, answer.headers)
          answer.pipe(outgoing)
        })
        onward.on('error', () => outgoing.destroy())
        outgoing.on('close', () => socket.destroy())
        incoming.pipe(onward)
      },
      (error: Error) => outgoing.writeHead(502).end(`${error.message}\n`),
    )
  })
  server.on('connect', (incoming, client: Socket, head: Buffer) => {
    client.on('error', () => {})
    const [, host = '', port] = /^\[?(.*?)\]?:(\d+)$/.exec(incoming.url ?? '') ?? []
    if (!isAllowedDomain(host, allowedDomains)) {
      client.end(`HTTP/1.1 403 Forbidden\r\ncontent-type: text/plain\r\n\r\n${refusal(host)}`)
      return
    }
    reach(host, Number(port), env).then(
      socket => {
        client.write('HTTP/1.1 200 Connection Established\r\n\r\n')
        if (head.length > 0) socket.write(head)
        socket.on('error', () => client.destroy())
        client.on('close', () => socket.destroy())
        client.pipe(socket).pipe(client)
      },
      () => client.end('HTTP/1.1 502 Bad Gateway\r\n\r\n'),
    )
  })
  return server
}

/** Through the user's own proxy where one is set. A tunnel can carry anything, so all count as https. */
async function reach(host: string, port: number, env: NodeJS.ProcessEnv): Promise<Socket> {
  const url = new URL(`https://${isIP(host) === 6 ? `[${host}]` : host}:${port}`)
  return openConnection(host, port, proxyFor(url, env))
}
