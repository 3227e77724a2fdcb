import type { NavigateFunction } from 'react-router'
import { resolveLocalPrincipalId } from '../../../common/apps/account'
import { authStore } from '../account/auth-store'
import { appToast } from './toast'

export interface CutOffWork {
  /** What the user is told. */
  text: string
  /** For work that can go on: the page that does it, and what it finds in its location's state. */
  goOn?: { label: string; path: string; state: unknown }
}

/** People who share the computer don't hear of each other's work. */
const prefixOfUser = () => `cut-off-work:${resolveLocalPrincipalId(authStore.state.currentUserInfo)}:`
/** Tells this page's own notes from those of one that is gone. */
const PAGE = `${Math.random()}:`

let count = 0

/** Long enough for a page that is being replaced to be gone. */
const LAST_MOMENT = 2000

/**
 * For long work that the page itself leads: when the page ends in the middle, the next one tells the user. The work
 * calls `noteAgain` when there is more to go on with. Of a failure the next page tells only when `leavesHalf` says that
 * something half done is left.
 */
export async function sayIfCutOff<T>(
  describe: () => CutOffWork,
  work: (noteAgain: () => void) => Promise<T>,
  leavesHalf = () => false,
): Promise<T> {
  forgetCutOffWork(describe().text)
  const key = prefixOfUser() + PAGE + count++
  const note = () => withStorage(storage => storage.setItem(key, JSON.stringify(describe())))
  const forget = () => withStorage(storage => storage.removeItem(key))
  note()
  try {
    const result = await work(note)
    forget()
    return result
  } catch (failure) {
    // The requests of a page that ends fail while it still runs. Its note has to outlive it.
    if (!leavesHalf()) setTimeout(forget, LAST_MOMENT)
    throw failure
  }
}

/** The work has begun anew, or what it was about is gone. */
export function forgetCutOffWork(text: string): void {
  withStorage(storage => {
    for (const [key, work] of notesIn(storage)) if (work.text === text) storage.removeItem(key)
  })
  appToast.dismiss(text)
}

export function tellOfCutOffWork(navigate: NavigateFunction): void {
  withStorage(storage => {
    for (const [key, work] of notesIn(storage)) {
      if (key.startsWith(prefixOfUser() + PAGE)) continue
      storage.removeItem(key)
      tellOfUnfinishedWork(work, navigate)
    }
  })
}

const notesIn = (storage: Storage): [key: string, work: CutOffWork][] =>
  Object.entries(storage)
    .filter(([key]) => key.startsWith(prefixOfUser()))
    .map(([key, note]) => [key, JSON.parse(note)])

/** Also for work that has failed, when the user turns to something else. */
export function tellOfUnfinishedWork(work: CutOffWork | undefined, navigate: NavigateFunction): void {
  if (!work) return
  const { text, goOn } = work
  const open = () => void navigate(goOn?.path ?? '', { state: goOn?.state })
  appToast.lastingWarning(text, goOn && { label: goOn.label, onClick: open })
}

function withStorage(use: (storage: Storage) => void): void {
  try {
    use(localStorage)
  } catch {
    // A browser without storage only forgets.
  }
}
