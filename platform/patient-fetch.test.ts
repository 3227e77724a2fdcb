/*
 * Proves the long waits of `fetch` without waiting: a local server holds back its answer while
 * faked timers run through the hours, and the answer must still arrive.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, it, onTestFinished, vi } from 'vitest'
import { GATEWAY_LIMITS, PATIENT_LIMITS, waitForModels } from './patient-fetch'

// One hour lies within the two of the patient limits; three exceed those but not the four of a
// gateway.
it.each([
  ['an hour', 1, PATIENT_LIMITS],
  ['longer than its callers, in a gateway', 3, GATEWAY_LIMITS],
])('waits for a server that says nothing for %s', async (_, hours, limits) => {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  waitForModels(limits)
  // Nothing but timeouts is faked, so the real connection keeps working.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => {
    vi.useRealTimers()
    server.close()
  })
  const reply = fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}`)
  // It must not count as unhandled while the time passes.
  reply.catch(() => {})
  // The clock moves only once the request has arrived, so the hours fall into the wait for an
  // answer.
  const [, response] = await once(server, 'request')
  await vi.advanceTimersByTimeAsync(hours * 3_600_000)
  response.end('At last.')
  expect(await (await reply).text()).toBe('At last.')
})
