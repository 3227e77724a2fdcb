import { once } from 'node:events'
import { connect, isIP, type Socket } from 'node:net'
import querystring from 'node:querystring'
import { errorText } from '../../common/error-text'

const PATIENCE_MS = 30_000
const SOCKS_VERSIONS: Record<string, 4 | 5> = { 'socks4:': 4, 'socks4a:': 4, 'socks5:': 5, 'socks5h:': 5 }

const bareHost = (url: URL) => url.hostname.replace(/^\[|\]$/g, '')

/**
 * A connection to a host, through an http, https, socks4 or socks5 proxy where one is given. The proxy looks the name
 * up, since this machine may not know it. No failure quotes the proxy's address whole: it may hold a password.
 */
export async function openConnection(host: string, port: number, proxyAddress?: string): Promise<Socket> {
  if (!proxyAddress) {
    const socket = connect({ host, port })
    await once(socket, 'connect')
    return socket
  }
  if (!URL.canParse(proxyAddress)) throw new Error('The address of the proxy is no URL')
  const proxy = new URL(proxyAddress)
  const version = SOCKS_VERSIONS[proxy.protocol]
  return version ? throughSocks(host, port, proxy, version) : throughTunnel(host, port, proxy)
}

async function throughSocks(host: string, port: number, proxy: URL, type: 4 | 5): Promise<Socket> {
  const { SocksClient } = await import('socks')
  const { user, password } = credentialsOf(proxy)
  try {
    const { socket } = await SocksClient.createConnection({
      command: 'connect',
      destination: { host, port },
      proxy: { type, host: bareHost(proxy), port: Number(proxy.port || 1080), userId: user, password },
      timeout: PATIENCE_MS,
    })
    return socket
  } catch (error) {
    // The library's error carries its options, the password among them, so it is not kept as the cause.
    throw new Error(`The proxy ${proxy.host} failed: ${errorText(error)}`)
  }
}

async function throughTunnel(host: string, port: number, proxy: URL): Promise<Socket> {
  const { request } = await (proxy.protocol === 'https:' ? import('node:https') : import('node:http'))
  const { user, password } = credentialsOf(proxy)
  const authority = `${isIP(host) === 6 ? `[${host}]` : host}:${port}`
  const headers: Record<string, string> = { host: authority }
  if (user) headers['proxy-authorization'] = `Basic ${Buffer.from(`${user}:${password}`).toString('base64')}`
  const proxyHost = bareHost(proxy)
  const tunnel = request({
    host: proxyHost,
    port: proxy.port || undefined,
    // Else the proxy's certificate would be checked against the host in the header.
    servername: isIP(proxyHost) ? '' : proxyHost,
    method: 'CONNECT',
    path: authority,
    headers,
  })
  const timer = setTimeout(() => tunnel.destroy(new Error(`The proxy ${proxy.host} does not answer`)), PATIENCE_MS)
  return new Promise<Socket>((resolve, reject) => {
    tunnel.once('connect', (answer, socket, head) => {
      if (answer.statusCode !== 200) {
        socket.destroy()
        return reject(new Error(`The proxy ${proxy.host} answered ${answer.statusCode}`))
      }
      if (head.length > 0) socket.unshift(head)
      resolve(socket)
    })
    tunnel.on('error', reject).end()
  }).finally(() => clearTimeout(timer))
}

// Unlike `decodeURIComponent`, this takes a lone "%" in a password as it is.
const credentialsOf = (proxy: URL) => ({
  user: querystring.unescape(proxy.username),
  password: querystring.unescape(proxy.password),
})
