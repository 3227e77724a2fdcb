import { setTimeout as pause } from 'node:timers/promises'
import type { Frame } from 'playwright-core'
import { PICKER_EVENTS } from '../element-picker/page-messages'
import { ask } from './page-actions'

const PICKER_ANSWER_MS = 1_000

/** The flow editor may be using the same Chrome. Its element picker would take this click for the user's. */
export async function pastPicker(frames: readonly Frame[], click: () => Promise<void>): Promise<void> {
  const tell = (event: string) => {
    const told = frames.map(frame => ask(frame, `dispatchEvent(new Event("${event}"))`))
    // A frame that is loading or shows a dialog doesn't answer.
    return Promise.race([Promise.allSettled(told), pause(PICKER_ANSWER_MS, undefined, { ref: false })])
  }
  await tell(PICKER_EVENTS.standAside)
  try {
    await click()
  } finally {
    await tell(PICKER_EVENTS.resume)
  }
}
