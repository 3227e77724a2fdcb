/*
 * Checks the page's side of the bridge against a fake shell that records listeners and answers
 * every invoke alike. Pushes are played by calling the recorded listeners, so the tests see
 * exactly which subscriptions are still alive and which arguments get through.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { request } from '../common/ipc/contract'
import { bindFamily } from './bind-family'
import { genericChannelBridge } from './generic-channel-bridge'
import { aiApi, workspaceSessionApi, workspaceTaskTrackingApi } from './service-apis'

type Listener = (...args: unknown[]) => void
/**
 * Vitest moves vi.mock above the imports, so the state its factory uses has to be hoisted with it.
 */
const shell = vi.hoisted(() => ({ listeners: new Map<Listener, string>(), invoke: vi.fn(async () => 'answer') }))

vi.mock('../platform/desktop-shell/bridge', () => ({
  invoke: shell.invoke,
  once: vi.fn(),
  send: vi.fn(),
  on(channel: string, listener: Listener) {
    // Keyed by the function received. The generic bridge wraps a listener anew at each call, so
    // adding the same one twice makes two entries.
    shell.listeners.set(listener, channel)
    return () => shell.listeners.delete(listener)
  },
}))

const push = (channel: string, ...args: unknown[]) => {
  // Goes through a copy, so a listener may end subscriptions while it is being called.
  for (const [listener, name] of [...shell.listeners]) if (name === channel) listener(...args)
}

// The bridge keeps its subscriptions in the module, so they would otherwise last into the next
// test.
beforeEach(() => genericChannelBridge.removeAll())

it('ends exactly the subscriptions that are meant', () => {
  const [first, second, other] = [vi.fn(), vi.fn(), vi.fn()]
  const stopFirst = genericChannelBridge.on('changed', first)
  genericChannelBridge.on('changed', second)
  genericChannelBridge.on('changed', first)
  genericChannelBridge.on('other', other)

  push('changed', 1, 2)
  // Added twice, called twice, each time with an object in the event's place before the pushed
  // values.
  expect(first.mock.calls).toEqual(Array(2).fill([expect.anything(), 1, 2]))
  stopFirst()
  push('changed')
  // One of its two registrations is left: two calls before, one now.
  expect(first).toHaveBeenCalledTimes(3)
  genericChannelBridge.off('changed', first)
  push('changed')
  expect(first).toHaveBeenCalledTimes(3)
  // The second listener has heard all three pushes so far; ending the first did not touch it.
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

it('sends what the main process needs and no more', async () => {
  const picture = { id: 'upload-1', name: 'a.png', thumbnailBase64: 'AAAA' }
  await aiApi.storeAttachment('s1', picture)
  expect(shell.invoke).toHaveBeenLastCalledWith('file:storeAttachment', 's1', 'upload-1')
  await workspaceSessionApi.addMaterialFromArtifact('w1', 'a1')
  // The omitted input arrives as an empty object.
  expect(shell.invoke).toHaveBeenLastCalledWith('workspace-session:add-material-from-artifact', 'w1', 'a1', {})
})

it('keeps the subscriptions of the API objects apart from those made by channel name', () => {
  const [heard, changed] = [vi.fn(), vi.fn()]
  const stop = aiApi.on('session:event', heard)
  const stopChanged = workspaceTaskTrackingApi.onChanged(changed)
  // Must leave both subscriptions above alone, since they went to the shell directly and the
  // generic bridge has no record of them.
  genericChannelBridge.removeAll()
  push('session:event', { to: 'all' }, { type: 'complete' })
  push('workspace-task-tracking:changed', { action: 'created' }, 'more')
  expect(heard.mock.calls).toEqual([[{ to: 'all' }, { type: 'complete' }]])
  // An onChanged listener gets the payload alone, so 'more' is dropped, while aiApi.on above hands
  // over every argument.
  expect(changed.mock.calls).toEqual([[{ action: 'created' }]])
  stop()
  stopChanged()
  push('session:event', 1)
  expect(heard).toHaveBeenCalledTimes(1)
})
