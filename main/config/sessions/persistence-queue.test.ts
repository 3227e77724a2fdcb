/*
 * Drives the queue with fake timers and looks at what arrives in an in-memory session store. The
 * queue isn't handed that store but looks it up when it writes. Setting nextFailure makes one
 * write fail, after which the store works again.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { SessionPersistenceQueue } from './persistence-queue'
import { getSessionStateStore, type MessageProviderAnchor } from './session-state-store'
import { SessionsInMemory, storedSession } from './testing'

let store: SessionsInMemory
let queue: SessionPersistenceQueue

beforeEach(() => {
  vi.useFakeTimers()
  store = new SessionsInMemory()
  queue = new SessionPersistenceQueue()
})
afterEach(() => vi.useRealTimers())

const anchor = (messageId: string): MessageProviderAnchor => ({
  messageId,
  providerKind: 'claude-message-uuid',
  anchor: { anchorId: messageId },
})

it('writes the newest state half a second after the first change, with the anchors of every change', () => {
  queue.enqueue(storedSession({ name: 'one' }), [anchor('a')])
  vi.advanceTimersByTime(400)
  queue.enqueue(storedSession({ name: 'two' }))
  queue.enqueue(storedSession({ name: 'three' }), [anchor('b')])
  // 400 and 99 make 499 ms since the first change, so nothing is written yet. The later changes
  // didn't restart the timer, and one more millisecond sets it off.
  vi.advanceTimersByTime(99)
  expect(store.writes).toEqual([])
  vi.advanceTimersByTime(1)
  expect(store.writes).toEqual([{ session: storedSession({ name: 'three' }), anchors: [anchor('a'), anchor('b')] }])
})

it('keeps what could not be written for the next change or flush', async () => {
  store.nextFailure = new Error('disk full')
  queue.enqueue(storedSession({ name: 'lost?' }), [anchor('a')])
  vi.runAllTimers()
  // The error of a write started by the timer reaches nobody; the entry stays pending with anchor
  // 'a'.
  expect(store.writes).toEqual([])

  store.nextFailure = new Error('still full')
  queue.enqueue(storedSession({ name: 'newer' }), [anchor('b')])
  await expect(queue.flush('260305-calm-river')).rejects.toThrow('still full')
  await queue.flushAll()
  expect(store.writes).toEqual([{ session: storedSession({ name: 'newer' }), anchors: [anchor('a'), anchor('b')] }])
  // A successful write removes the entry, so this flush finds nothing and the count stays at one.
  await queue.flushAll()
  expect(store.writes).toHaveLength(1)
})

it('writes by itself what a full disk held back, once there is room', async () => {
  // The code on the error marks it as a full disk, which makes the queue retry by itself. The mock
  // fails every attempt until it is restored.
  const persist = vi.spyOn(getSessionStateStore(), 'persistSession').mockImplementation(() => {
    throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  })
  queue.enqueue(storedSession())
  await vi.advanceTimersByTimeAsync(10_000)
  persist.mockRestore()
  // No change or flush comes in between, so the one write stems from a retry.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(store.writes).toHaveLength(1)
})

it('flushes every session although one fails, and writes nothing that was cancelled', async () => {
  for (const id of ['bad', 'good', 'gone']) queue.enqueue(storedSession({ id }))
  queue.cancel('gone')
  // Sessions are flushed in the order they were queued, so the single failure hits 'bad' and
  // 'good' still gets its turn.
  store.nextFailure = new Error('locked')
  await expect(queue.flushAll()).rejects.toThrow('locked')
  // A timer left behind would write now. The failed write cleared that of 'bad', and cancelling
  // cleared that of 'gone'.
  vi.runAllTimers()
  expect([...store.sessions.keys()]).toEqual(['good'])
})
