/*
 * Tests DeliveriesStore against a stubbed `window` whose content API records what it is asked.
 * `watch` starts the store, follows conversation s1 and waits until the first list has been asked
 * for. Each list request then stays open until `answer` resolves the oldest one, so a test can put
 * changes or a switch of conversation between question and answer. The stub must be in place
 * before `follow`, which looks the API up when it is called.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { WorkspaceContentChangedEvent } from '../../../../common/content/views'
import { DeliveriesStore } from './deliveries'

afterEach(() => vi.unstubAllGlobals())

/**
 * Promise callbacks that are already queued run before `setImmediate`, so the store's chained
 * steps are done when this resolves.
 */
const settle = () => new Promise(resolve => setImmediate(resolve))

async function watch() {
  const lists: ((deliveries: unknown[]) => void)[] = []
  const listeners = new Set<(event: Partial<WorkspaceContentChangedEvent>) => void>()
  const watched: string[] = []
  vi.stubGlobal('window', {
    addEventListener() {},
    workspaceContentApi: {
      watch: async (id: string) => watched.push(id),
      unwatch: async (id: string) => watched.splice(watched.indexOf(id), 1),
      listDeliveries: () => new Promise(answer => lists.push(answer)),
      onChanged: (listener: () => void) => {
        listeners.add(listener)
        return () => listeners.delete(listener)
      },
    },
  })
  const revealed = vi.fn()
  const store = new DeliveriesStore(revealed)
  const end = store.start()
  store.follow('s1')
  await settle()
  // A negative `secondsAgo` gives a time ahead of the clock.
  const change = (version: number, secondsAgo = 0, aggregateType: 'artifact' | 'workset' = 'artifact') => {
    const occurredAt = new Date(Date.now() - secondsAgo * 1000).toISOString()
    for (const listener of listeners) listener({ aggregateType, aggregateId: 'a', version, occurredAt })
  }
  const answer = (...ids: string[]) => {
    lists.shift()?.(ids.map(artifactId => ({ artifactId, status: 'available', size: 1 })))
    return settle()
  }
  return { store, end, lists, watched, revealed, change, answer }
}

it('asks once at a time, keeps unchanged records, and reveals only fresh deliveries', async () => {
  const { store, lists, revealed, change, answer } = await watch()
  // Both changes arrive while the first list is open, so they are remembered for one later run.
  change(1, 31)
  change(1, 0, 'workset')
  expect([lists.length, revealed.mock.calls.length]).toEqual([1, 0])
  change(2, -29)
  await answer('a')
  const [first] = store.state.artifacts
  // The second list exists because the three changes above were merged into one more run. Record a
  // has the same content in both lists, so its view must be the same object.
  await answer('b', 'a')
  expect(store.state.artifacts[1]).toBe(first)
  // Version 2 of this artifact was seen already, so it causes neither a list nor a reveal.
  change(2)
  expect([lists.length, revealed.mock.calls.length]).toEqual([0, 1])
})

it('drops the answer for a conversation that was left, and ends each watch', async () => {
  const { store, end, watched, answer } = await watch()
  store.follow('s2')
  // This resolves the list of s1, which was asked for first and whose signal is aborted by now.
  await answer('late')
  expect([store.state.artifacts, watched]).toEqual([[], ['s2']])
  end()
  await settle()
  expect(watched).toEqual([])
})
