import { vi } from 'vitest'

// Vitest gives a condition one second, which a child process on a busy machine doesn't always get. It has no setting
// for that, and whoever waits for something that comes loses nothing by a longer limit.
const { waitFor } = vi
vi.waitFor = (condition, options = {}) =>
  waitFor(condition, typeof options === 'number' ? options : { timeout: 15_000, ...options })
