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

/**
 * For long work that the page itself leads: when the page ends in the middle, the next one tells the user. The work
 * calls `noteAgain` when there is more to go on with.
 */
export async function sayIfCutOff<T>(
  describe: () => CutOffWork,
  work: (noteAgain: () => void) => Promise<T>,
): Promise<T> {
  const key = prefixOfUser() + PAGE + count++
  const note = () => withStorage(storage => storage.setItem(key, JSON.stringify(describe())))
  note()
  appToast.dismiss(describe().text)
  try {
    return await work(note)
  } finally {
    withStorage(storage => storage.removeItem(key))
  }
}

export function tellOfCutOffWork(navigate: NavigateFunction): void {
  const prefix = prefixOfUser()
  withStorage(storage => {
    for (const [key, note] of Object.entries(storage)) {
      if (!key.startsWith(prefix) || key.startsWith(prefix + PAGE)) continue
      storage.removeItem(key)
      tellOfUnfinishedWork(JSON.parse(note), navigate)
    }
  })
}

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
