import { utility } from '../../../common/ipc/channels/system'
import { call } from '../../shell/bridge/call'
import type { PageStore } from '../../shell/stores/page-store'

export interface Words {
  text: string
  /** Those of messages that are on their way, and may still come back. */
  leaving: string[]
}

interface Draft extends PageStore<Words> {
  putInFront: (text: string) => void
}

const STORAGE_PREFIX = 'ai-workbench:draft:'

/** Much shorter than the time that an expired login leaves before the program starts anew. */
const KEEP_EVERY_MS = 1000

/**
 * Carries what somebody is writing, or has sent and nobody has taken yet, over a reload or a new start. It is sealed,
 * since people paste passwords too.
 */
export async function keepDraftText(draft: Draft, wkpCode: string): Promise<void> {
  const key = STORAGE_PREFIX + wkpCode
  try {
    const sealed = localStorage.getItem(key)
    if (sealed) draft.putInFront(await call(utility.decrypt, sealed))
  } catch {
    // Without storage or program the page only forgets.
  }

  let { state } = draft
  let timer: ReturnType<typeof setTimeout> | undefined
  const keep = async () => {
    const kept = wordsOf(state)
    const sealed = kept && (await call(utility.encrypt, kept))
    // What was sent or deleted meanwhile must not come back.
    if (wordsOf(state) !== kept) return
    if (sealed) localStorage.setItem(key, sealed)
    else localStorage.removeItem(key)
  }
  const tryToKeep = () => {
    clearTimeout(timer)
    timer = undefined
    keep().catch(error => console.warn('Keep draft error:', error))
  }
  draft.subscribe(() => {
    const { text, leaving } = state
    state = draft.state
    if (state.leaving !== leaving || (text && !state.text)) tryToKeep()
    else if (state.text !== text) timer ??= setTimeout(tryToKeep, KEEP_EVERY_MS)
  })
}

const wordsOf = ({ leaving, text }: Words) => [...leaving, text].filter(Boolean).join('\n')
