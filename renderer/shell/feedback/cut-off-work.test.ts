import { afterEach, expect, it, vi } from 'vitest'

const lastingWarning = vi.hoisted(() => vi.fn())
const signedIn = vi.hoisted(() => ({ currentUserInfo: { id: 'ann' } }))
vi.mock('./toast', () => ({ appToast: { lastingWarning, dismiss: vi.fn() } }))
vi.mock('../account/auth-store', () => ({ authStore: { state: signedIn } }))
afterEach(() => vi.unstubAllGlobals())

function loadPage() {
  vi.resetModules()
  return import('./cut-off-work')
}

it('tells the next page of the same user, once, of the work that had not ended', async () => {
  const storage: Record<string, string> = Object.create({
    setItem: (key: string, text: string) => Reflect.set(storage, key, text),
    removeItem: (key: string) => delete storage[key],
  })
  vi.stubGlobal('localStorage', storage)
  const navigate = vi.fn()
  const first = await loadPage()
  const begin = (text: string, work: Promise<void>) =>
    first.sayIfCutOff(
      () => ({ text }),
      () => work,
    )
  await begin('done', Promise.resolve())
  await expect(begin('failed', Promise.reject(new Error('refused')))).rejects.toThrow('refused')
  const goOn = { label: 'Go on', path: '/market', state: { step: 1 } }
  void first.sayIfCutOff(
    () => ({ text: 'cut off', goOn }),
    async noteAgain => {
      goOn.state.step = 2
      noteAgain()
      await new Promise(() => {})
    },
  )
  first.tellOfCutOffWork(navigate)
  signedIn.currentUserInfo.id = 'bob'
  ;(await loadPage()).tellOfCutOffWork(navigate)
  expect(lastingWarning).not.toHaveBeenCalled()

  signedIn.currentUserInfo.id = 'ann'
  for (let start = 0; start < 2; start++) (await loadPage()).tellOfCutOffWork(navigate)
  expect(lastingWarning.mock.calls).toEqual([['cut off', { label: 'Go on', onClick: expect.any(Function) }]])
  lastingWarning.mock.calls[0]?.[1].onClick()
  expect(navigate).toHaveBeenCalledWith('/market', { state: { step: 2 } })
})
