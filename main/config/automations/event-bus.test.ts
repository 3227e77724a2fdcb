/*
 * Checks the bus on its own: the limit per event name, the isolation of a failing handler, and the
 * silence after disposal.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { WorkspaceEventBus } from './event-bus'

const payload = { workspaceId: 'ws', timestamp: 0 }

afterEach(() => {
  vi.useRealTimers()
})

it('drops what comes too often, by name and minute', async () => {
  vi.useFakeTimers()
  const seen: string[] = []
  const bus = new WorkspaceEventBus()
  bus.onAny(event => {
    seen.push(event)
  })
  const emit = (count: number) => Promise.all(Array.from({ length: count }, () => bus.emit('LabelAdd', payload)))
  // All eleven fall into one faked minute, so the last is dropped. `FlagChange` has its own count
  // and still gets through.
  await emit(11)
  await bus.emit('FlagChange', payload)
  expect(seen).toEqual([...Array(10).fill('LabelAdd'), 'FlagChange'])
  // Exactly the window's length is enough to open a new one.
  vi.advanceTimersByTime(60_000)
  await emit(1)
  expect(seen).toHaveLength(12)
})

it('runs every handler, whatever the others do, until it is disposed', async () => {
  const onError = vi.fn()
  const bus = new WorkspaceEventBus(onError)
  const failure = new Error('No')
  const handler = vi.fn()
  const removed = vi.fn()
  // Registered first, so its failure comes before the handler that must still run.
  bus.on('LabelAdd', () => {
    throw failure
  })
  bus.on('LabelAdd', handler)
  bus.on('LabelAdd', removed)
  bus.off('LabelAdd', removed)
  await bus.emit('LabelAdd', payload)
  await bus.emit('LabelRemove', payload)
  bus.dispose()
  // Ignored after disposal, so `handler` keeps its single call.
  bus.on('LabelAdd', handler)
  await bus.emit('LabelAdd', payload)
  expect(handler.mock.calls).toEqual([[payload]])
  expect(removed).not.toHaveBeenCalled()
  expect(onError.mock.calls).toEqual([['LabelAdd', failure]])
})
