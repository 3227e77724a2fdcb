import { z } from 'zod'
import { utility } from '../../../common/ipc/channels/system'
import { useAITaskStore } from '../../conversation/store/task-store'
import { aiBridge } from '../../shell/bridge/ai-bridge'
import { call } from '../../shell/bridge/call'
import type { PageStore } from '../../shell/stores/page-store'
import type { AttachmentCard } from './attachments/collect-attachments'

/** What somebody has written and attached for one message. */
export interface Written {
  text: string
  cards: AttachmentCard[]
}

/** It is being prepared, and may still come back. */
export interface LeavingMessage {
  written: Written
  /** The conversation that was made for it. */
  taskId?: string
}

export interface DraftState extends Written {
  leaving: LeavingMessage[]
}

interface Draft extends PageStore<DraftState> {
  putInFront: (text: string) => void
  addFiles: (paths: readonly string[]) => Promise<void>
}

const KeptSchema = z.object({
  text: z.string(),
  paths: z.array(z.string()),
  /** Conversations that were made for these words. */
  taskIds: z.array(z.string()),
})
type Kept = z.infer<typeof KeptSchema>

const STORAGE_PREFIX = 'ai-workbench:draft:'

/** Much shorter than the time that an expired login leaves before the program starts anew. */
const KEEP_EVERY_MS = 1000

/**
 * Carries what somebody is writing, or has sent and nobody has taken yet, over a reload or a new start, with its files. It
 * is sealed, since people paste passwords too.
 */
export async function keepDraft(draft: Draft, wkpCode: string): Promise<void> {
  const key = STORAGE_PREFIX + wkpCode
  try {
    const sealed = localStorage.getItem(key)
    if (sealed) {
      const { text, paths, taskIds } = readKept(await call(utility.decrypt, sealed))
      if (text) draft.putInFront(text)
      if (paths.length > 0) await draft.addFiles(paths)
      for (const id of taskIds) {
        await removeIfEmpty(id, wkpCode).catch(error => console.warn('Remove empty conversation error:', error))
      }
    }
  } catch {
    // Without storage or program the page only forgets.
  }

  let { state } = draft
  let timer: ReturnType<typeof setTimeout> | undefined
  const keep = async () => {
    const kept = keptOf(state)
    const sealed = kept && (await call(utility.encrypt, kept))
    // What was sent or deleted meanwhile must not come back.
    if (keptOf(state) !== kept) return
    if (sealed) localStorage.setItem(key, sealed)
    else localStorage.removeItem(key)
  }
  const tryToKeep = () => {
    clearTimeout(timer)
    timer = undefined
    keep().catch(error => console.warn('Keep draft error:', error))
  }
  if (keptOf(state)) tryToKeep()
  draft.subscribe(() => {
    const before = state
    state = draft.state
    const isEmptied = Boolean(before.text && !state.text)
    if (state.leaving !== before.leaving || state.cards !== before.cards || isEmptied) tryToKeep()
    else if (state.text !== before.text) timer ??= setTimeout(tryToKeep, KEEP_EVERY_MS)
  })
}

/** Nothing for an empty composer. */
function keptOf({ leaving, text, cards }: DraftState): string {
  const written: Written[] = [...leaving.map(message => message.written), { text, cards }]
  const kept: Kept = {
    text: written.flatMap(each => each.text || []).join('\n'),
    paths: written.flatMap(each => each.cards.map(({ path }) => path)),
    taskIds: leaving.flatMap(({ taskId }) => taskId ?? []),
  }
  return kept.text || kept.paths.length > 0 ? JSON.stringify(kept) : ''
}

/** Earlier versions kept the bare text. */
function readKept(kept: string): Kept {
  try {
    return KeptSchema.parse(JSON.parse(kept))
  } catch {
    return { text: kept, paths: [], taskIds: [] }
  }
}

/** The message may have got there after all. */
async function removeIfEmpty(taskId: string, wkpCode: string) {
  const task = await aiBridge.loadTaskById(taskId, wkpCode)
  if (task?.messages.length === 0) await useAITaskStore.getState().deleteTask(taskId)
}
