/*
 * Plays several page loads against one stubbed storage to see which notes of unfinished work reach
 * the user. Every load imports the module anew, while the storage and the mocked user last. Work
 * that succeeds, fails, fails half done or never ends leaves different notes behind, and later
 * loads show which of them survive.
 */
import { afterEach, expect, it, vi } from 'vitest'

/**
 * Calls of `vi.mock` are moved above the imports, so what their factories use has to be hoisted
 * too.
 */
const lastingWarning = vi.hoisted(() => vi.fn())
const signedIn = vi.hoisted(() => ({ currentUserInfo: { id: 'ann' } }))
vi.mock('./toast', () => ({ appToast: { lastingWarning, dismiss: vi.fn() } }))
vi.mock('../account/auth-store', () => ({ authStore: { state: signedIn } }))
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/**
 * Resetting the modules makes the import run the module again, so it draws a new page mark, as a
 * reload would.
 */
function loadPage() {
  vi.resetModules()
  return import('./cut-off-work')
}

it('tells the next page of the same user, once, of the work that had not ended', async () => {
  // The methods sit on the prototype, so Object.entries finds only the stored notes.
  const storage: Record<string, string> = Object.create({
    setItem: (key: string, text: string) => Reflect.set(storage, key, text),
    removeItem: (key: string) => delete storage[key],
  })
  vi.stubGlobal('localStorage', storage)
  vi.useFakeTimers()
  const navigate = vi.fn()
  const first = await loadPage()
  const begin = (text: string, work: Promise<void>, leavesHalf = false) =>
    first.sayIfCutOff(
      () => ({ text }),
      () => work,
      () => leavesHalf,
    )
  const fail = (text: string, leavesHalf?: boolean) =>
    expect(begin(text, Promise.reject(new Error('refused')), leavesHalf)).rejects.toThrow('refused')
  await begin('done', Promise.resolve())
  await fail('failed')
  await fail('done at the second try', true)
  await begin('done at the second try', Promise.resolve())
  // Lets the delayed removal for 'failed' run. 'reloaded' fails only after this, so its timer
  // never fires and its note stays.
  vi.runAllTimers()
  await fail('half done', true)
  // The page ends, and its requests with it.
  await fail('reloaded')
  const goOn = { label: 'Go on', path: '/market', state: { step: 1 } }
  void first.sayIfCutOff(
    () => ({ text: 'cut off', goOn }),
    async noteAgain => {
      // The first note was written with step 1; only noting again brings step 2 into storage.
      goOn.state.step = 2
      noteAgain()
      await new Promise(() => {})
    },
  )
  // The page skips its own notes, and the next load, as bob, looks only under his prefix. So
  // nothing is told yet.
  first.tellOfCutOffWork(navigate)
  signedIn.currentUserInfo.id = 'bob'
  ;(await loadPage()).tellOfCutOffWork(navigate)
  expect(lastingWarning).not.toHaveBeenCalled()

  signedIn.currentUserInfo.id = 'ann'
  // The first load tells the notes and removes them; the second finds none, so three warnings
  // remain in all.
  for (let start = 0; start < 2; start++) (await loadPage()).tellOfCutOffWork(navigate)
  expect(lastingWarning.mock.calls).toEqual([
    ['half done', undefined],
    ['reloaded', undefined],
    ['cut off', { label: 'Go on', onClick: expect.any(Function) }],
  ])
  lastingWarning.mock.calls[2]?.[1].onClick()
  expect(navigate).toHaveBeenCalledWith('/market', { state: { step: 2 } })
})
