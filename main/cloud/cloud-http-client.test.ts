import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { z } from 'zod'
import type { AuthProfile } from '../../common/apps/account'
import { get, post } from '../../common/cloud/endpoint'

let server: Server
let client: InstanceType<typeof import('./cloud-http-client').HttpRequestClient>
let profile: () => AuthProfile | null
let answer: unknown
let received: { url?: string; authorization?: string; body?: unknown } | undefined

beforeAll(async () => {
  server = createServer(async (incoming, reply) => {
    const body = incoming.method === 'POST' ? await json(incoming) : undefined
    received = { url: incoming.url, authorization: incoming.headers.authorization, body }
    reply.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(answer))
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  // The address is read when the module loads.
  vi.stubEnv('KORVANE_CLOUD_URL', `http://127.0.0.1:${(server.address() as AddressInfo).port}`)
  const { HttpRequestClient } = await import('./cloud-http-client')
  const { configureAuthProfileReader } = await import('../account/current-profile')
  configureAuthProfileReader(() => profile())
  client = new HttpRequestClient()
})
afterAll(() => {
  vi.unstubAllEnvs()
  server.close()
})
beforeEach(() => {
  received = undefined
  profile = () => ({ token: 'secret' })
})

it('calls as the signed-in user and gives the result, whichever name it has', async () => {
  answer = { code: 'success', data: { n: 1 } }
  const result = z.object({ n: z.number() })
  expect(await client.ask(get<{ a: string }, { n: number }>('/x'), { a: 'b c' }, result)).toEqual({ n: 1 })
  expect(received).toEqual({ url: '/x?a=b+c', authorization: 'secret', body: undefined })
  profile = () => null
  await client.ask(post<{ a: string }, { n: number }>('/y'), { a: 'b' }, result)
  expect(received).toEqual({ url: '/y', authorization: undefined, body: { a: 'b' } })
  await expect(client.ask(get<object, string>('/x'), {}, z.string())).rejects.toThrow('云服务的回答不完整')
})

it('fails with what the cloud says when it refuses', async () => {
  answer = { code: 'no_quota', msg: '额度不足', extra: 1 }
  await expect(client.request({ url: '/x' })).rejects.toMatchObject({ message: '额度不足', envelope: answer })
  answer = 'maintenance'
  await expect(client.request({ url: '/x' })).rejects.toThrow('云服务返回了无法识别的内容')
})

it('sends nothing while the profile cannot be read', async () => {
  profile = () => {
    throw new Error('Auth profile is unavailable: damaged')
  }
  await expect(client.request({ url: '/x' })).rejects.toThrow('Auth profile is unavailable: damaged')
  expect(received).toBeUndefined()
})
