import { appToast } from './toast'

const PREFIX = 'cut-off-work:'
/** Tells this page's own notes from those of one that is gone. */
const OWN_PREFIX = `${PREFIX}${Math.random()}:`

let count = 0

/** For long work that the page itself leads: when the page ends in the middle, the next one tells the user `text`. */
export async function sayIfCutOff<T>(text: string, work: () => Promise<T>): Promise<T> {
  const key = OWN_PREFIX + count++
  withStorage(storage => storage.setItem(key, text))
  try {
    return await work()
  } finally {
    withStorage(storage => storage.removeItem(key))
  }
}

export function tellOfCutOffWork(): void {
  withStorage(storage => {
    for (const [key, text] of Object.entries(storage)) {
      if (!key.startsWith(PREFIX) || key.startsWith(OWN_PREFIX)) continue
      appToast.lastingWarning(text)
      storage.removeItem(key)
    }
  })
}

function withStorage(use: (storage: Storage) => void): void {
  try {
    use(localStorage)
  } catch {
    // A browser without storage only forgets.
  }
}
