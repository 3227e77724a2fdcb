/*
 * Checks what travels along when an API answers with a redirect. The first test sends a real
 * request through the whole tool to two local servers. The others replace the global `fetch`, so
 * that redirects to outside or forbidden addresses can be tried without a connection.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, it, vi } from 'vitest'
import { fetchApi } from './api-fetch'
import { createApiServer } from './api-tool'

it("follows redirects, but takes the source's headers to no other origin", async () => {
  const seen: unknown[][] = []
  const servers = [0, 1].map(() =>
    createServer(({ method, url = '', headers }, response) => {
      seen.push([method, url, headers['x-api-key'], headers['x-tenant']])
      const location = { '/start': '/moved', '/moved': `${foreign}/end` }[url]
      // 307 keeps the POST, while 302 turns it into the GET that `/end` sees.
      if (location) response.writeHead(url === '/start' ? 307 : 302, { location })
      response.end('Arrived')
    }).listen(0, '127.0.0.1'),
  )
  await Promise.all(servers.map(server => once(server, 'listening')))
  const [baseUrl = '', foreign] = servers.map(server => `http://127.0.0.1:${(server.address() as AddressInfo).port}`)
  const config = { name: 'shop', baseUrl, documentation: '', defaultHeaders: { 'X-Tenant': 't' } }
  const { instance } = createApiServer({ ...config, auth: { type: 'header' } }, 'key')
  const result = await instance.callTool('api_shop', { path: '/start', method: 'POST' }, new AbortController().signal)
  for (const server of servers) server.close()
  expect(result.content).toEqual([{ type: 'text', text: 'Arrived' }])
  expect(seen).toEqual([
    ['POST', '/start', 'key', 't'],
    ['POST', '/moved', 'key', 't'],
    ['GET', '/end', undefined, undefined],
  ])
})

it.each(['http://127.0.0.1:9222/json', 'https://192.168.1.1/', 'https://[::1]/', 'file:///etc/passwd'])(
  'lets no service on the internet redirect to %s',
  async location => {
    // Each call would get the same redirect, so a single call proves that the target was refused
    // before it was asked.
    const fetch = vi
      .spyOn(globalThis, 'fetch')
      .mockResolvedValue(Response.json('', { status: 307, headers: { location } }))
    const request = { method: 'GET', headers: new Headers(), signal: new AbortController().signal }
    await expect(fetchApi(new URL('https://api.example.com'), request)).rejects.toThrow('Unsafe redirect')
    expect(fetch).toHaveBeenCalledOnce()
    fetch.mockRestore()
  },
)

// A step from HTTP to HTTPS on the same host keeps key and body; another host name loses both. 307
// would otherwise repeat the POST with its body, so a missing body is due to the change of origin.
it.each([
  ['http://api.example.com/a', 'https://api.example.com/a', { body: 'order', key: 'k' }],
  ['http://api.example.com/a', 'http://www.example.com/a', { body: undefined, key: null }],
  ['https://api.example.com/a', 'https://www.example.com/a', { body: undefined, key: null }],
])('takes from %s to %s only what belongs there', async (from, location, expected) => {
  const fetch = vi
    .spyOn(globalThis, 'fetch')
    .mockResolvedValueOnce(new Response('', { status: 307, headers: { location } }))
    .mockResolvedValueOnce(new Response('Arrived'))
  const headers = new Headers({ 'x-api-key': 'k' })
  await fetchApi(new URL(from), { method: 'POST', headers, body: 'order', signal: new AbortController().signal })
  const [url, init] = fetch.mock.lastCall ?? []
  fetch.mockRestore()
  expect(String(url)).toBe(location)
  expect({ body: init?.body, key: new Headers(init?.headers).get('x-api-key') }).toEqual(expected)
})
