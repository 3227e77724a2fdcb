/*
 * Tests the two web tools against a small local server and a helper with canned answers. The
 * server starts once for the whole file, while the test bed, the recorded requests and the canned
 * answer are renewed before each test. A tool's failure comes back from the bed as text that
 * starts with `[failed]`, so failures are checked like results.
 */
import { createServer, type Server } from 'node:http'
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import type { ResponseBlock } from '../../agent-sdk/messages-api'
import { ToolTestBed } from '../testing/tool-context'
import type { SideRequest } from './tool-types'
import { webFetchTool } from './web-fetch'
import { webSearchTool } from './web-search'

let bed: ToolTestBed
let asked: SideRequest[]
let answer: unknown[]
let server: Server
let site: string

/**
 * Paths that are not listed get a 404. The page at `/gbk` names its charset only in its meta tag,
 * so its two bytes become 你 only if that tag is read.
 */
const PAGES: Record<string, [status: number, headers: Record<string, string>, body?: string | Buffer]> = {
  '/page': [
    200,
    { 'content-type': 'text/html' },
    '<style>x{}</style><h1>Title</h1><p>A <a href="/b">link</a><script>1</script>',
  ],
  '/gbk': [
    200,
    { 'content-type': 'text/html' },
    Buffer.concat([Buffer.from('<meta charset="gbk">'), Buffer.from([0xc4, 0xe3])]),
  ],
  '/near': [302, { location: '/page' }],
  '/far': [301, { location: 'https://elsewhere.example/x' }],
  '/circle': [302, { location: '/circle' }],
  '/file': [200, { 'content-type': 'application/pdf' }, '%PDF'],
}

beforeAll(async () => {
  server = createServer((request, reply) => {
    const [status, headers, body] = PAGES[request.url ?? ''] ?? [404, {}]
    reply.writeHead(status, headers).end(body)
  })
  // Port 0 lets the system pick a free port, so the address can be put together only after
  // listening has begun.
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  site = `http://127.0.0.1:${(server.address() as { port: number }).port}`
})
afterAll(() => server.close())

beforeEach(() => {
  asked = []
  answer = [{ type: 'text', text: 'It says so.' }]
  bed = new ToolTestBed({
    ask: async request => {
      asked.push(request)
      // Endpoints answer with more kinds of blocks than the type knows.
      return answer as ResponseBlock[]
    },
  })
  // Vitest runs a function returned from `beforeEach` as the clean-up after the test.
  return () => bed.dispose()
})

describe('WebFetch', () => {
  it.each([
    ['/page', '# Title\n\nA [link](/b)'],
    ['/near', '# Title\n\nA [link](/b)'],
    ['/gbk', '你'],
    ['/far', 'The page has moved to another site: https://elsewhere.example/x'],
    ['/circle', /redirects in a circle/],
    ['/file', /is no text but application\/pdf/],
    ['/lost', /answered with status 404 Not Found/],
  ])('%s', async (path, text) => {
    const result = await bed.run(webFetchTool, { url: site + path })
    // A string must match the whole result, a pattern only a part of it.
    if (typeof text === 'string') expect(result).toBe(text)
    else expect(result).toMatch(text)
  })

  it('lets a helper answer the question from the page', async () => {
    expect(await bed.run(webFetchTool, { url: `${site}/page`, prompt: 'What?' })).toBe('It says so.')
    // In JSON the line breaks of the page are escaped, which lets `.*` reach from the title to the
    // question.
    expect(JSON.stringify(asked[0]?.messages)).toMatch(/# Title.*What\?/)
    // Nothing is expected to listen on port 1, so the connection itself fails and the message is
    // built from the error's cause.
    expect(await bed.run(webFetchTool, { url: 'http://127.0.0.1:1' })).toMatch(
      /^\[failed\] 127.0.0.1:1 could not be reached/,
    )
  })
})

describe('WebSearch', () => {
  it('returns the summary with its sources', async () => {
    const page = { type: 'web_search_result', url: 'https://a.example', title: 'A', page_age: 'May 2' }
    // The same page stands here twice, yet the expected list names it once.
    answer = [{ type: 'web_search_tool_result', content: [page, page] }, ...answer]
    expect(await bed.run(webSearchTool, { query: 'news' })).toBe(
      'It says so.\n\nSources:\n- A, May 2: https://a.example',
    )
  })

  it('fails where the endpoint has no search', async () => {
    // The canned answer is text alone, which the tool takes as a sign that no search was run.
    expect(await bed.run(webSearchTool, { query: 'news' })).toMatch(/^\[failed\] The endpoint .* has no web search/)
  })
})
