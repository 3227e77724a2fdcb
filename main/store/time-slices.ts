import { setImmediate } from 'node:timers/promises'

const SLICE_MS = 8

/**
 * For work that grows with the user's data: await the answer between two steps, and every few milliseconds it lets
 * everybody else go on first.
 */
export function timeSlices(): () => Promise<void> {
  let end = performance.now() + SLICE_MS
  return async () => {
    if (performance.now() < end) return
    await setImmediate()
    end = performance.now() + SLICE_MS
  }
}
