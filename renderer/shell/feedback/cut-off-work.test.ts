import { afterEach, expect, it, vi } from 'vitest'

const lastingWarning = vi.hoisted(() => vi.fn())
vi.mock('./toast', () => ({ appToast: { lastingWarning } }))
afterEach(() => vi.unstubAllGlobals())

function loadPage() {
  vi.resetModules()
  return import('./cut-off-work')
}

it('tells the next page, once, of the work that had not ended', async () => {
  const storage: Record<string, string> = Object.create({
    setItem: (key: string, text: string) => Reflect.set(storage, key, text),
    removeItem: (key: string) => delete storage[key],
  })
  vi.stubGlobal('localStorage', storage)
  const first = await loadPage()
  await first.sayIfCutOff('done', async () => {})
  await expect(first.sayIfCutOff('failed', () => Promise.reject(new Error('refused')))).rejects.toThrow('refused')
  void first.sayIfCutOff('cut off', () => new Promise(() => {}))
  first.tellOfCutOffWork()
  expect(lastingWarning).not.toHaveBeenCalled()

  for (let start = 0; start < 2; start++) (await loadPage()).tellOfCutOffWork()
  expect(lastingWarning.mock.calls).toEqual([['cut off']])
})
