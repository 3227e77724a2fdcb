import { afterEach, expect, it, vi } from 'vitest'
import { WorkSpaceStore } from './workspace-store'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it('loads once for all who ask, and again for a change made meanwhile', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  vi.spyOn(console, 'error').mockImplementation(() => {})
  let failure = ''
  const fetched = vi.fn(async () =>
    Response.json({ code: failure || 'success', msg: failure, result: { data: [], totalCount: 0 } }),
  )
  vi.stubGlobal('fetch', fetched)
  const loads = () => fetched.mock.calls.length / 2
  const store = new WorkSpaceStore()

  const first = store.bootstrap()
  await Promise.all([first, store.ensureFresh(), store.invalidateAndRefresh()])
  expect(loads()).toBe(1)
  await store.ensureFresh()
  expect(loads()).toBe(2)

  vi.advanceTimersByTime(59_000)
  await store.ensureFresh()
  expect(loads()).toBe(2)
  vi.advanceTimersByTime(2_000)
  failure = '维护中'
  await expect(store.ensureFresh()).rejects.toThrow('维护中')
  expect(store.state).toMatchObject({ initialized: true, loading: false, refreshing: false, errorMessage: '维护中' })
})
