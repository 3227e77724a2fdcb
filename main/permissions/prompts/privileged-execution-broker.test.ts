/*
 * Drives a real broker through `createRequest` and `resolveApproval`, then reads back the log
 * lines it leaves in a temporary config folder. Folder, broker and clock are set up anew before
 * each test. The log is written in the background, so the tests wait until the file holds the
 * expected events.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { PrivilegedExecutionBroker } from './privileged-execution-broker'

const warn = vi.fn()
let folder: string
let broker: PrivilegedExecutionBroker

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'korvane-broker-'))
  vi.stubEnv('DRELLIS_CONFIG_DIR', folder)
  // Only `Date` is faked. Expiry can then be tested by moving the clock, while real timers still
  // drive file access and the polling of `vi.waitFor`.
  vi.useFakeTimers({ toFake: ['Date'] })
  broker = new PrivilegedExecutionBroker({ warn })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true })
})

const request = (command = 'brew install --cask x') =>
  broker.createRequest({ requestId: 'perm-1', sessionId: 's1', command, reason: 'why' })

const expectEvents = (...events: string[]) =>
  vi.waitFor(() => {
    // Throws while the file does not exist yet, and `vi.waitFor` takes that as a reason to try
    // again.
    const lines = readFileSync(join(folder, 'logs/privileged-actions.jsonl'), 'utf8').trimEnd().split('\n')
    expect(lines.map(line => JSON.parse(line).event)).toEqual(events.map(event => `privileged_request_${event}`))
  })

it('lets an answer count once', async () => {
  const { commandHash: expectedCommandHash } = request()
  expect(broker.resolveApproval('perm-1', true, { expectedCommandHash })).toMatchObject({
    ok: true,
    request: { command: 'brew install --cask x', approvalTtlSeconds: 120 },
  })
  expect(broker.resolveApproval('perm-1', true)).toEqual({
    ok: false,
    reason: 'No pending privileged request found',
  })
  request()
  expect(broker.resolveApproval('perm-1', false).ok).toBe(true)
  await expectEvents('created', 'approved', 'created', 'denied')
})

it('refuses an answer that comes late or to another command', async () => {
  const { commandHash } = request()
  expect(broker.resolveApproval('perm-1', true, { expectedCommandHash: commandHash.replace(/.$/, 'x') })).toEqual({
    ok: false,
    reason: 'Command hash mismatch for privileged approval request',
  })
  // The failed answer above used the request up, so the same id has to be registered again.
  request()
  // One second more than the default lifetime of 120 seconds.
  vi.setSystemTime(Date.now() + 121_000)
  expect(broker.resolveApproval('perm-1', true)).toEqual({
    ok: false,
    reason: 'Privileged approval request expired',
  })
  request('rm -rf /')
  expect(broker.resolveApproval('perm-1', false)).toMatchObject({
    ok: false,
    reason: expect.stringContaining('policy only allows'),
  })
  await expectEvents('created', 'hash_mismatch', 'created', 'expired', 'created', 'blocked_by_policy')
})

it('goes on when the record cannot be written', async () => {
  // A plain file now stands where the log folder belongs, so `mkdir` fails for both events,
  // "created" and "approved", and each failure gives one warning.
  writeFileSync(join(folder, 'logs'), '')
  request()
  expect(broker.resolveApproval('perm-1', true).ok).toBe(true)
  await vi.waitFor(() => expect(warn).toHaveBeenCalledTimes(2))
})
