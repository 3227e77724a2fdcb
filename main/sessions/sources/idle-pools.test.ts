import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openSessions, type SessionsOfTest } from '../testing/open-sessions'
import type { IdlePools } from './idle-pools'

let sessions: SessionsOfTest
let pools: IdlePools
/** The numbers of the sessions whose servers run. */
const connected = new Set<number>()

beforeEach(() => {
  vi.useFakeTimers()
  sessions = openSessions()
  pools = sessions.services.idlePools
  connected.clear()
})
afterEach(() => {
  vi.useRealTimers()
  sessions.close()
})

function use(number: number) {
  const session = sessions.services.registry.load(sessions.storeSession()) ?? expect.fail('It was not stored.')
  const mcpPool = { getConnectedSlugs: () => ['crm'], disconnectAll: async () => connected.delete(number) }
  connected.add(number)
  pools.noteUsed(Object.assign(session, { mcpPool }))
  return session
}

it('keeps the eight pools used last, for five minutes', () => {
  for (let number = 0; number < 10; number++) use(number)
  vi.advanceTimersByTime(299_000)
  expect([...connected]).toEqual([2, 3, 4, 5, 6, 7, 8, 9])
  vi.advanceTimersByTime(1_000)
  expect([...connected]).toEqual([])
})

it('disconnects idle pools when the sources change, and a busy one when its turn is over', () => {
  use(0)
  const busy = Object.assign(use(1), { turnPhase: 'running' })
  pools.disconnectSources(sessions.workspace.rootPath)
  vi.advanceTimersByTime(600_000)
  expect([...connected]).toEqual([1])
  pools.noteUsed(Object.assign(busy, { turnPhase: 'idle' }))
  expect([...connected]).toEqual([])
})
