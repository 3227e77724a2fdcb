/*
 * Calls the API tool against a real HTTP server in the same process. By default the server echoes
 * the request as JSON, so tests can compare address, headers and body as they arrived; a test that
 * needs another reply puts its own handler into `answer`, which is reset after each test. `call`
 * runs the tool and reduces the result to text and error flag, and `sent` parses the echo on top
 * of that. The tests cover building requests, credentials and their secrecy, and the handling of
 * answers.
 */
import { readFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest'
import { openSourceWorkspace } from '../testing'
import type { ApiCredential, TokenGetter } from './api-request'
import { type ApiConfig, buildToolDescription, createApiServer } from './api-tool'

/** Tells what it was sent, unless a test sets another answer. */
const echo = async (request: IncomingMessage, response: ServerResponse) => {
  const { method, url, headers } = request
  response.end(JSON.stringify({ method, url, headers, body: await text(request) }))
}
let answer: (request: IncomingMessage, response: ServerResponse) => unknown = echo
/**
 * Looks `answer` up anew for each request. Passing the function itself would bind the server to
 * `echo` for good.
 */
const api = createServer((request, response) => answer(request, response))
/**
 * Set once the port is known, so tables that are built while tests are collected can't use it.
 */
let baseUrl: string

beforeAll(async () => {
  await new Promise<void>(resolve => api.listen(0, '127.0.0.1', resolve))
  baseUrl = `http://127.0.0.1:${(api.address() as AddressInfo).port}/v1/`
})
afterAll(() => {
  // One test leaves an answer unfinished, and `close` alone would wait for such connections.
  api.closeAllConnections()
  api.close()
})
afterEach(() => {
  answer = echo
})

interface Setup {
  config?: Partial<ApiConfig>
  credential?: ApiCredential | TokenGetter
  sessionPath?: string
}

async function call(input: Record<string, unknown>, { config, credential = '', sessionPath }: Setup = {}) {
  const { instance } = createApiServer({ name: 'shop', baseUrl, documentation: '', ...config }, credential, sessionPath)
  const result = await instance.callTool(
    'api_shop',
    { method: 'GET', path: 'a', ...input },
    new AbortController().signal,
  )
  const [block] = result.content
  return { text: block?.type === 'text' ? block.text : '', isError: result.isError ?? false }
}
const sent = async (input: Record<string, unknown>, setup?: Setup) => JSON.parse((await call(input, setup)).text)

describe('a request', () => {
  const query = { auth: { type: 'query' as const, queryParam: 'api_key' } }

  // Null values are left out, objects are written as JSON, and spaces become `+`. The key follows
  // the query of the path and precedes the parameters. `k&1` is escaped to `k%261`, or its end
  // would count as a parameter of its own.
  it.each([
    { input: { path: 'users' }, url: '/v1/users' },
    {
      input: { path: '/users', params: { a: 1, b: null, c: { d: 2 }, e: 'x y' } },
      url: '/v1/users?a=1&c=%7B%22d%22%3A2%7D&e=x+y',
    },
    { input: { params: { a: 1 } }, setup: { config: query, credential: 'k&1' }, url: '/v1/a?api_key=k%261&a=1' },
    { input: { path: '/a?b=1' }, setup: { config: query, credential: 'k' }, url: '/v1/a?b=1&api_key=k' },
    {
      input: { path: '/#1', params: { a: 1 } },
      setup: { config: query, credential: 'k' },
      url: '/v1/%231?api_key=k&a=1',
    },
  ])('goes to $url', async ({ input, setup, url }) => {
    expect(await sent(input, setup)).toMatchObject({ url, body: '' })
  })

  it('keeps the query of the base address behind the path', async () => {
    const config = { ...query, baseUrl: `${baseUrl}?version=2` }
    expect(await sent({ path: 'users?b=1' }, { config, credential: 'k' })).toMatchObject({
      url: '/v1/users?version=2&b=1&api_key=k',
    })
  })

  // `_rawBody` is sent as it stands, and `c` beside it is dropped. No parameters mean an empty
  // body, not `{}`.
  it.each([
    { params: { a: [1] }, body: '{"a":[1]}', type: 'application/json' },
    { params: {}, body: '', type: 'application/json' },
    { params: { _rawBody: 'a,b', c: 1 }, body: 'a,b', type: 'text/plain' },
    { params: { _rawBody: '<a/>', _contentType: 'text/xml' }, body: '<a/>', type: 'text/xml' },
  ])('carries $params as its body', async ({ params, body, type }) => {
    const request = await sent({ method: 'POST', params })
    expect([request.method, request.body, request.headers['content-type']]).toEqual(['POST', body, type])
  })

  // `undefined` means that the header must be missing. An empty key sends no header of its own, so
  // the default shows. `ü:p` is c3 bc 3a 70 in UTF-8, which gives `w7w6cA==`.
  it.each<{ auth: ApiConfig['auth']; credential: ApiCredential; headers: Record<string, string | undefined> }>([
    { auth: { type: 'bearer' }, credential: 'k', headers: { authorization: 'Bearer k', 'x-api-key': 'default' } },
    { auth: { type: 'bearer', authScheme: 'Token' }, credential: 'k', headers: { authorization: 'Token k' } },
    { auth: { type: 'bearer', authScheme: '' }, credential: 'k', headers: { authorization: 'k' } },
    { auth: { type: 'header' }, credential: 'k', headers: { 'x-api-key': 'k', authorization: undefined } },
    { auth: { type: 'header' }, credential: '', headers: { 'x-api-key': 'default' } },
    { auth: { type: 'header' }, credential: { 'X-A': '1', 'X-B': '2' }, headers: { 'x-a': '1', 'x-b': '2' } },
    {
      auth: { type: 'basic' },
      credential: { username: 'ü', password: 'p' },
      headers: { authorization: 'Basic w7w6cA==' },
    },
  ])('signs in with $auth and $credential', async ({ auth, credential, headers }) => {
    // Both names differ in case from those that the tool sets, yet each must arrive as one header
    // with one value.
    const defaultHeaders = { 'X-API-Key': 'default', 'content-type': 'application/vnd.shop+json' }
    const request = await sent({}, { config: { auth, defaultHeaders }, credential })
    expect(request.headers).toMatchObject({ 'content-type': 'application/vnd.shop+json' })
    for (const [name, value] of Object.entries(headers)) expect(request.headers[name]).toBe(value)
  })

  it('asks for the token of the moment', async () => {
    const getToken = vi.fn().mockResolvedValueOnce('t1').mockRejectedValueOnce(new Error('signed out'))
    const setup = { config: { auth: { type: 'bearer' as const } }, credential: getToken }
    expect((await sent({}, setup)).headers.authorization).toBe('Bearer t1')
    expect(await call({}, setup)).toEqual({ text: 'Request failed: signed out', isError: true })
  })

  it('is sent once more when the service has forgotten the token before its time', async () => {
    answer = (request, response) =>
      request.headers.authorization === 'Bearer new' ? echo(request, response) : response.writeHead(401).end('who?')
    // Hands out `new` only when told that `old` was refused, as a renewal would.
    const getToken = vi.fn(async (refused?: string) => (refused === 'old' ? 'new' : 'old'))
    const setup = { config: { auth: { type: 'bearer' as const } }, credential: getToken }
    expect(await sent({ method: 'POST', params: { a: 1 } }, setup)).toMatchObject({ body: '{"a":1}' })
    // Now the renewal yields the refused token again. The second 401 has to end the call as an
    // error instead of starting a loop.
    getToken.mockResolvedValue('old')
    expect(await call({}, setup)).toEqual({ text: 'API Error 401: who?', isError: true })
  })

  it('never shows the key, neither in the debug log nor in an error', async () => {
    vi.stubEnv('DRELLIS_DEBUG', '1')
    const output = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
    // The line break makes the value unfit for a header, and an error message that quoted it would
    // reveal the key.
    const credential = 'SECRET\nSECRET'
    const texts = [
      await call({}, { config: { auth: { type: 'header' } }, credential }),
      await call({}, { config: { ...query, baseUrl: 'no address' }, credential }),
    ]
    // This request does go out. The key also stands in a default header under another name, where
    // it has to be masked as well.
    await call(
      {},
      { config: { auth: { type: 'bearer' }, defaultHeaders: { 'X-Old': 'SECRET' } }, credential: 'SECRET' },
    )
    const logged = output.mock.calls.join('')
    output.mockRestore()
    vi.unstubAllEnvs()
    expect(texts).toEqual([
      { text: 'Request failed: The header x-api-key holds characters that cannot be sent', isError: true },
      { text: 'Request failed: Invalid URL', isError: true },
    ])
    // Without a line in the log, the check below would pass for nothing.
    expect(logged).toContain('[api-tools] shop: headers={"Content-Type":"application/json"')
    expect(logged).not.toContain('SECRET')
  })
})

describe('an answer', () => {
  it('that reports an error is handed over whole, but for the key that it quotes', async () => {
    answer = (_, response) => response.writeHead(401).end(`No key-1234${'x'.repeat(70_000)}`)
    const text = `API Error 401: No ***${'x'.repeat(70_000)}`
    expect(await call({}, { credential: 'key-1234' })).toEqual({ text, isError: true })
  })

  it('in an older encoding is read by it', async () => {
    // Two characters in GBK, two bytes each. Read as UTF-8, they would not give this text.
    const price = Buffer.from('bcdbb8f1', 'hex')
    answer = (_, response) => response.writeHead(200, { 'Content-Type': 'text/plain; charset=GBK' }).end(price)
    expect(await call({})).toEqual({ text: '价格', isError: false })
  })

  it('that announces too much is not read', async () => {
    // Announces 600 MB, sends one byte and never ends. The refusal must therefore come from the
    // header; waiting for the body would hang the test.
    answer = (_, response) => response.writeHead(200, { 'Content-Length': 600 * 1024 * 1024 }).write('x')
    expect(await call({})).toEqual({
      text: 'Response too large: 600.0 MB exceeds 500.0 MB limit. Use a streaming download tool for large files.',
      isError: true,
    })
  })

  it('that is a file or too long becomes a file of the session', async () => {
    const workspace = openSourceWorkspace()
    const { sessionPath } = workspace
    // Bytes of 255 never occur in UTF-8, so a detour through text would show up in the comparison.
    const png = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.alloc(500, 255)])
    try {
      for (const [body, label] of [
        [png, 'File'],
        ['y'.repeat(60_001), 'Full data saved to'],
      ] as const) {
        answer = (_, response) => response.end(body)
        const notice = (await call({}, { sessionPath })).text
        const path = new RegExp(`^${label}: (.*)$`, 'm').exec(notice)?.[1] ?? ''
        expect(readFileSync(path)).toEqual(Buffer.from(body))
      }
      // One character less than the long text above, and it passes whole even though a session is
      // there.
      answer = (_, response) => response.end('y'.repeat(60_000))
      expect((await call({}, { sessionPath })).text).toBe('y'.repeat(60_000))
    } finally {
      workspace.remove()
    }
  })
})

it('describes the API by its guide', () => {
  const config = { name: 'shop', baseUrl, documentation: '' }
  // With an empty guide this sentence ends the description. Otherwise the guide, the link and the
  // section on binary files follow each other in this order.
  expect(buildToolDescription(config)).toMatch(/This API has no documentation\.$/)
  const described = buildToolDescription({ ...config, documentation: 'GET /items', docsUrl: 'https://docs.shop' })
  expect(described).toMatch(/GET \/items\n\nOfficial docs: https:\/\/docs\.shop\n\n\*\*Binary Files:\*\*/)
})
