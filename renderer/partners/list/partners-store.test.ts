/*
 * Tests `PartnersStore` against stubbed globals: the bridges on `window` and `fetch` are replaced,
 * while the store and the modules below it run for real. The three tests cover how many details
 * are asked for at once, when old details are asked for again, and in which order a deletion
 * cleans up. Stubs, spies and fake timers are undone after each test, so none reaches the next
 * one.
 */
import { toast } from 'sonner'
import { afterEach, expect, it, vi } from 'vitest'
import { appToast } from '../../shell/feedback/toast'
import { unfinishedText } from '../../shell/partner-creation/install-partner'
import type { WorkspaceItem } from '../../shell/stores/workspace-store'
import { PartnersStore } from './partners-store'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

it('asks for the details of visible cards only, four partners at a time, and takes what it gets', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const asked: string[] = []
  // Each request hangs until its entry here is called, which lets the test hold all four places
  // occupied.
  const answers: (() => void)[] = []
  vi.stubGlobal('window', {
    workspaceSessionApi: {
      async findSessionWorkspace(wkpCode: string) {
        asked.push(wkpCode)
        await new Promise<void>(answer => answers.push(answer))
        return { id: wkpCode }
      },
      // One of the detail requests fails on purpose: the card must still get the sessions that the
      // others deliver.
      get: async () => Promise.reject(new Error('no folder')),
    },
    aiApi: { getSessionsPage: async () => ({ items: [{ id: 's1', name: '核对价格', isProcessing: true }] }) },
  })
  const store = new PartnersStore()
  for (const code of ['a', 'b', 'c', 'd', 'e', 'f']) store.setInView(code, true)
  expect(asked).toEqual(['a', 'b', 'c', 'd'])
  // `e` leaves while it still waits for a place. Once the four answers free their places, the next
  // one asked for must be `f`.
  store.setInView('e', false)
  for (const answer of answers) answer()
  await vi.waitFor(() => expect(asked).toEqual(['a', 'b', 'c', 'd', 'f']))
  expect(store.state.extras.get('a')).toMatchObject({
    runningPreviews: [{ id: 's1', title: '核对价格' }],
    hasDingTalk: false,
  })
})

it('looks at a card again once its next run has begun', async () => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 1) })
  for (const method of ['warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  vi.stubGlobal('fetch', async () => Response.json({ code: 'refused' }))
  // Each look at the schedule takes one entry, so the entries left tell how often the store has
  // looked. The check of the channel comes first below, so other calls take none.
  const nextRuns = ['2026-01-01T00:01:00.000Z', '2026-01-02T00:01:00.000Z']
  const invoke = async (channel: string) =>
    channel === 'scheduled-task:list' && { success: true, data: [{ enabled: 1, nextRunTime: nextRuns.shift() }] }
  const hearNothing = () => () => {}
  vi.stubGlobal('window', { genericChannelBridge: { invoke, on: hearNothing }, aiApi: { on: hearNothing } })
  const store = new PartnersStore()
  const stop = store.start()
  store.setInView('a', true)
  await vi.advanceTimersByTimeAsync(60_000)
  // At 60 s the run is due, but the store waits 10 s more, so there has been one look so far.
  expect(nextRuns).toHaveLength(1)
  // The store checks every 15 s. The check at 75 s is the first one past 70 s and takes the second
  // entry; that run is a day ahead, so later checks leave the card alone.
  await vi.advanceTimersByTimeAsync(60_000)
  stop()
  expect(store.state.extras.get('a')?.nextRunIso).toBe('2026-01-02T00:01:00.000Z')
})

it('stops what a deleted partner does before the program forgets it', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // The toasts ask for it.
  vi.stubGlobal('requestAnimationFrame', vi.fn())
  const done: string[] = []
  const note = (what: string) => void done.push(what)
  // Notes the path without its query, so the list below can name the address exactly.
  vi.stubGlobal('fetch', async (url: string) => {
    note(url.split('?')[0] ?? '')
    return Response.json({ code: 'success', result: { data: [], totalCount: 0 } })
  })
  vi.stubGlobal('window', {
    genericChannelBridge: {
      async invoke(channel: string, input: { pageNo?: number; id?: string }) {
        const { pageNo, id } = input
        // Two pages with one task each, whose id is the page number. Task 2 is found only if the
        // cleanup also reads the second page.
        if (channel === 'scheduled-task:list')
          return { success: true, data: [{ id: pageNo }], hasNextPage: pageNo === 1 }
        if (channel === 'ai:get-sessions') return [{ id: 'working', isProcessing: true }, { id: 'resting' }]
        // This channel gets the session id itself as input, the others an object that may have an
        // `id`.
        const subject = channel === 'ai:cancel-processing' ? input : id
        note(subject ? `${channel} ${subject}` : channel)
        return { success: true }
      },
    },
    workspaceSessionApi: { get: async () => Promise.reject(new Error('damaged profile')) },
  })
  const store = new PartnersStore()
  const partner = { wkpCode: 'w1', wkpName: '小店', ownerDir: 'folder' } as WorkspaceItem
  appToast.lastingWarning(unfinishedText(partner.wkpName))
  // Without a code the deletion must fail before it has called anything, so that no task is
  // stopped for a partner that stays.
  await expect(store.deletePartner(partner)).rejects.toThrow('缺少数字人编码')
  expect(done).toEqual([])

  await store.deletePartner({ ...partner, code: ' d1 ' })
  expect(store.state).toMatchObject({ deleted: new Set(['w1']), deleting: new Set() })
  // `deletePartner` resolves when the cloud is done, while the cleanup goes on, so the test has to
  // wait for a late step of it.
  await vi.waitFor(() => expect(done).toContain('workspace-cache:sync-workspaces'))
  // Sorted because the order among these four does not matter; what counts is that they come
  // before every other step. The session that rests is not cancelled.
  expect(done.slice(0, 4).sort()).toEqual([
    '/dh/instance/delete',
    'ai:cancel-processing working',
    'scheduled-task:toggle 1',
    'scheduled-task:toggle 2',
  ])
  // The folder goes although reading the profile failed.
  expect(done).toContain('workspace-delete-folder')
  expect(toast.getToasts().map(({ id }) => id)).not.toContain(unfinishedText(partner.wkpName))
})
