import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, it, onTestFinished, vi } from 'vitest'
import { waitForModels } from './patient-fetch'

it('waits for a server that says nothing for an hour', async () => {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  waitForModels()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => {
    vi.useRealTimers()
    server.close()
  })
  const reply = fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}`)
  // It must not count as unhandled while the time passes.
  reply.catch(() => {})
  const [, response] = await once(server, 'request')
  await vi.advanceTimersByTimeAsync(3_600_000)
  response.end('At last.')
  expect(await (await reply).text()).toBe('At last.')
})
