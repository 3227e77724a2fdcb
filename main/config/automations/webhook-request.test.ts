import { describe, expect, it } from 'vitest'
import type { WebhookAction } from './automations-schema'
import { EndpointRateLimiter } from './endpoint-rate-limiter'
import { startWebhookServer } from './testing'
import { executeWebhookRequest, executeWithRetry, redactUrl } from './webhook-request'

const variables = { NAME: 'say "hi"\n\\ $TOKEN', TOKEN: 'secret' }

describe('executeWebhookRequest', () => {
  it.each<[Partial<WebhookAction>, string, string | undefined]>([
    [
      { body: { name: '$NAME', list: [1, null] } },
      '{"name":"say \\"hi\\"\\n\\\\ $TOKEN","list":[1,null]}',
      'application/json',
    ],
    [{ body: '{"name": "$NAME"}' }, '{"name": "say \\"hi\\"\\n\\\\ $TOKEN"}', 'application/json'],
    [{ body: 'Token $TOKEN', headers: { 'content-type': 'text/x' } }, 'Token secret', 'text/x'],
    [
      { body: { a: 1, b: null, c: '$TOKEN&' }, bodyFormat: 'form' },
      'a=1&b=&c=secret%26',
      'application/x-www-form-urlencoded',
    ],
    [{ body: '<$TOKEN>', bodyFormat: 'raw', method: 'DELETE' }, '<secret>', 'text/plain;charset=UTF-8'],
    [{ body: 'none', method: 'GET' }, '', undefined],
  ])('sends %j', async (action, body, contentType) => {
    const { url, requests } = await startWebhookServer()
    const result = await executeWebhookRequest({ type: 'webhook', url, ...action }, { variables })
    expect(result).toMatchObject({ success: true, statusCode: 200, url })
    expect(requests).toMatchObject([{ method: action.method ?? 'POST', body }])
    expect(requests[0]?.headers['content-type']).toBe(contentType)
  })

  it('signs in, fills in the address and keeps the start of a long answer', async () => {
    const { url, requests } = await startWebhookServer({ body: 'x'.repeat(10_000) })
    const send = (action: Partial<WebhookAction>) =>
      executeWebhookRequest({ type: 'webhook', url: `${url}/$TOKEN`, ...action }, { variables })
    const { responseBody } = await send({
      auth: { type: 'basic', username: 'me', password: '$TOKEN' },
      captureResponse: true,
    })
    await send({ auth: { type: 'bearer', token: 'x' }, headers: { authorization: 'Own $TOKEN' } })
    expect(responseBody).toBe(`${'x'.repeat(4096)}...(truncated)`)
    expect(requests.map(request => [request.url, request.headers.authorization])).toEqual([
      ['/secret', `Basic ${Buffer.from('me:secret').toString('base64')}`],
      ['/secret', 'Own secret'],
    ])
  })

  it('tells every failure in its result, without the secrets that were filled in', async () => {
    const { url } = await startWebhookServer({ never: true })
    const errorOf = async (action: Partial<WebhookAction>) => {
      const options = { variables: { ...variables, BAD: 'secret\u0000' }, timeoutMs: 50 }
      const result = await executeWebhookRequest({ type: 'webhook', url, ...action }, options)
      expect(result).toMatchObject({ success: false, statusCode: 0 })
      expect(JSON.stringify(result)).not.toContain('secret')
      return result.error
    }
    expect(await errorOf({})).toBe('Request timed out after 50ms')
    expect(await errorOf({ url: '$TOKEN' })).toBe('Invalid URL after variable expansion: "$TOKEN"')
    expect(await errorOf({ url: 'ftp://$TOKEN' })).toBe('Invalid URL scheme "ftp:" — only http and https are allowed')
    expect(await errorOf({ headers: { 'X-Key': '$BAD' } })).toBe('Invalid value for the header "X-Key"')
    expect(await errorOf({ url: 'http://127.0.0.1:1' })).toMatch(/ECONNREFUSED|bad port/)
  })
})

it.each([
  [404, 1],
  [503, 3],
])('tries a request that gets %i %i times', async (status, attempts) => {
  const { url, requests } = await startWebhookServer({ status })
  const result = await executeWithRetry({ type: 'webhook', url }, { retry: { maxAttempts: 2, initialDelayMs: 1 } })
  expect(result).toMatchObject({ success: false, attempts, error: expect.stringContaining(`HTTP ${status} `) })
  expect(requests).toHaveLength(attempts)
})

it.each([
  ['https://me:key@host:8080/12345678901234567890?token=1#a', 'https://host:8080/12345678901234...'],
  ['https://host/1234567890123456789?token=1', 'https://host/1234567890123456789'],
  ['https://host/12345678901234567890?token=1', 'https://host/12345678901234...'],
  ['no address, but a rather long text', 'no address, but a rather long ...'],
])('shows %s as %s', (url, shown) => {
  expect(redactUrl(url)).toBe(shown)
})

it('holds back the 31st request to a server within a minute', () => {
  const limiter = new EndpointRateLimiter()
  const allowed = Array.from({ length: 31 }, (_, index) => limiter.allow(`https://host/${index}`))
  expect(allowed).toEqual([...Array(30).fill(true), false])
  expect(limiter.allow('https://other')).toBe(true)
})

it('refuses an address with a password, and does not repeat that', async () => {
  const action = { type: 'webhook', url: 'http://user:$SECRET@127.0.0.1:1/hook' } as const
  const result = await executeWebhookRequest(action, { variables: { SECRET: 'hunter2' } })
  expect(result.error).toContain('must not hold a user name or password')
  expect(JSON.stringify(result)).not.toContain('hunter2')
})
