import { beforeEach, expect, it, vi } from 'vitest'
import { request } from '../common/ipc/contract'
import { bindFamily } from './bind-family'
import { genericChannelBridge } from './generic-channel-bridge'

type Listener = (...args: unknown[]) => void
const shell = vi.hoisted(() => ({ listeners: new Map<Listener, string>(), invoke: vi.fn(async () => 'answer') }))

vi.mock('../platform/desktop-shell/bridge', () => ({
  invoke: shell.invoke,
  once: vi.fn(),
  send: vi.fn(),
  on(channel: string, listener: Listener) {
    shell.listeners.set(listener, channel)
    return () => shell.listeners.delete(listener)
  },
}))

const push = (channel: string, ...args: unknown[]) => {
  for (const [listener, name] of [...shell.listeners]) if (name === channel) listener(...args)
}

beforeEach(() => genericChannelBridge.removeAll())

it('ends exactly the subscriptions that are meant', () => {
  const [first, second, other] = [vi.fn(), vi.fn(), vi.fn()]
  const stopFirst = genericChannelBridge.on('changed', first)
  genericChannelBridge.on('changed', second)
  genericChannelBridge.on('changed', first)
  genericChannelBridge.on('other', other)

  push('changed', 1, 2)
  expect(first.mock.calls).toEqual(Array(2).fill([expect.anything(), 1, 2]))
  stopFirst()
  push('changed')
  expect(first).toHaveBeenCalledTimes(3)
  genericChannelBridge.off('changed', first)
  push('changed')
  expect(first).toHaveBeenCalledTimes(3)
  expect(second).toHaveBeenCalledTimes(3)
  genericChannelBridge.off('changed')
  push('changed')
  push('other')
  expect(second).toHaveBeenCalledTimes(3)
  expect(other).toHaveBeenCalledTimes(1)
})

it('sends each method of a family on its channel', async () => {
  const notes = bindFamily({ rename: request<[id: string, name: string], string>('notes:rename') })
  expect(await notes.rename('n1', 'Plan')).toBe('answer')
  expect(shell.invoke).toHaveBeenCalledWith('notes:rename', 'n1', 'Plan')
})
