import { createShellEvent } from './shell-event'
import type { ShellEvent } from './types'

const TICK_MS = 10_000
const SLEPT_MS = 30_000

/**
 * Timers stand still while the machine sleeps and the clock goes on: a late tick tells that it slept. Both events
 * therefore come on waking, suspend just before resume. Setting the clock forward looks the same and does no harm.
 */
export function watchSleep(): { onSuspend: ShellEvent; onResume: ShellEvent } {
  const suspend = createShellEvent()
  const resume = createShellEvent()
  let timer: NodeJS.Timeout | undefined
  let lastTick = 0

  const tick = () => {
    const slept = Date.now() - lastTick > TICK_MS + SLEPT_MS
    lastTick = Date.now()
    if (!slept) return
    suspend.fire()
    resume.fire()
  }
  const watched =
    (event: ShellEvent): ShellEvent =>
    listener => {
      if (!timer) {
        lastTick = Date.now()
        timer = setInterval(tick, TICK_MS)
        timer.unref()
      }
      return event(listener)
    }
  return { onSuspend: watched(suspend.event), onResume: watched(resume.event) }
}
