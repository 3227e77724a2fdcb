import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { configureAuthProfileReader } from '../account/current-profile'

interface Received {
  method?: string
  url?: string
  authorization?: string
  contentType?: string
  body: string
}

let cloud: Server
let elsewhere: Server
let received: Received[] = []
let client: typeof import('./cloud-request')
const expired = vi.fn()

/** The path says what to answer. */
const start = (): Promise<Server> =>
  new Promise(resolve => {
    const server = createServer(async (incoming, reply) => {
      const { method, url, headers } = incoming
      const body = await text(incoming)
      received.push({ method, url, authorization: headers.authorization, contentType: headers['content-type'], body })
      if (url?.startsWith('/hang')) return
      if (url === '/restarted' && received.length === 1) {
        incoming.socket.destroy()
        return
      }
      if (url === '/slow') {
        for (const piece of '0123456789') {
          reply.write(piece)
          await pause(250)
        }
        reply.end()
        return
      }
      const [status, type, answer] = {
        '/empty': [200, 'application/json; charset=utf-8', ''],
        '/expired': [200, 'application/json', '{"code":"login_time_out"}'],
        '/refused': [401, 'application/json', '{"msg":"no"}'],
        '/broken': [200, 'application/json', '{"a'],
      }[url ?? ''] ?? [200, 'application/json', '{"code":"success"}']
      reply.writeHead(Number(status), { 'content-type': String(type) }).end(answer)
    }).listen(0, '127.0.0.1', () => resolve(server))
  })
const addressOf = (server: Server) => `http://127.0.0.1:${(server.address() as AddressInfo).port}`

beforeAll(async () => {
  cloud = await start()
  elsewhere = await start()
  // The addresses are read when the module loads.
  vi.stubEnv('KORVANE_CLOUD_URL', `${addressOf(cloud)}/`)
  client = await import('./cloud-request')
  client.setAuthExpiredHandler(expired)
  configureAuthProfileReader(() => ({ token: 'secret' }))
})
afterAll(() => {
  vi.unstubAllEnvs()
  for (const server of [cloud, elsewhere]) {
    server.closeAllConnections()
    server.close()
  }
})
beforeEach(() => {
  received = []
  expired.mockClear()
})

describe('the token', () => {
  it('goes to the cloud as it is, and to nobody else', async () => {
    await client.request({ url: '/items', params: { page: 1, cursor: undefined } })
    await client.request({ url: '/items', baseURL: addressOf(elsewhere) })
    await client.request({ url: '/items', withAuth: false })
    expect(received.map(({ url, authorization }) => [url, authorization])).toEqual([
      ['/items?page=1', 'secret'],
      ['/items', undefined],
      ['/items', undefined],
    ])
  })

  it('is reported as expired only when the cloud refuses it', async () => {
    expect(await client.request({ url: '/expired' })).toMatchObject({ status: 200, data: { code: 'login_time_out' } })
    await expect(client.request({ url: '/refused' })).rejects.toMatchObject({
      message: 'HTTP 401',
      status: 401,
      data: { msg: 'no' },
    })
    expect(expired.mock.calls).toEqual([['secret'], ['secret']])
    await expect(client.request({ url: `${addressOf(elsewhere)}/refused` })).rejects.toThrow('HTTP 401')
    await expect(client.request({ url: '/refused', withAuth: false })).rejects.toThrow('HTTP 401')
    expect(expired).toHaveBeenCalledTimes(2)
  })
})

it('sends values as JSON, text as it is, and nothing with GET', async () => {
  await client.request({ url: '/a', method: 'POST', data: { b: 1 } })
  await client.request({ url: '/a', method: 'POST', data: 'b', headers: { 'content-type': 'text/csv' } })
  await client.request({ url: '/a', data: { b: 1 } })
  expect(received.map(({ contentType, body }) => [contentType, body])).toEqual([
    ['application/json', '{"b":1}'],
    ['text/csv', 'b'],
    [undefined, ''],
  ])
})

it('reads replies by their type and gives up on a silent server', async () => {
  expect((await client.request({ url: '/empty' })).data).toEqual({})
  expect((await client.request({ url: '/broken' })).data).toBe('{"a')
  expect((await client.request({ url: '/a', responseType: 'text' })).data).toBe('{"code":"success"}')
  await expect(client.request({ url: '/hang', timeout: 50 })).rejects.toThrow('Request timeout after 50ms')
})

it('waits for an answer that keeps coming when only silence counts', async () => {
  const slow = { url: '/slow', responseType: 'text' } as const
  expect((await client.request({ ...slow, idleTimeout: 2_000 })).data).toBe('0123456789')
  await expect(client.request({ ...slow, timeout: 200 })).rejects.toThrow('Request timeout after 200ms')
  await expect(client.request({ url: '/hang', idleTimeout: 50 })).rejects.toThrow('Request timeout after 50ms')
})

it('repeats on a new connection what only reads, when the old one has ended', async () => {
  expect((await client.request({ url: '/restarted' })).status).toBe(200)
  received = []
  await expect(client.request({ url: '/restarted', method: 'POST' })).rejects.toThrow('fetch failed')
  expect(received).toHaveLength(1)
})
