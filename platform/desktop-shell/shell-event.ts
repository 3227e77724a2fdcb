import type { Preventable, ShellEvent } from './types'

export interface ShellEventSource<T> {
  readonly event: ShellEvent<T>
  fire(payload: T): void
}

/** A shell event together with the end that fires it. */
export function createShellEvent<T = void>(): ShellEventSource<T> {
  const listeners = new Set<{ call: (payload: T) => void }>()
  return {
    event(listener) {
      // Wrapped, so that one function subscribed twice is called twice and ends separately.
      const entry = { call: listener }
      listeners.add(entry)
      return () => void listeners.delete(entry)
    },
    fire(payload) {
      // A copy, since listeners may end their own subscription while the list is walked.
      for (const entry of [...listeners]) entry.call(payload)
    },
  }
}

/** Fires a question; true when no listener stopped it. */
export function mayProceed(source: ShellEventSource<Preventable>): boolean {
  let prevented = false
  source.fire({
    get prevented() {
      return prevented
    },
    prevent() {
      prevented = true
    },
  })
  return !prevented
}
