/*
 * Checks when the servers of idle sessions are ended, with a fake clock, a memory flag and a set
 * that stands for the running servers. Each test fills the pools through use(), then moves the
 * time or reports changed sources, and reads the set to see who is left. The set, the flag and the
 * pools are made fresh or reset before each test, so sessions can be numbered from 0 again.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openSessions, type SessionsOfTest } from '../testing/open-sessions'
import { IdlePools } from './idle-pools'

let sessions: SessionsOfTest
let pools: IdlePools
let isMemoryShort: boolean
/** The numbers of the sessions whose servers run. */
const connected = new Set<number>()

beforeEach(() => {
  vi.useFakeTimers()
  sessions = openSessions()
  isMemoryShort = false
  pools = new IdlePools(sessions.services.registry, async () => isMemoryShort)
  connected.clear()
})
afterEach(() => {
  vi.useRealTimers()
  sessions.close()
})

function use(number: number) {
  const session = sessions.services.registry.load(sessions.storeSession()) ?? expect.fail('It was not stored.')
  const mcpPool = {
    getConnectedSlugs: () => (connected.has(number) ? ['crm'] : []),
    // The number is removed before the promise is returned, so a test can look at the set right
    // after a synchronous disconnectSources.
    disconnect: async (isMeant = (_slug: string) => true) => isMeant('crm') && connected.delete(number),
  }
  // Has to come before noteUsed, which only lets a session rest if its pool reports connected
  // slugs.
  connected.add(number)
  pools.noteUsed(Object.assign(session, { mcpPool }))
  return session
}

it('keeps all servers while there is memory, and else ends the one that has rested longest', async () => {
  for (let number = 0; number < 10; number++) use(number)
  const back = use(10)
  await vi.advanceTimersByTimeAsync(24 * 3_600_000)
  expect(connected.size).toBe(11)
  pools.noteBusy(back)
  isMemoryShort = true
  await vi.advanceTimersByTimeAsync(45_000)
  // Checks run every 15 seconds and end one session each: 45 seconds make three, so 0, 1 and 2 go.
  // An hour is enough for 3 to 9, while 10 is busy and stays.
  expect([...connected]).toEqual([3, 4, 5, 6, 7, 8, 9, 10])
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect([...connected]).toEqual([10])
})

it('disconnects idle sources when they change, and busy ones when the turn is over', () => {
  use(0)
  const busy = Object.assign(use(1), { turnPhase: 'running' })
  const { rootPath } = sessions.workspace
  pools.disconnectSources(rootPath, slug => slug === 'another')
  expect([...connected]).toEqual([0, 1])
  pools.disconnectSources(rootPath, slug => slug === 'crm')
  // Session 1 is running, so both predicates were only kept for it. Falling idle applies them
  // together, and the second one matches crm.
  expect([...connected]).toEqual([1])
  pools.noteUsed(Object.assign(busy, { turnPhase: 'idle' }))
  expect([...connected]).toEqual([])
})
