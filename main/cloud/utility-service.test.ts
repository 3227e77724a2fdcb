import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { createInMemoryShell } from '../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../platform/desktop-shell/main'
import { CloudRefusal, type HttpRequest, HttpRequestClient } from './cloud-http-client'
import { UtilityService } from './utility-service'

const client = new HttpRequestClient()
const service = new UtilityService(client)

beforeAll(() => {
  vi.stubEnv('KORVANE_ACCOUNT_KEY', '0123456789abcdef0123456789abcdef')
  vi.stubEnv('KORVANE_ACCOUNT_IV', 'fedcba9876543210')
  installDesktopShell(createInMemoryShell({ userData: '/unused' }))
})
afterAll(() => void vi.unstubAllEnvs())

it('sends what a page describes and answers failures as records', async () => {
  const refusal = { code: 'no', msg: '不行' }
  vi.spyOn(client, 'request').mockImplementation(async ({ url }: HttpRequest) => {
    if (url === '/refused') throw new CloudRefusal(refusal)
    if (url === '/down') throw new Error('no connection')
    return { code: 'success', msg: '', result: url }
  })
  expect(await service.requestHttp('{"url": "/x", "params": {"a": 1}}')).toMatchObject({
    code: 'success',
    result: '/x',
  })
  expect(await service.requestHttp({ url: '/refused' })).toEqual({ error: refusal })
  expect(await service.requestHttp({ url: '/down' })).toEqual({ error: 'no connection' })
  for (const bad of ['{bad', [], 3, null, {}]) {
    expect(await service.requestHttp(bad)).toEqual({ error: 'HTTP 请求参数无效' })
  }
})

it("shows the cipher's way there and back", async () => {
  const { decrypt, noCompresseDecrypt, noCompresseEncrypt } = await service.debugAesRoundTrip()
  expect(decrypt).toBe(noCompresseDecrypt)
  expect(service.decrypt(noCompresseEncrypt)).toBe(decrypt)
  expect(JSON.parse(decrypt).graph).toHaveLength(1)
})
