/*
 * Runs the session functions for session s1 against a mocked window manager, so that both the
 * calls made and the results given back can be checked. The listed windows sit in one shared
 * variable that is reset before each test and may be replaced within it. Page functions work on
 * the id from createForSession, while window functions choose from that list.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createBrowserPaneFunctions } from './browser-pane-functions'
import type { BrowserPaneManager, BrowserWindow } from './browser-pane-manager'

let windows: BrowserWindow[]
const manager = {
  createForSession: vi.fn(() => 'own'),
  getInstance: vi.fn(() => undefined),
  // Reads the variable at call time, so a list assigned later in a test is seen by the functions
  // created once below.
  listInstances: () => windows,
  navigate: vi.fn(async (_id: string, url: string) => ({ url })),
  clearAgentControl: vi.fn(() => {
    windows = windows.map(window => ({ ...window, agentControlActive: false }))
  }),
  bindSession: vi.fn(),
  focus: vi.fn(),
  hide: vi.fn(),
  destroyInstance: vi.fn(),
}
const functions = createBrowserPaneFunctions(manager as unknown as BrowserPaneManager, 's1')

const window = (id: string, fields: Partial<BrowserWindow> = {}): BrowserWindow => ({
  id,
  title: id,
  url: 'about:blank',
  agentControlActive: false,
  ...fields,
})
beforeEach(() => {
  vi.clearAllMocks()
  // None of these belongs to s1, so closing without an id finds no target.
  windows = [window('locked', { boundSessionId: 's2' }), window('foreign', { ownerSessionId: 's2' }), window('free')]
})

it("works on the page of the session's own window", async () => {
  expect(await functions.navigate('https://example.com')).toEqual({ url: 'https://example.com' })
  expect(manager.navigate).toHaveBeenCalledWith('own', 'https://example.com')
})

it.each([
  ['locked', 'Browser window "locked" is locked to session s2.'],
  ['foreign', 'Browser window "foreign" is currently owned by session s2.'],
  ['gone', 'Browser window "gone" not found. Use "windows" to list available windows.'],
  [undefined, 'No close target is currently associated with this session. Use "windows", then "close <id>".'],
])('leaves other windows alone: %s', async (id, reason) => {
  expect(await functions.closeWindow(id)).toMatchObject({ action: 'noop', affectedIds: [], reason })
  expect(manager.destroyInstance).not.toHaveBeenCalled()
})

it('takes a free window by focusing it, and then finds it by itself', async () => {
  expect(await functions.focusWindow('free')).toMatchObject({ instanceId: 'free' })
  expect(manager.bindSession).toHaveBeenCalledWith('free', 's1')
  await expect(functions.focusWindow('locked')).rejects.toThrow('locked to session s2')
  // The mocked bindSession changes no window, so the binding is put in by hand. The active flag
  // gives the first release something to report; the second finds nothing left.
  windows = [window('free', { boundSessionId: 's1', agentControlActive: true })]
  expect(await functions.hideWindow()).toMatchObject({ action: 'hidden', resolvedInstanceId: 'free' })
  expect(await functions.releaseControl('all')).toMatchObject({ action: 'released', affectedIds: ['free'] })
  expect(await functions.releaseControl('all')).toMatchObject({ action: 'noop', affectedIds: [] })
})
