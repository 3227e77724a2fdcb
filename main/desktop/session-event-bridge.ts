import { push } from '../../common/ipc/contract'
import type { PushTarget } from '../../common/sessions/session-events'
import { log } from '../logging/product-log'
import { pushToWindows } from './push'

// biome-ignore lint/suspicious/noExplicitAny: each channel has its own arguments; the channel contract types them.
export type SessionEventSink = (channel: string, target: PushTarget, ...args: any[]) => void

const observers = new Set<{ notify: SessionEventSink }>()

/** Where the session manager sends its events: to every window, then to whoever observes inside this process. */
export function createSessionEventBridge(): SessionEventSink {
  return (channel, target, ...args) => {
    // Each page compares the target with its own workspace.
    pushToWindows(push<unknown[]>(channel), target, ...args)
    for (const { notify } of [...observers]) {
      try {
        notify(channel, target, ...args)
      } catch (error) {
        // The session goes on, and so do the other observers.
        log.error(`[session-events] an observer of "${channel}" failed:`, error)
      }
    }
  }
}

/** Gives back what removes the observer. */
export function addSessionEventObserver(notify: SessionEventSink): () => void {
  const observer = { notify }
  observers.add(observer)
  return () => void observers.delete(observer)
}
